import { PLACE_CODES } from '@/access/scope'
import { readSignedInUser } from '@/access/session'
import { APP_CONFIG } from '@/core/appConfig'
import { messageOf } from '@/core/errors'
import { toRecordTime } from '@/core/recordTime'
import { isFlagSet } from '@/core/text'
import { getDeviceId } from '@/db/device'
import { inTransaction, plainCopy, type WriteTransaction } from '@/db/operations'
import type { ReferralNotification, ReferralPriority, ReferralStatus, SecondaryCase } from '@/db/recordTypes'
import { versionOf } from '@/db/recordVersion'
import { STORES } from '@/db/schema'
import { asServerCopy, serverIdOf } from '@/db/serverCopy'
import { draftersOf, officerOf } from '@/records/caseOfficers'
import { isFinished } from '@/records/caseOutcome'
import { casesNow } from '@/records/casesOfReferral'
import { isLaterStep } from '@/records/referralOrder'
import { numberOf } from '@/records/storeItems'
import { HIGH_FEVER_C } from '@/records/temperature'
import { callNotifier } from '@/services/callNotifier'
import { noteForOfficer } from '@/sync/caseNotices'
import { transmitCase } from '@/sync/caseTransmission'
import { inBackoff, isUpToDate } from '@/sync/recordState'
import { parseServerTime, serverNow } from '@/sync/serverTime'
import { refreshCase } from '@/sync/sharedCase'
import { restoreCasesOf } from './hiding'
import { queueScope } from './queueScope'
import { findReferrals } from './storedReferrals'

/* A referral as the server lists it, and how the device takes it over. */

const STORE = STORES.NOTIFICATIONS

export interface ReferralItem {
  notification_uuid?: string | null
  notification_id?: number | string | null
  notification_status?: ReferralStatus | null
  priority?: ReferralPriority | null
  reason_code?: string | null
  reason_text?: string | null
  notification_created_at?: string | null
  notification_updated_at?: string | null
  updated_at?: string | null
  notification_opened_at?: string | null
  opened_at?: string | null
  notification_closed_at?: string | null
  closed_at?: string | null
  primary_uuid?: string | null
  primary_screening_id?: number | string | null
  gender?: string | null
  traveler_direction?: string | null
  temperature_value?: number | null
  temperature_unit?: string | null
  traveler_full_name?: string | null
  captured_at?: string | null
  screener_name?: string | null
  is_voided_primary?: unknown
  record_version?: number | null
  country_code?: string | null
  province_code?: string | null
  pheoc_code?: string | null
  district_code?: string | null
  poe_code?: string | null
  assigned_role_key?: string | null
  assigned_user_id?: number | null
}

const createdTime = (value: unknown): string => {
  const time = parseServerTime(value)
  return time ? toRecordTime(time) : serverNow()
}

/** The device's copy of a referral that was made elsewhere. */
export const mirrorRow = (item: ReferralItem & { notification_uuid: string }): ReferralNotification => ({
  ...asServerCopy({
    client_uuid: item.notification_uuid,
    id: item.notification_id || null,
    server_id: item.notification_id || null,
    reference_data_version: APP_CONFIG.REFERENCE_DATA_VER,
    server_received_at: null,
    country_code: item.country_code || '',
    province_code: item.province_code || null,
    pheoc_code: item.pheoc_code || null,
    district_code: item.district_code || '',
    poe_code: item.poe_code || '',
    primary_screening_id: String(item.primary_uuid || item.primary_screening_id || ''),
    created_by_user_id: null,
    notification_type: 'SECONDARY_REFERRAL',
    status: item.notification_status || 'OPEN',
    priority: item.priority || 'NORMAL',
    reason_code: item.reason_code || 'PRIMARY_SYMPTOMS_DETECTED',
    reason_text: item.reason_text || null,
    assigned_role_key: item.assigned_role_key || 'POE_SECONDARY',
    assigned_user_id: item.assigned_user_id || null,
    opened_at: item.notification_opened_at || item.opened_at || null,
    closed_at: item.notification_closed_at || item.closed_at || null,
    device_id: 'SERVER',
    app_version: null,
    platform: 'WEB',
    record_version: item.record_version || 1,
    deleted_at: null,
    sync_attempt_count: 0,
    last_sync_error: null,
    created_at: createdTime(item.notification_created_at),
    gender: item.gender ?? null,
    traveler_direction: item.traveler_direction ?? null,
    temperature_value: numberOf(item.temperature_value) ?? null,
    temperature_unit: item.temperature_unit ?? null,
    traveler_full_name: item.traveler_full_name ?? null,
    captured_at: item.captured_at ?? null,
    screener_name: item.screener_name ?? null,
    primary_uuid: item.primary_uuid ?? null,
    is_voided_primary: isFlagSet(item.is_voided_primary),
  }),
  synced_at: serverNow(),
  updated_at: serverNow(),
})

/** A hidden row that only the server's silence had hidden. */
const mayComeBack = ({ deleted_at, deleted_reason }: ReferralNotification): boolean =>
  Boolean(deleted_at) && deleted_reason !== 'DUPLICATE' && deleted_reason !== 'DISMISSED'

/** What an item says of a referral that the device holds; what it leaves out is left out. */
function saidBy(item: ReferralItem): Partial<ReferralNotification> {
  const said = {
    id: item.notification_id,
    server_id: item.notification_id,
    status: item.notification_status,
    priority: item.priority,
    reason_text: item.reason_text,
    opened_at: item.notification_opened_at || item.opened_at,
    closed_at: item.notification_closed_at || item.closed_at,
    gender: item.gender,
    traveler_direction: item.traveler_direction,
    temperature_value: numberOf(item.temperature_value),
    temperature_unit: item.temperature_unit,
    traveler_full_name: item.traveler_full_name,
    screener_name: item.screener_name,
    is_voided_primary: item.is_voided_primary === undefined ? null : isFlagSet(item.is_voided_primary),
  }
  return Object.fromEntries(Object.entries(said).filter(([, value]) => value != null && value !== ''))
}

const laidOver = (
  stored: ReferralNotification,
  changes: Partial<ReferralNotification>,
  record_version: number,
): ReferralNotification => ({
  ...asServerCopy({
    ...stored,
    ...changes,
    ...(mayComeBack(stored) && { deleted_at: null, deleted_reason: null }),
    record_version,
  }),
  synced_at: serverNow(),
  updated_at: serverNow(),
})

/** The stored referral with what the server knows better; null when the server has no news of it. */
function mergedReferral(stored: ReferralNotification, item: ReferralItem): ReferralNotification | null {
  const version = item.record_version || 1
  const isOwn = stored.client_uuid !== item.notification_uuid
  /** Whoever got it first may have needed none of them. */
  const places = PLACE_CODES.filter((code) => item[code] && !stored[code])
  const hasNews =
    version > (stored.record_version ?? 0) ||
    (isOwn && stored.server_uuid !== item.notification_uuid) ||
    item.notification_status === 'CLOSED' ||
    (Boolean(item.notification_closed_at || item.closed_at) && !stored.closed_at) ||
    (item.notification_status === 'IN_PROGRESS' && stored.status === 'OPEN') ||
    mayComeBack(stored) ||
    places.length > 0
  if (!hasNews) return null
  const changes = { ...saidBy(item), ...Object.fromEntries(places.map((code) => [code, item[code]])) }
  // A referral never goes back: this device may have finished a case that the server has yet to receive.
  if (isLaterStep(stored.status, item.notification_status ?? 'CLOSED')) delete changes.status
  if (isOwn) changes.server_uuid = item.notification_uuid
  const isKnown =
    isUpToDate(stored) &&
    versionOf(stored) >= version &&
    !mayComeBack(stored) &&
    Object.entries(changes).every(([name, value]) => stored[name as keyof ReferralNotification] === value)
  return isKnown ? null : laidOver(stored, changes, Math.max(version, stored.record_version ?? 0))
}

/** The referral that this device made for the same traveller. */
async function ownReferralOf(
  transaction: WriteTransaction,
  item: ReferralItem,
): Promise<ReferralNotification | undefined> {
  const traveller = item.primary_uuid || item.primary_screening_id
  if (!traveller) return undefined
  for (const key of await transaction.keysByIndex(STORE, 'primary_screening_id', String(traveller))) {
    const referral = await transaction.get(STORE, key)
    const isHere = referral && (!referral.deleted_at || mayComeBack(referral))
    if (isHere && referral.notification_type === 'SECONDARY_REFERRAL') return referral
  }
  return undefined
}

/** Whether an officer of this phone has opened the case, or entered something in it. */
const isWorkedOnHere = (record: SecondaryCase): boolean =>
  record.device_id === getDeviceId() || Boolean(record.saved_by_user_ids?.length || draftersOf(record).length)

/** The case that an officer of this phone has open on a referral. */
async function openCaseOf(
  transaction: WriteTransaction,
  referral: ReferralNotification,
): Promise<SecondaryCase | null> {
  const cases = await casesNow(transaction, referral)
  return cases.find((each) => !isFinished(each) && isWorkedOnHere(each)) ?? null
}

/** Why the server has closed it is not said. Whoever examines the traveller may have yet to finish. */
const stillOpen = (item: ReferralItem): ReferralItem => ({
  ...item,
  notification_status: 'IN_PROGRESS',
  notification_closed_at: null,
  closed_at: null,
})

/**
 * Where a colleague has finished the case, that holds, and closes the referral here too. Otherwise the
 * referral was cancelled or its screening voided: its officer hears once that he has yet to finish.
 */
async function lookAtClosed(referralUuid: string, examined: SecondaryCase): Promise<void> {
  const userId = officerOf(examined)
  const { client_uuid: caseUuid } = examined
  // Each list tells of it again: what the server has just refused waits its turn.
  if (!inBackoff(examined)) await transmitCase(caseUuid, { userId: userId ?? 0, codes: 'mapped' })
  const now = await refreshCase(caseUuid, false)
  // Without an answer the next list tells of it again.
  if (!now || !serverIdOf(now) || isFinished(now)) return
  const isVoided = await inTransaction([STORE], 'The closing was not noted', async (transaction) => {
    const referral = await transaction.get(STORE, referralUuid)
    if (referral?.status !== 'IN_PROGRESS' || referral.closed_at) return null
    transaction.put(STORE, { ...referral, closed_at: serverNow() })
    return Boolean(referral.is_voided_primary)
  })
  if (isVoided !== null) noteForOfficer({ kind: isVoided ? 'voided' : 'cancelled', caseUuid, userId })
}

/** Tells the phone of a traveller who waits. */
const announce = (item: ReferralItem): Promise<void> =>
  callNotifier('notifyReferralReceived', {
    notification_id: item.notification_id || item.notification_uuid,
    traveler_label: item.traveler_full_name || item.gender || 'Traveller',
    poe_label: item.poe_code || null,
    urgency: item.priority || (Number(item.temperature_value ?? 0) >= HIGH_FEVER_C ? 'HIGH' : 'NORMAL'),
  })

/** The items that say something new. Most are known as they are, and need not be read again. */
async function newsAmong(items: readonly ReferralItem[]): Promise<ReferralItem[]> {
  const isSeen = queueScope(readSignedInUser())
  const settled = await findReferrals((each) => !each.isDeleted && each.sync === 'SYNCED' && isSeen(each))
  const known = new Map(settled.map((each) => [each.serverUuid, each]))
  return items.filter((item) => {
    const stored = known.get(item.notification_uuid ?? '')
    return !(
      stored &&
      stored.version >= (item.record_version || 1) &&
      stored.status === item.notification_status &&
      stored.row.is_voided_primary === isFlagSet(item.is_voided_primary)
    )
  })
}

/**
 * Takes over what the server lists, in one transaction, and gives the keys of what changed here. An item that
 * can't be stored does not stop the others. With the `whole` queue, which seldom comes, closed ones whose officer has
 * yet to finish are looked at again: a colleague may have.
 */
export async function writeToIdb(items: readonly ReferralItem[], whole = false): Promise<string[]> {
  const news = await newsAmong(items)
  if (!news.length) return []
  const keys: string[] = []
  const arrived: ReferralItem[] = []
  const returned: ReferralNotification[] = []
  const closed: [string, SecondaryCase][] = []
  const stores = [STORE, STORES.SECONDARY_SCREENINGS]
  await inTransaction(stores, 'referrals aborted', async (transaction) => {
    const keep = (next: ReferralNotification | null) => {
      if (!next) return
      transaction.put(STORE, plainCopy(next))
      keys.push(next.client_uuid)
    }
    for (const item of news) {
      const { notification_uuid } = item
      if (!notification_uuid) continue
      try {
        const stored =
          (await transaction.get(STORE, notification_uuid)) ?? (await ownReferralOf(transaction, item))
        if (stored?.deleted_reason === 'STALE') returned.push(stored)
        const isClosed = item.notification_status === 'CLOSED'
        const examined = stored && isClosed ? await openCaseOf(transaction, stored) : null
        if (examined && (whole || !stored!.closed_at)) closed.push([stored!.client_uuid, examined])
        const told = examined ? stillOpen(item) : item
        if (stored) keep(mergedReferral(stored, told))
        else {
          keep(mirrorRow({ ...item, notification_uuid }))
          if ((item.notification_status ?? 'OPEN') === 'OPEN') arrived.push(item)
        }
      } catch (error) {
        console.warn('[NQ] writeToIdb', notification_uuid, messageOf(error))
      }
    }
  })
  for (const referral of returned) await restoreCasesOf(referral)
  for (const item of arrived) void announce(item)
  // Nobody waits for it.
  for (const [uuid, examined] of closed)
    void lookAtClosed(uuid, examined).catch((error: unknown) =>
      console.warn('[NQ] lookAtClosed', messageOf(error)),
    )
  return keys
}

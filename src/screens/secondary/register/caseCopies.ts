import { readSignedInUser } from '@/access/session'
import { APP_CONFIG } from '@/core/appConfig'
import { nowTimestamp } from '@/core/recordTime'
import { isFlagSet } from '@/core/text'
import { keepFinding } from '@/db/findings'
import { STORES } from '@/db/schema'
import { asServerCopy, serverIdOf } from '@/db/serverCopy'
import { storeServerItems } from '@/frames/register/storeItems'
import { isUpToDate } from '@/sync/recordState'
import { isEmptyCase, type CaseItem, type StoredCase } from './caseRow'

const flag = (value: unknown) => (isFlagSet(value) ? 1 : 0)

/** What a list item tells of a case that has changed elsewhere. */
const CHANGING_FIELDS = [
  'case_status',
  'risk_level',
  'syndrome_classification',
  'final_disposition',
  'triage_category',
  'followup_assigned_level',
  'officer_notes',
  'disposition_details',
  'opened_at',
  'dispositioned_at',
  'closed_at',
  'server_received_at',
  'opener_name',
  'opener_role',
  'opener_username',
  'opener_phone',
  'opener_email',
  'opened_timezone',
  'notification_status',
  'notification_priority',
  'notification_reason_code',
  'notification_reason_text',
  'notification_opened_at',
  'notification_closed_at',
  'notification_assigned_role',
  'top_disease',
  'alert',
  'actions_done_count',
  'primary_temp_value',
  'primary_symptoms_present',
  'primary_referral_created',
  'primary_captured_timezone',
  'primary_poe_code',
  'primary_sync_status',
  'app_version',
] as const

const COPIED_FIELDS = [
  ...CHANGING_FIELDS,
  'poe_code',
  'province_code',
  'pheoc_code',
  'district_code',
  'opened_by_user_id',
  'traveler_full_name',
  'traveler_gender',
  'traveler_age_years',
  'traveler_nationality_country_code',
  'temperature_value',
  'temperature_unit',
] as const

const valueIn = (item: CaseItem, field: string) => (item as Record<string, unknown>)[field]

/** A referral of this device by the server's number, and the screening that it came from. */
interface KnownReferral {
  uuid: string
  screening: string | null
}

function newCopy(item: CaseItem, referral: KnownReferral | undefined): StoredCase {
  const now = nowTimestamp()
  return asServerCopy({
    ...Object.fromEntries(COPIED_FIELDS.map((field) => [field, valueIn(item, field) ?? null])),
    client_uuid: item.client_uuid,
    id: item.id,
    server_id: item.id,
    // Everything on this device names a referral and a screening by their uuid.
    notification_id: referral?.uuid ?? item.notification_id ?? null,
    primary_screening_id: referral?.screening ?? item.primary_screening_id ?? null,
    reference_data_version: item.reference_data_version || APP_CONFIG.REFERENCE_DATA_VER,
    country_code: item.country_code || readSignedInUser().country_code || null,
    case_status: item.case_status || 'OPEN',
    followup_required: flag(item.followup_required),
    emergency_signs_present: flag(item.emergency_signs_present),
    record_version: item.record_version || 1,
    sync_attempt_count: 0,
    last_sync_error: null,
    device_id: item.device_id || 'SERVER',
    platform: item.platform || 'WEB',
    created_at: item.created_at || now,
    updated_at: item.updated_at || now,
    is_partial: true,
  } as Partial<StoredCase>) as StoredCase
}

/**
 * What is stored for a server item; null when the device's own copy stands: it is as new, or holds what the
 * server has not got yet.
 */
export function storedFromItem(
  item: CaseItem,
  local?: StoredCase,
  referral?: KnownReferral,
): StoredCase | null {
  if (isEmptyCase(item)) return null
  if (!local) return newCopy(item, referral)
  if (!isUpToDate(local) || (item.record_version || 1) <= (local.record_version ?? 0)) return null
  const told = CHANGING_FIELDS.filter((field) => valueIn(item, field) != null)
  return asServerCopy({
    ...local,
    ...Object.fromEntries(told.map((field) => [field, valueIn(item, field)])),
    id: item.id,
    server_id: item.id,
    followup_required: flag(item.followup_required),
    record_version: item.record_version || 1,
    updated_at: item.updated_at || nowTimestamp(),
    // Name, signs and lists are still the old ones.
    is_partial: true,
  } as StoredCase)
}

const referrals = keepFinding(STORES.NOTIFICATIONS, (referral) => {
  const number = serverIdOf(referral)
  return number === null
    ? null
    : { number: String(number), screening: referral.primary_uuid ?? referral.primary_screening_id }
})

/** The device's referrals by the server's numbers. */
async function knownReferrals(): Promise<Map<string, KnownReferral>> {
  const { found } = await referrals()
  return new Map(
    [...found].map(([uuid, { number, screening }]) => [number, { uuid: String(uuid), screening }]),
  )
}

/** The uuid of the referral that a case names, by whichever name. */
export const referralUuid = async (name: unknown): Promise<string | undefined> =>
  name == null ? undefined : (await knownReferrals()).get(String(name))?.uuid

export async function writeServerItemsToIdb(items: readonly CaseItem[]): Promise<void> {
  const known = await knownReferrals().catch(() => new Map<string, KnownReferral>())
  await storeServerItems(
    STORES.SECONDARY_SCREENINGS,
    '[SSR] writeServerItemsToIdb error',
    items,
    (item, stored) => storedFromItem(item, stored, known.get(String(item.notification_id))),
  )
}

import { readSignedInUser } from '@/access/session'
import { messageOf } from '@/core/errors'
import { eachInSlices } from '@/core/slices'
import { keepFinding } from '@/db/findings'
import { dbGetByIndex, dbGetMany } from '@/db/operations'
import type { DeletedReason, ReferralNotification, ScopeCodes } from '@/db/recordTypes'
import { STORES } from '@/db/schema'
import { serverIdOf } from '@/db/serverCopy'
import { searchTest } from '../register/search'
import { comparePlaces, searchedIn, timeOf, toQueueRow, type Place, type QueueRow } from './queueRow'
import { queueScope } from './queueScope'

/* What the device holds of the queue: pages, counts and the damaged ones. */

const STORE = STORES.NOTIFICATIONS
export const LOCAL_PAGE_SIZE = 200
const DAMAGED_REFERRAL_ATTEMPTS = 3

export interface ReferralSummary extends Place, ScopeCodes {
  uuid: string
  /** The number and uuid of the server's own referral. */
  serverId: number
  serverUuid: string
  isReferral: boolean
  /** The screening that it came from; empty when not known. */
  traveller: string
  /** How much of the traveller it tells. */
  points: number
  version: number
  sync: string
  synced: number
  attempts: number
  isDeleted: boolean
  reason: DeletedReason | null
  /** Somebody waits, and nobody has asked what another desk saw of him. */
  lacksSigns: boolean
  row: QueueRow
}

export const summaryOf = (stored: ReferralNotification): ReferralSummary => ({
  uuid: stored.client_uuid,
  serverId: Number(serverIdOf(stored)) || 0,
  serverUuid: stored.server_uuid ?? stored.client_uuid,
  isReferral: stored.notification_type === 'SECONDARY_REFERRAL',
  country_code: stored.country_code,
  province_code: stored.province_code,
  pheoc_code: stored.pheoc_code,
  district_code: stored.district_code,
  poe_code: stored.poe_code,
  status: stored.status,
  priority: stored.priority,
  created: timeOf(stored.created_at),
  traveller: stored.primary_screening_id ? String(stored.primary_screening_id) : '',
  points: Number(Boolean(stored.gender)) + Number(Boolean(stored.traveler_full_name)),
  version: stored.record_version ?? 0,
  sync: stored.sync_status,
  synced: timeOf(stored.synced_at),
  attempts: stored.sync_attempt_count ?? 0,
  isDeleted: Boolean(stored.deleted_at),
  reason: stored.deleted_reason ?? null,
  lacksSigns:
    stored.status !== 'CLOSED' &&
    !stored.deleted_at &&
    stored.device_id === 'SERVER' &&
    stored.quick_symptoms_json === undefined,
  row: toQueueRow(stored),
})

/** Kept in memory, so that nothing which is asked again and again reads the store. */
const summaries = keepFinding(STORE, summaryOf)
let isReadThrough = false

export async function findReferrals(test: (summary: ReferralSummary) => boolean): Promise<ReferralSummary[]> {
  const { found } = await summaries()
  isReadThrough = true
  return [...found.values()].filter(test)
}

const isFuller = (one: ReferralSummary, other: ReferralSummary) =>
  one.points === other.points ? one.version > other.version : one.points > other.points

/** A traveller waits once, however many rows tell of it. */
function onePerTraveller(found: readonly ReferralSummary[]): ReferralSummary[] {
  const fullest = new Map<string, ReferralSummary>()
  for (const each of found) {
    const key = each.traveller || each.uuid
    const held = fullest.get(key)
    if (!held || isFuller(each, held)) fullest.set(key, each)
  }
  return [...fullest.values()]
}

const isListed = (each: ReferralSummary) => each.isReferral && !each.isDeleted && each.sync !== 'FAILED'

/**
 * Who waits, straight from the index: the first sight of the queue must not wait until everything has been read
 * once. Null when that has happened already.
 */
export async function readWaiting(): Promise<QueueRow[] | null> {
  if (isReadThrough) return null
  const isShown = queueScope(readSignedInUser())
  const found = await Promise.all(
    (['OPEN', 'IN_PROGRESS'] as const).map((status) => dbGetByIndex(STORE, 'status', status)),
  )
  const waiting = found.flat().map(summaryOf)
  return onePerTraveller(waiting.filter((each) => isListed(each) && isShown(each))).map(({ row }) => row)
}

/** What the officer's queue holds. */
async function findQueue(): Promise<ReferralSummary[]> {
  const isShown = queueScope(readSignedInUser())
  return onePerTraveller(await findReferrals((each) => isListed(each) && isShown(each)))
}

const inOrder = (found: ReferralSummary[]): QueueRow[] => found.sort(comparePlaces).map(({ row }) => row)

/** Everybody on this device whom a search finds; it gives up as soon as nobody wants them any more. */
export async function searchQueue(search: string, isWanted?: () => boolean): Promise<QueueRow[]> {
  const passes = searchTest(search)
  const found: ReferralSummary[] = []
  const look = (each: ReferralSummary) => {
    if (passes(searchedIn(each.row))) found.push(each)
  }
  await eachInSlices(await findQueue(), look, isWanted)
  return inOrder(found)
}

export async function readIdbPage(offset = 0): Promise<QueueRow[]> {
  try {
    return inOrder(await findQueue()).slice(offset, offset + LOCAL_PAGE_SIZE)
  } catch (error) {
    console.warn('[NQ] readIdbPage', messageOf(error))
    return []
  }
}

export interface QueueCounts {
  open: number
  inProgress: number
  closed: number
  critical: number
}

export async function countReferrals(): Promise<QueueCounts> {
  const isCounted = queueScope(readSignedInUser())
  const found = await findReferrals((each) => !each.isDeleted && isCounted(each))
  const count = (status: string) => found.filter((each) => each.status === status)
  const open = count('OPEN')
  return {
    open: open.length,
    inProgress: count('IN_PROGRESS').length,
    closed: count('CLOSED').length,
    critical: open.filter(({ priority }) => priority === 'CRITICAL').length,
  }
}

export interface DamagedReferral extends Pick<
  ReferralNotification,
  'client_uuid' | 'status' | 'priority' | 'poe_code' | 'created_at'
> {
  notification_id: number | string | null
  notification_uuid: string
  sync_attempt_count: number
  last_sync_error: string | null
  _damageReason: string
}

const DAMAGE_REASONS: readonly (readonly [trace: RegExp, reason: string])[] = [
  [/404/, 'Primary screening not found on server'],
  [/422/, 'Invalid data — schema or validation mismatch'],
  [/403/, 'Access denied — geographic scope violation'],
  [/409/, 'Conflict — duplicate record on server'],
  [/timeout|abort/i, 'Persistent network timeout — check connectivity'],
]
const MANY_ATTEMPTS = 10

export function damageReasonText(
  error: string | null | undefined,
  attempts: number | null | undefined,
): string {
  const known = DAMAGE_REASONS.find(([trace]) => trace.test(error ?? ''))
  if (known) return known[1]
  if ((attempts ?? 0) >= MANY_ATTEMPTS) return `Exceeded ${attempts} retry attempts`
  return error || 'Unknown sync failure'
}

const toDamaged = (stored: ReferralNotification): DamagedReferral => ({
  client_uuid: stored.client_uuid,
  notification_id: serverIdOf(stored),
  notification_uuid: stored.client_uuid,
  status: stored.status,
  priority: stored.priority || 'NORMAL',
  poe_code: stored.poe_code,
  sync_attempt_count: stored.sync_attempt_count ?? 0,
  last_sync_error: stored.last_sync_error || null,
  created_at: stored.created_at,
  _damageReason: damageReasonText(stored.last_sync_error, stored.sync_attempt_count),
})

/** The referrals that keep failing, the most stubborn first. */
export async function readDamagedReferrals(): Promise<DamagedReferral[]> {
  const isOwn = queueScope(readSignedInUser())
  const found = await findReferrals(
    (each) =>
      each.sync === 'FAILED' && !each.isDeleted && each.attempts >= DAMAGED_REFERRAL_ATTEMPTS && isOwn(each),
  )
  const records = await dbGetMany(
    STORE,
    found.map(({ uuid }) => uuid),
  )
  return records
    .filter((record) => record !== undefined)
    .map(toDamaged)
    .sort((a, b) => b.sync_attempt_count - a.sync_attempt_count)
}

import { parseRecordTime } from '@/core/recordTime'
import type { ReferralNotification, ReferralPriority, ReferralStatus, SyncStatus } from '@/db/recordTypes'
import { searchWords, type Searched } from '@/frames/register/search'
import { urgencyRank } from '@/records/referralOrder'

/** A referral as the queue shows it. */
export interface QueueRow {
  notification_id: number | string | null
  notification_uuid: string
  notification_status: ReferralStatus
  priority: ReferralPriority
  reason_code: string | null
  reason_text: string | null
  notification_created_at: string | null
  opened_at: string | null
  closed_at: string | null
  screener_name: string | null
  primary_screening_id: string | null
  primary_uuid: string | null
  gender: string | null
  traveler_direction: string | null
  temperature_value: number | null
  temperature_unit: string | null
  captured_at: string | null
  poe_code: string | null
  district_code: string | null
  country_code: string | null
  province_code: string | null
  pheoc_code: string | null
  last_sync_error: string | null
  traveler_full_name: string
  sync_status: SyncStatus
  sync_attempt_count: number
  is_voided_primary: boolean
  _fromCache: true
}

export const toQueueRow = (stored: ReferralNotification): QueueRow => ({
  notification_id: stored.id || stored.server_id || null,
  notification_uuid: stored.client_uuid,
  notification_status: stored.status || 'OPEN',
  priority: stored.priority || 'NORMAL',
  reason_code: stored.reason_code || null,
  reason_text: stored.reason_text || null,
  notification_created_at: stored.created_at || null,
  opened_at: stored.opened_at || null,
  closed_at: stored.closed_at || null,
  screener_name: stored.screener_name || null,
  primary_screening_id: stored.primary_screening_id || null,
  primary_uuid: stored.primary_uuid || null,
  gender: stored.gender || null,
  traveler_direction: stored.traveler_direction || null,
  temperature_value: stored.temperature_value ?? null,
  temperature_unit: stored.temperature_unit || null,
  captured_at: stored.captured_at || null,
  poe_code: stored.poe_code || null,
  district_code: stored.district_code || null,
  country_code: stored.country_code || null,
  province_code: stored.province_code || null,
  pheoc_code: stored.pheoc_code || null,
  last_sync_error: stored.last_sync_error || null,
  traveler_full_name: stored.traveler_full_name || '',
  sync_status: stored.sync_status || 'SYNCED',
  sync_attempt_count: stored.sync_attempt_count || 0,
  is_voided_primary: Boolean(stored.is_voided_primary),
  _fromCache: true,
})

/** What decides a referral's place in the queue. */
export interface Place {
  status: string
  priority: string
  /** Milliseconds; 0 when not known. */
  created: number
}

/**
 * Who waits stands before everyone who was seen, or a page full of old emergencies would hide them. The most
 * urgent come first, of those the newest.
 */
export function comparePlaces(a: Place, b: Place): number {
  const closed = Number(a.status === 'CLOSED') - Number(b.status === 'CLOSED')
  if (closed) return closed
  const urgency = a.status === 'CLOSED' ? 0 : urgencyRank(a.priority) - urgencyRank(b.priority)
  return urgency || b.created - a.created
}

export const timeOf = (value: unknown): number => parseRecordTime(value)?.getTime() ?? 0

export function inQueueOrder(rows: Iterable<QueueRow>): QueueRow[] {
  const placed = Array.from(rows, (row) => ({
    row,
    status: row.notification_status,
    priority: row.priority,
    created: timeOf(row.notification_created_at),
  }))
  return placed.sort(comparePlaces).map(({ row }) => row)
}

const searched = new WeakMap<QueueRow, Searched>()

const searchedAnew = (row: QueueRow): Searched => ({
  uuid: row.notification_uuid,
  words: searchWords(
    row.traveler_full_name,
    row.gender,
    row.priority,
    row.notification_status,
    row.poe_code,
    row.reason_code,
    row.screener_name,
    row.traveler_direction,
  ),
})

/** What a search finds a referral by, put together once: there are thousands, and a search a letter. */
export function searchedIn(row: QueueRow): Searched {
  const found = searched.get(row) ?? searchedAnew(row)
  searched.set(row, found)
  return found
}

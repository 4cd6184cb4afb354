import { dbWalkIndex } from '@/db/operations'
import type { PrimaryScreening, TravelDirection } from '@/db/recordTypes'
import { STORES } from '@/db/schema'
import { daysRange } from './figures'

export const RECORDS_PER_PAGE = 50

export interface RecordsFilter {
  /** First and last UTC day; null for every day. */
  days: readonly [string, string] | null
  symptoms: 'ALL' | 'YES' | 'NO'
  sync: 'ALL' | 'UNSYNCED'
  direction: 'ALL' | TravelDirection
}

export interface RecordsPage {
  total: number
  records: PrimaryScreening[]
}

const DAY_MS = 24 * 60 * 60 * 1000

/** The UTC day so many days before another. */
export const dayBefore = (day: string, days: number): string =>
  new Date(Date.parse(`${day}T00:00:00Z`) - days * DAY_MS).toISOString().slice(0, 10)

const passes = (screening: PrimaryScreening, poe: string, filter: RecordsFilter): boolean =>
  screening.poe_code === poe &&
  (filter.symptoms === 'ALL' || screening.symptoms_present === (filter.symptoms === 'YES' ? 1 : 0)) &&
  (filter.sync === 'ALL' || screening.sync_status === filter.sync) &&
  (filter.direction === 'ALL' || screening.traveler_direction === filter.direction)

/** One page of a point of entry's screenings, the latest first, and how many there are in all. */
export async function readRecordsPage(
  poe: string,
  filter: RecordsFilter,
  page: number,
): Promise<RecordsPage> {
  const first = page * RECORDS_PER_PAGE
  let total = 0
  const records = await dbWalkIndex(STORES.PRIMARY_SCREENINGS, {
    index: 'captured_at',
    range: filter.days && daysRange(...filter.days),
    direction: 'prev',
    accept(screening) {
      if (!passes(screening, poe, filter)) return false
      total += 1
      return total > first && total <= first + RECORDS_PER_PAGE
    },
  })
  return { total, records }
}

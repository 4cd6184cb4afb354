import { DAY_MS } from '@/core/durations'
import { dbWalkIndex } from '@/db/operations'
import type { PrimaryScreening, TravelDirection } from '@/db/recordTypes'
import { STORES } from '@/db/schema'
import { daysRange } from './captureFigures'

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

/** The UTC day so many days before another. */
export const dayBefore = (day: string, days: number): string =>
  new Date(Date.parse(`${day}T00:00:00Z`) - days * DAY_MS).toISOString().slice(0, 10)

/** What can be chosen by name follows the day. */
export const namedDays = (today: string): Readonly<Record<string, readonly [string, string]>> => ({
  Today: [today, today],
  Yesterday: [dayBefore(today, 1), dayBefore(today, 1)],
  'Last 7 days': [dayBefore(today, 6), today],
})

const passes = (screening: PrimaryScreening, poe: string, filter: RecordsFilter): boolean =>
  screening.poe_code === poe &&
  (filter.symptoms === 'ALL' || screening.symptoms_present === (filter.symptoms === 'YES' ? 1 : 0)) &&
  (filter.sync === 'ALL' || screening.sync_status === filter.sync) &&
  (filter.direction === 'ALL' || screening.traveler_direction === filter.direction)

/** Where a page begins: at this capture time, after those of the same second that earlier pages show. */
interface PageStart {
  captured: string
  shownBefore: number
}

/** What the last look at a whole list found: pages after the first read on from there. */
let looked: { at: string; total: number; starts: PageStart[] } | null = null

const lookedAt = (poe: string, filter: RecordsFilter) => JSON.stringify([poe, filter])

/** The first page, and where all others begin. */
async function readWhole(poe: string, filter: RecordsFilter): Promise<RecordsPage> {
  const starts: PageStart[] = []
  let total = 0
  let second = { captured: '', count: 0 }
  const records = await dbWalkIndex(STORES.PRIMARY_SCREENINGS, {
    index: 'captured_at',
    range: filter.days && daysRange(...filter.days),
    direction: 'prev',
    accept(screening) {
      if (!passes(screening, poe, filter)) return false
      const captured = screening.captured_at
      if (captured !== second.captured) second = { captured, count: 0 }
      if (total % RECORDS_PER_PAGE === 0) starts.push({ captured, shownBefore: second.count })
      second.count += 1
      total += 1
      return total <= RECORDS_PER_PAGE
    },
  })
  looked = { at: lookedAt(poe, filter), total, starts }
  return { total, records }
}

/** One page of a point of entry's screenings, the latest first, and how many there are in all. */
export async function readRecordsPage(
  poe: string,
  filter: RecordsFilter,
  page: number,
): Promise<RecordsPage> {
  if (page === 0) return readWhole(poe, filter)
  if (looked?.at !== lookedAt(poe, filter)) await readWhole(poe, filter)
  const { total, starts } = looked!
  const start = starts[page]
  if (!start) return { total, records: [] }
  let toSkip = start.shownBefore
  const records = await dbWalkIndex(STORES.PRIMARY_SCREENINGS, {
    index: 'captured_at',
    range: IDBKeyRange.bound(filter.days?.[0] ?? '', start.captured),
    direction: 'prev',
    limit: RECORDS_PER_PAGE,
    accept: (screening) => passes(screening, poe, filter) && --toSkip < 0,
  })
  return { total, records }
}

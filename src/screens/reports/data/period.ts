import { toRecordTime } from '@/core/recordTime'

const DAY_MS = 86_400_000
const DAYS: Readonly<Record<string, number>> = { '7d': 7, '30d': 30, '90d': 90 }
const LONGEST_PULL_DAYS = 90

/** Start of the period in ms, 0 without one. "Today" is the UTC day, as in the records. */
export function periodStart(period: string, now = Date.now()): number {
  if (period === 'today') return now - (now % DAY_MS)
  const days = DAYS[period]
  return days ? now - days * DAY_MS : 0
}

export const utcDay = (ms: number): string => toRecordTime(new Date(ms)).slice(0, 10)

/** From which day on the server is asked. */
export const pullFrom = (period: string, now = Date.now()): string =>
  utcDay(periodStart(period, now) || now - LONGEST_PULL_DAYS * DAY_MS)

/** The UTC days up to today, the oldest first. */
export const lastDays = (count: number, now = Date.now()): string[] =>
  Array.from({ length: count }, (_, at) => utcDay(now - (count - 1 - at) * DAY_MS))

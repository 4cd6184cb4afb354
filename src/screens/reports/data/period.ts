import { DAY_MS } from '@/core/durations'
import { toRecordTime } from '@/core/recordTime'

const DAYS: Readonly<Record<string, number>> = { '7d': 7, '30d': 30, '90d': 90 }
/** However long the period is, the server is asked for no more: a country's years would fill the device. */
const LONGEST_FETCH_DAYS = 90

/** Start of the period in ms, 0 without one. "Today" is the UTC day, as in the records. */
export function periodStart(period: string, now = Date.now()): number {
  if (period === 'today') return now - (now % DAY_MS)
  const days = DAYS[period]
  return days ? now - days * DAY_MS : 0
}

export const utcDay = (ms: number): string => toRecordTime(new Date(ms)).slice(0, 10)

/** From which day on the server is asked. */
export const fetchedFrom = (period: string, now = Date.now()): string =>
  utcDay(periodStart(period, now) || now - LONGEST_FETCH_DAYS * DAY_MS)

/**
 * The days up to which the device is read, one after another. A long period is shown as it grows; the longest
 * ends with "", before all days.
 */
export function readingSteps(period: string, now = Date.now()): string[] {
  const start = periodStart(period, now)
  const steps = [30, 90, 180, 365].map((days) => now - days * DAY_MS).filter((time) => time > start)
  return [...steps.map(utcDay), start ? utcDay(start) : '']
}

/** The UTC days up to today, the oldest first. */
export const lastDays = (count: number, now = Date.now()): string[] =>
  Array.from({ length: count }, (_, at) => utcDay(now - (count - 1 - at) * DAY_MS))

const PARTS = 4

/**
 * Days in a few parts that are read at the same time: the database looks for the next records while the page
 * takes the last ones apart.
 */
export function partsOf(from: string, before: string, now = Date.now()): [from: string, before: string][] {
  const start = Date.parse(from)
  const length = (Date.parse(before) || now) - start
  if (!(length > PARTS * DAY_MS)) return [[from, before]]
  const bounds = Array.from({ length: PARTS - 1 }, (_, at) => utcDay(start + ((at + 1) / PARTS) * length))
  return [from, ...bounds].map((bound, at) => [bound, bounds[at] ?? before])
}

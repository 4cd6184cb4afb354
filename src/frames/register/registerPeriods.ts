import { parseRecordTime } from '@/core/recordTime'

export interface PeriodRange {
  start: Date | null
  /** Belongs to the range as a whole. */
  lastDay: Date | null
}

const rangeOf = (start: Date | null, lastDay: Date | null = null): PeriodRange => ({ start, lastDay })

/** The periods of the registers on the device's clock and calendar; those not listed are without bounds. */
const PERIODS: Readonly<Record<string, (now: Date) => PeriodRange>> = {
  today: (now) => rangeOf(dayOf(now)),
  yesterday: (now) => rangeOf(dayOf(now, -1), dayOf(now, -1)),
  week: (now) => rangeOf(daysBefore(now, 7)),
  month: (now) => rangeOf(daysBefore(now, 30)),
  this_month: (now) => monthRange(now.getFullYear(), now.getMonth()),
  last_month: (now) => monthRange(now.getFullYear(), now.getMonth() - 1),
  this_year: (now) => rangeOf(new Date(now.getFullYear(), 0, 1)),
  last_year: (now) => yearRange(now.getFullYear() - 1),
}

const dayOf = (now: Date, days = 0) => new Date(now.getFullYear(), now.getMonth(), now.getDate() + days)

/** At the same time of day. */
function daysBefore(now: Date, days: number): Date {
  const time = new Date(now)
  time.setDate(now.getDate() - days)
  return time
}

/** Months count from 0; those outside the year belong to its neighbours. */
export const monthRange = (year: number, month: number): PeriodRange =>
  rangeOf(new Date(year, month, 1), new Date(year, month + 1, 0))

export const yearRange = (year: number): PeriodRange => rangeOf(new Date(year, 0, 1), new Date(year, 11, 31))

export const namedPeriod = (period: string, now = new Date()): PeriodRange =>
  PERIODS[period]?.(now) ?? rangeOf(null)

/** Two days as date fields give them, each may be empty. */
export const daysRange = (from: string, to: string): PeriodRange =>
  rangeOf(parseRecordTime(from), parseRecordTime(to))

const endOf = (day: Date) => new Date(day.getFullYear(), day.getMonth(), day.getDate() + 1).getTime() - 1
const utcDay = (time: number) => new Date(time).toISOString().slice(0, 10)

/** Whether a time in milliseconds lies in the range. */
export function rangeTest({ start, lastDay }: PeriodRange): (time: number) => boolean {
  const earliest = start?.getTime() ?? -Infinity
  const latest = lastDay ? endOf(lastDay) : Infinity
  return (time) => time >= earliest && time <= latest
}

/** The UTC days, by which the server counts, that hold the whole range. */
export const requestDays = ({ start, lastDay }: PeriodRange) => ({
  date_from: start && utcDay(start.getTime()),
  date_to: lastDay && utcDay(endOf(lastDay)),
})

/** A list that begins with the newest has nothing of the range any more after this time. */
export const isBefore = ({ start }: PeriodRange, time: unknown): boolean =>
  start !== null && (parseRecordTime(time) ?? start) < start

import { parseRecordTime } from '@/core/recordTime'

/* How the registers write times: in the device's own way. */

// Made once: a list formats hundreds of times, and a formatter is dear.
const TIME_OF_DAY = new Intl.DateTimeFormat([], { hour: '2-digit', minute: '2-digit' })
const PARTS = {
  day: '2-digit',
  month: 'short',
  year: 'numeric',
  hour: '2-digit',
  minute: '2-digit',
} as const
const DATE_AND_TIME = new Intl.DateTimeFormat([], PARTS)
const WALL_CLOCK = new Intl.DateTimeFormat([], { ...PARTS, timeZone: 'UTC' })
const SHORT_DATE = new Intl.DateTimeFormat([], { day: '2-digit', month: 'short' })

export function registerTimeOfDay(value: unknown): string {
  const time = parseRecordTime(value)
  return time ? TIME_OF_DAY.format(time) : '—'
}

/** Day and month, which stay on one line; empty without a time. */
export function registerShortDate(value: unknown): string {
  const time = parseRecordTime(value)
  return time ? SHORT_DATE.format(time).replace(' ', '\u00a0') : ''
}

const dateTime = (format: Intl.DateTimeFormat) => (value: unknown) => {
  const time = parseRecordTime(value)
  return time ? format.format(time) : String(value ?? '')
}

/** Empty without a time; a text that can't be read stays as it is. */
export const registerDateTime = dateTime(DATE_AND_TIME)

/** A time that an officer entered as the clock on the wall showed it: in no zone shifted. */
export const registerWallClock = dateTime(WALL_CLOCK)

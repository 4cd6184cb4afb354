import { parseRecordTime } from '@/core/recordTime'

/* How the registers of screenings and of cases write times. */

const MINUTE = 60_000

/** Whole minutes, hours or days since a record time, each rounded down. */
export function registerAge(value: unknown, now = Date.now()): string {
  const time = parseRecordTime(value)
  if (!time) return '—'
  const minutes = Math.floor((now - time.getTime()) / MINUTE)
  if (minutes < 1) return 'Just now'
  if (minutes < 60) return `${minutes}m ago`
  const hours = Math.floor(minutes / 60)
  return hours < 24 ? `${hours}h ago` : `${Math.floor(hours / 24)}d ago`
}

// Made once: a list formats hundreds of times, and a formatter is dear.
const TIME_OF_DAY = new Intl.DateTimeFormat([], { hour: '2-digit', minute: '2-digit' })
const DATE_AND_TIME = new Intl.DateTimeFormat([], {
  day: '2-digit',
  month: 'short',
  year: 'numeric',
  hour: '2-digit',
  minute: '2-digit',
})

export function registerTimeOfDay(value: unknown): string {
  const time = parseRecordTime(value)
  return time ? TIME_OF_DAY.format(time) : '—'
}

/** Empty without a time; a text that can't be read stays as it is. */
export function registerDateTime(value: unknown): string {
  const time = parseRecordTime(value)
  return time ? DATE_AND_TIME.format(time) : String(value ?? '')
}

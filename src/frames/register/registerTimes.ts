import { parseRecordTime } from '@/core/recordTime'

/* How the registers write times: in the device's own way. */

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

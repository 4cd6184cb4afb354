import { deviceForm, parseRecordTime } from '@/core/recordTime'

/* How the registers write times: in the device's own way. */

const timeOfDay = deviceForm({ hour: '2-digit', minute: '2-digit' })
const PARTS = {
  day: '2-digit',
  month: 'short',
  year: 'numeric',
  hour: '2-digit',
  minute: '2-digit',
} as const
const shortDate = deviceForm({ day: '2-digit', month: 'short' })

export function registerTimeOfDay(value: unknown): string {
  const time = parseRecordTime(value)
  return time ? timeOfDay(time) : '—'
}

/** Day and month, which stay on one line; empty without a time. */
export function registerShortDate(value: unknown): string {
  const time = parseRecordTime(value)
  return time ? shortDate(time).replace(' ', '\u00a0') : ''
}

const dateTime = (form: (time: Date) => string) => (value: unknown) => {
  const time = parseRecordTime(value)
  return time ? form(time) : String(value ?? '')
}

/** Empty without a time; a text that can't be read stays as it is. */
export const registerDateTime = dateTime(deviceForm(PARTS))

/** A time that an officer entered as the clock on the wall showed it: in no zone shifted. */
export const registerWallClock = dateTime(deviceForm({ ...PARTS, timeZone: 'UTC' }))

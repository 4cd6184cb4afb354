const TIMED = /^(\d{4}-\d{2}-\d{2})[ T](\d{2}:\d{2}(?::\d{2}(?:\.\d+)?)?)\s*(Z|[+-]\d{2}:?\d{2})?$/i
const CALENDAR_DAY = /^(\d{4})-(\d{2})-(\d{2})$/

const existing = (date: Date): Date | null => (Number.isNaN(date.getTime()) ? null : date)

/** A time without a zone is UTC; a date alone is a calendar day, local midnight. */
export function parseRecordTime(value: unknown): Date | null {
  if (value instanceof Date) return existing(value)
  if (typeof value === 'number') return existing(new Date(value))
  if (typeof value !== 'string') return null
  const text = value.trim()
  const day = CALENDAR_DAY.exec(text)
  if (day) {
    const date = new Date(Number(day[1]), Number(day[2]) - 1, Number(day[3]))
    return date.getMonth() === Number(day[2]) - 1 ? date : null
  }
  const timed = TIMED.exec(text)
  if (!timed) return null
  return existing(new Date(`${timed[1]}T${timed[2]}${timed[3]?.toUpperCase() ?? 'Z'}`))
}

/** UTC text as records carry it: "2026-03-01 10:00:00". */
export const toRecordTime = (date: Date): string => date.toISOString().slice(0, 19).replace('T', ' ')

export const nowTimestamp = (): string => toRecordTime(new Date())

const DATE_AND_TIME: Intl.DateTimeFormatOptions = {
  day: '2-digit',
  month: 'short',
  year: 'numeric',
  hour: '2-digit',
  minute: '2-digit',
  hour12: false,
}
const DATE_ONLY: Intl.DateTimeFormatOptions = { day: '2-digit', month: 'short', year: 'numeric' }

/** A stored time in the device's own zone; "—" when there is none. */
export function formatRecordTime(value: unknown, options: Intl.DateTimeFormatOptions = DATE_AND_TIME) {
  return parseRecordTime(value)?.toLocaleString('en-GB', options) ?? '—'
}

/** The calendar day that a date field names, in any time zone the same. */
export function formatCalendarDate(value: unknown, options: Intl.DateTimeFormatOptions = DATE_ONLY) {
  const day = typeof value === 'string' ? value.trim().slice(0, 10) : value
  return parseRecordTime(day)?.toLocaleDateString('en-GB', options) ?? '—'
}

/**
 * Writes times in the device's own way. A formatter is dear, so it is made once; it keeps the time zone of that moment,
 * so there is a new one where the phone has changed its zone.
 */
export function deviceForm(parts: Intl.DateTimeFormatOptions): (time: Date) => string {
  let form: Intl.DateTimeFormat
  let madeIn: number | undefined
  return (time) => {
    const here = new Date().getTimezoneOffset()
    if (here !== madeIn) form = new Intl.DateTimeFormat([], parts)
    madeIn = here
    return form.format(time)
  }
}

/** Local calendar day as "YYYY-MM-DD". */
export function localDay(date: Date): string {
  const pad = (part: number) => String(part).padStart(2, '0')
  return `${date.getFullYear()}-${pad(date.getMonth() + 1)}-${pad(date.getDate())}`
}

/** Local date and time as a `datetime-local` field writes them: "YYYY-MM-DDTHH:MM". */
export const localMinute = (date: Date): string =>
  `${localDay(date)}T${String(date.getHours()).padStart(2, '0')}:${String(date.getMinutes()).padStart(2, '0')}`

/** What the officer chose in such a field, as records carry it: UTC. Empty for no time. */
export function localMinuteToRecordTime(text: string): string {
  // Without a zone the platform reads a date with a time as local.
  const chosen = existing(new Date(text))
  return chosen ? toRecordTime(chosen) : ''
}

/** Whether a date field's text is meant: while a year is typed, its first digits make "0002-05-30". */
export const isWholeDay = (text: string): boolean => text === '' || text >= '1000'

import { formatCalendarDate, formatRecordTime, parseRecordTime } from '@/core/recordTime'
import { agoText } from '@/i18n/ago'

/* Times of an alert as its screens show them. What can't be read stays as it was written. */

const readable = (value: string | null | undefined, format: (value: string) => string): string => {
  if (!value) return '—'
  return parseRecordTime(value) ? format(value) : value
}

export const shownTime = (value: string | null | undefined): string =>
  readable(value, (text) => formatRecordTime(text))

/** The day on which a moment falls where the officer is; a date alone never moves. */
export const shownDay = (value: string | null | undefined): string =>
  readable(value, (text) => formatRecordTime(text, { day: '2-digit', month: 'short', year: 'numeric' }))

/** A date as it was entered, whatever time stands behind it. */
export const shownDate = (value: string | null | undefined): string =>
  readable(value, (text) => formatCalendarDate(text))

const WEEK_MS = 604_800_000

/** "3h ago"; from a week on the day itself. Empty when there is no time to count from. */
export function relativeAge(time: string | null | undefined): string {
  const at = parseRecordTime(time)
  if (!at) return ''
  const ms = Date.now() - at.getTime()
  if (ms >= WEEK_MS) return formatRecordTime(time, { day: 'numeric', month: 'short' })
  return agoText(ms)
}

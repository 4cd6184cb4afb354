import { deviceForm, parseRecordTime } from '@/core/recordTime'
import { registerDateTime } from '@/frames/register/registerTimes'
import { agoText } from '@/i18n/ago'

/* Times of an alert as its screens show them: in the device's own way. What can't be read stays as it was written. */

const dayForm = deviceForm({ day: '2-digit', month: 'short', year: 'numeric' })
const shortDay = deviceForm({ day: 'numeric', month: 'short' })

type Written = string | null | undefined

export const shownTime = (value: Written): string => registerDateTime(value) || '—'

const dayOf = (value: Written, day = parseRecordTime(value)): string => (day ? dayForm(day) : value || '—')

/** The day on which a moment falls where the officer is; a date alone never moves. */
export const shownDay = (value: Written): string => dayOf(value)

/** A date as it was entered, whatever time stands behind it. */
export const shownDate = (value: Written): string => dayOf(value, parseRecordTime(value?.trim().slice(0, 10)))

const WEEK_MS = 604_800_000

/** "3h ago"; from a week on the day itself. Empty when there is no time to count from. */
export function relativeAge(time: Written): string {
  const at = parseRecordTime(time)
  if (!at) return ''
  const ms = Date.now() - at.getTime()
  return ms >= WEEK_MS ? shortDay(at) : agoText(ms)
}

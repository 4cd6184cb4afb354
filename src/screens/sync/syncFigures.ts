import { parseRecordTime } from '@/core/recordTime'
import { agoText } from '@/i18n/ago'

/** How long ago a sync was, rounded to the nearest; empty without one. */
export function relativeAge(stamp: string | null, now = Date.now()): string {
  const time = parseRecordTime(stamp)
  return time ? agoText(now - time.getTime(), Math.round) : ''
}

export const percentOf = (part: number, total: number): number =>
  total > 0 ? Math.round((part / total) * 100) : 0

import { shortAge } from '@/core/age'
import { parseRecordTime } from '@/core/recordTime'

/** How long ago a sync was, rounded to the nearest; empty without one. */
export function relativeAge(stamp: string | null, now = Date.now()): string {
  const time = parseRecordTime(stamp)
  if (!time) return ''
  const age = shortAge(now - time.getTime(), Math.round)
  return age ? `${age} ago` : 'just now'
}

export const percentOf = (part: number, total: number): number =>
  total > 0 ? Math.round((part / total) * 100) : 0

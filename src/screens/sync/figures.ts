import { parseRecordTime } from '@/core/recordTime'

/** How long ago a sync was, rounded to the nearest; empty without one. */
export function relativeAge(stamp: string | null, now = Date.now()): string {
  const time = parseRecordTime(stamp)
  if (!time) return ''
  const seconds = Math.round((now - time.getTime()) / 1000)
  if (seconds < 60) return 'just now'
  if (seconds < 3600) return `${Math.round(seconds / 60)}m ago`
  if (seconds < 86_400) return `${Math.round(seconds / 3600)}h ago`
  return `${Math.round(seconds / 86_400)}d ago`
}

export const percentOf = (part: number, total: number): number =>
  total > 0 ? Math.round((part / total) * 100) : 0

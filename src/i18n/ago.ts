import { shortAge } from '@/core/age'
import { parseRecordTime } from '@/core/recordTime'
import { t, tWith } from './displayLanguage'

/** "5m ago" in the officer's language; under a minute "just now", or another word for it. */
export function agoText(ms: number, round = Math.floor, now = 'just now'): string {
  const age = shortAge(ms, round)
  // "{count}m ago": each unit is a phrase of its own.
  return age ? tWith(`${age.replace(/\d+/, '{count}')} ago`, { count: parseInt(age) }) : t(now)
}

/** How long ago a record time was: "5m ago", "Just now"; "—" without one. */
export function timeAgo(value: unknown, now = Date.now()): string {
  const time = parseRecordTime(value)
  return time ? agoText(now - time.getTime(), Math.floor, 'Just now') : '—'
}

/*
 * Turns the home screen's stored summary into six plain numbers that tiles and insights can
 * compare without further checks. A stored object is used only if it passes the check for the
 * signed-in user; otherwise the figures come from an empty one.
 */
import { isForSignedInUser } from '@/access/session'
import { readJson } from '@/core/storage'

const SUMMARY_KEY = 'cmd_summary_v3'

export interface SummaryCounts {
  pending: number
  openReferrals: number
  criticalReferrals: number
  activeCases: number
  openAlerts: number
  criticalAlerts: number
}

type Group = Record<string, unknown> | null | undefined
type Summary = Record<string, Group>

/** The figures that the home screen fetched last for this officer, however old. Without any, all are 0. */
export function readHomeSummary(): SummaryCounts {
  const stored = readJson<{ d?: Summary; user_id?: unknown } & Summary>(SUMMARY_KEY)
  // The groups may sit under `d` or at the top level, so both shapes are read. A summary that
  // fails the user check gives `{}`, and so only zeros.
  const summary: Summary = stored && isForSignedInUser(stored) ? (stored.d ?? stored) : {}
  // A missing or null group and a missing member give 0. Text such as "many" gives NaN, so users
  // of the counts should test with `> 0`, which is false for it.
  const count = (group: string, member: string) => Number(summary[group]?.[member] ?? 0)
  return {
    pending: count('sync_health', 'grand_total_unsynced'),
    openReferrals: count('referral_queue', 'open'),
    criticalReferrals: count('referral_queue', 'open_critical'),
    activeCases: count('secondary_cases', 'active'),
    openAlerts: count('alerts', 'open'),
    criticalAlerts: count('alerts', 'open_critical'),
  }
}

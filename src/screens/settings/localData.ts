import { removeKey } from '@/core/storage'
import { dbCount } from '@/db/operations'
import { STORES } from '@/db/schema'

/** Figures of the home screen, and how far the registers have read on the server. No record is among them. */
const CLEARABLE_CACHE_KEYS = [
  'cmd_summary_v3',
  'cmd_trend_v3',
  'cmd_summary_v2',
  'cmd_trend_v2',
  'qb_pr_last_server_sync',
  'qb_ssr_last_server_sync',
  'qb_nq_last_sync',
  'pr_last_server_sync',
  'ssr_last_server_sync',
  'nq_last_sync',
]

export function clearCachedFigures(): void {
  for (const key of CLEARABLE_CACHE_KEYS) removeKey(key)
}

const COUNTED = [
  STORES.PRIMARY_SCREENINGS,
  STORES.SECONDARY_SCREENINGS,
  STORES.NOTIFICATIONS,
  STORES.ALERTS,
  STORES.AGGREGATED_SUBMISSIONS,
] as const

/** How many records lie on this device; a store that can't be counted adds none. */
export async function countLocalRecords(): Promise<number> {
  const counts = await Promise.all(COUNTED.map((store) => dbCount(store).catch(() => 0)))
  return counts.reduce((sum, count) => sum + count, 0)
}

import { messageOf } from '@/core/errors'
import { oncePerRevision } from '@/db/changes'
import { dbCount } from '@/db/operations'
import { STORES } from '@/db/schema'
import { syncLog } from './events'
import { COUNTED_STORES, unsettledRecords, type CountedStore } from './unsettled'

export interface WaitingCount {
  key: CountedStore
  label: string
  pending: number
  withError: number
  phase2Pending: number
  stuck4xx: number
}
export interface PendingCount extends WaitingCount {
  synced: number
}

const LABELS: Readonly<Record<CountedStore, string>> = {
  primary_screenings: 'Primary screenings',
  notifications: 'Notifications',
  secondary_screenings: 'Secondary screenings',
  alerts: 'Alerts',
  alert_followups: 'Alert follow-ups',
}

async function countStore(key: CountedStore): Promise<WaitingCount> {
  const { found } = await unsettledRecords(key)
  const states = [...found.values()]
  return {
    key,
    label: LABELS[key],
    pending: states.length,
    withError: states.filter((state) => state.withError).length,
    phase2Pending:
      key === STORES.SECONDARY_SCREENINGS ? states.filter((state) => state.isKnownThere).length : 0,
    stuck4xx: states.filter((state) => state.refused).length,
  }
}

const counters = COUNTED_STORES.map((key) => ({
  key,
  count: oncePerRevision([key], () => countStore(key)),
  countAll: oncePerRevision([key], () => dbCount(key)),
}))

/** What waits in each store. Asked again while no record has changed, it reads nothing. */
export const countWaiting = (): Promise<WaitingCount[]> =>
  Promise.all(
    counters.map(async ({ key, count }) => {
      try {
        return { ...(await count()) }
      } catch (error) {
        syncLog('warn', `getPendingCounts ${key}`, messageOf(error))
        return { key, label: LABELS[key], pending: 0, withError: 0, phase2Pending: 0, stuck4xx: 0 }
      }
    }),
  )

/** The same with what does not wait, which takes a look at the key of every record. */
export async function getPendingCounts(): Promise<PendingCount[]> {
  const totals = await Promise.all(counters.map(({ countAll }) => countAll().catch(() => 0)))
  const waiting = await countWaiting()
  return waiting.map((count, at) => ({ ...count, synced: Math.max(0, totals[at]! - count.pending) }))
}

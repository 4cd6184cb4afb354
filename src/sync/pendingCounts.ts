import { messageOf } from '@/core/errors'
import { oncePerRevision } from '@/db/changes'
import { STORES } from '@/db/schema'
import { syncLog } from './events'
import { COUNTED_STORES, unsettledRecords, type CountedStore } from './unsettled'

export interface PendingCount {
  key: CountedStore
  label: string
  pending: number
  synced: number
  withError: number
  phase2Pending: number
  stuck4xx: number
}

const LABELS: Readonly<Record<CountedStore, string>> = {
  primary_screenings: 'Primary screenings',
  notifications: 'Notifications',
  secondary_screenings: 'Secondary screenings',
  alerts: 'Alerts',
  alert_followups: 'Alert follow-ups',
}

async function countStore(key: CountedStore): Promise<PendingCount> {
  const { total, found } = await unsettledRecords(key)
  const states = [...found.values()]
  return {
    key,
    label: LABELS[key],
    pending: states.length,
    synced: total - states.length,
    withError: states.filter((state) => state.withError).length,
    phase2Pending:
      key === STORES.SECONDARY_SCREENINGS ? states.filter((state) => state.isKnownThere).length : 0,
    stuck4xx: states.filter((state) => state.refused).length,
  }
}

const counters = COUNTED_STORES.map((key) => ({ key, count: oncePerRevision([key], () => countStore(key)) }))

/** What waits in each store. Asked again while no record has changed, it reads nothing. */
export const getPendingCounts = (): Promise<PendingCount[]> =>
  Promise.all(
    counters.map(async ({ key, count }) => {
      try {
        return { ...(await count()) }
      } catch (error) {
        syncLog('warn', `getPendingCounts ${key}`, messageOf(error))
        return { key, label: LABELS[key], pending: 0, synced: 0, withError: 0, phase2Pending: 0, stuck4xx: 0 }
      }
    }),
  )

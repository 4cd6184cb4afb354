import { messageOf } from '@/core/errors'
import { oncePerRevision } from '@/db/changes'
import { dbGetMany } from '@/db/operations'
import { STORES } from '@/db/schema'
import { syncLog } from './events'
import { CASE_ROW_STORES, needsPhase2 } from './stores/caseState'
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

async function countPhase2(keys: readonly IDBValidKey[]): Promise<number> {
  const records = await dbGetMany(STORES.SECONDARY_SCREENINGS, keys)
  const needed = await Promise.all(records.map((record) => (record ? needsPhase2(record) : false)))
  return needed.filter(Boolean).length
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
    phase2Pending: key === STORES.SECONDARY_SCREENINGS ? await countPhase2([...found.keys()]) : 0,
    stuck4xx: states.filter((state) => state.refused).length,
  }
}

const counters = COUNTED_STORES.map((key) => {
  const others = key === STORES.SECONDARY_SCREENINGS ? CASE_ROW_STORES : []
  return { key, count: oncePerRevision([key, ...others], () => countStore(key)) }
})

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

import { keepFinding, type Findings } from '@/db/findings'
import type { SyncFields } from '@/db/recordTypes'
import { STORES } from '@/db/schema'
import { isUpToDate } from './recordState'

/** Why a record is not at rest. */
export interface Unsettled {
  /** The server does not have it as it is stored now. */
  pending: boolean
  withError: boolean
  /** The server refused it, and would refuse it again. */
  refused: boolean
}

function unsettledIn(record: SyncFields): Unsettled | null {
  const state: Unsettled = {
    pending: !isUpToDate(record),
    withError: Boolean(record.last_sync_error),
    refused: (record._4xx_streak ?? 0) >= 1,
  }
  return state.pending || state.withError || state.refused ? state : null
}

/** The stores that the pending counts show. */
export const COUNTED_STORES = [
  STORES.PRIMARY_SCREENINGS,
  STORES.NOTIFICATIONS,
  STORES.SECONDARY_SCREENINGS,
  STORES.ALERTS,
  STORES.ALERT_FOLLOWUPS,
] as const
export type CountedStore = (typeof COUNTED_STORES)[number]

const finders = Object.fromEntries(
  COUNTED_STORES.map((store) => [store, keepFinding(store, unsettledIn)]),
) as Record<CountedStore, () => Promise<Findings<Unsettled>>>

/** The records of a store that are not at rest; synchronised ones are read once a page and not again. */
export const unsettledRecords = (store: CountedStore): Promise<Findings<Unsettled>> => finders[store]()

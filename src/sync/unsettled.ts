import { keepFinding, type Finder, type Findings } from '@/db/findings'
import type { SyncFields } from '@/db/recordTypes'
import { STORES } from '@/db/schema'
import { hasUnsentWork, serverIdOf } from '@/db/serverCopy'

/** What is known of a record that the server does not have as it is stored now. */
export interface Unsettled {
  withError: boolean
  /** The server refused it, and would refuse it again. */
  refused: boolean
  /** The server knows the record, in an older state. */
  isKnownThere: boolean
}

// What an earlier failure left on a record counts no more once the server has it.
const unsettledIn = (record: SyncFields): Unsettled | null =>
  hasUnsentWork(record)
    ? {
        withError: Boolean(record.last_sync_error),
        refused: (record._4xx_streak ?? 0) >= 1,
        isKnownThere: serverIdOf(record) !== null,
      }
    : null

/** The stores that the pending counts show. */
export const COUNTED_STORES = [
  STORES.PRIMARY_SCREENINGS,
  STORES.NOTIFICATIONS,
  STORES.SECONDARY_SCREENINGS,
  STORES.ALERTS,
  STORES.ALERT_FOLLOWUPS,
] as const
export type CountedStore = (typeof COUNTED_STORES)[number]

/** A year of records that the server has is not read for the few that it lacks. */
const WAITING = { index: 'sync_status', ranges: ['UNSYNCED', 'FAILED'] } as const

const finders = Object.fromEntries(
  COUNTED_STORES.map((store) => [store, keepFinding(store, unsettledIn, WAITING)]),
) as Record<CountedStore, Finder<Unsettled>>

/** The records of a store that the server lacks. */
export const unsettledRecords = (store: CountedStore): Promise<Findings<Unsettled>> => finders[store]()

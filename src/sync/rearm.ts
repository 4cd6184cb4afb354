import { messageOf } from '@/core/errors'
import { dbGetMany, dbKeysByIndex } from '@/db/operations'
import { STORES } from '@/db/schema'
import { isFinished } from '@/records/caseOutcome'
import { emitSyncEvent, syncLog } from './events'
import { isUpToDate, patchRecord, startedAfresh, type SyncedStore } from './recordState'
import { isForeignCopy } from './stores/caseState'
import { COUNTED_STORES, unsettledRecords } from './unsettled'

/** What another uploader gave up on goes back into the queue. */
export async function rearmFailedRecords(store: SyncedStore): Promise<void> {
  try {
    for (const key of await dbKeysByIndex(store, 'sync_status', 'FAILED'))
      await patchRecord(store, String(key), null, (stored) =>
        stored.sync_status === 'FAILED' ? { ...startedAfresh(stored), sync_status: 'UNSYNCED' } : stored,
      )
  } catch (error) {
    syncLog('warn', `rearm failed→unsynced for ${store}`, messageOf(error))
  }
}

/** Finished cases whose header alone was accepted, or that were edited since, go back into the queue. */
export async function rearmSecondaryHalfSynced(): Promise<void> {
  const store = STORES.SECONDARY_SCREENINGS
  try {
    const { found } = await unsettledRecords(store)
    for (const record of await dbGetMany(store, [...found.keys()])) {
      if (!record || record.sync_status !== 'SYNCED' || isForeignCopy(record)) continue
      await patchRecord(store, record.client_uuid, null, (stored) =>
        stored.sync_status === 'SYNCED' && isFinished(stored) && !isUpToDate(stored)
          ? { ...startedAfresh(stored), sync_status: 'UNSYNCED' }
          : stored,
      )
    }
  } catch (error) {
    syncLog('warn', 'rearmSecondaryHalfSynced', messageOf(error))
  }
}

const REARMED_STORES = [...COUNTED_STORES, STORES.TRACED_CONTACTS] as const

export async function rearmAll(): Promise<void> {
  for (const store of REARMED_STORES) await rearmFailedRecords(store)
  await rearmSecondaryHalfSynced()
}

/** Ends the long wait of records that the server refused. Tells how many there were. */
export async function resetStaleRecords(): Promise<number> {
  let resetCount = 0
  for (const store of COUNTED_STORES) {
    try {
      const { found } = await unsettledRecords(store)
      const refused = [...found].filter(([, state]) => state.refused)
      for (const [key] of refused) {
        await patchRecord(store, String(key), null, (stored) => ({
          ...startedAfresh(stored),
          _4xx_streak: 0,
        }))
        resetCount += 1
      }
    } catch (error) {
      syncLog('warn', `resetStaleRecords ${store}`, messageOf(error))
    }
  }
  emitSyncEvent('reset-stale-done', { resetCount })
  return resetCount
}

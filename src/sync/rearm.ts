import { messageOf } from '@/core/errors'
import { dbKeysByIndex } from '@/db/operations'
import { STORES, type StoreRecord } from '@/db/schema'
import { isDamaged } from './damaged'
import { emitSyncEvent, syncLog } from './events'
import { patchRecord, startedAfresh, type SyncedStore } from './recordState'
import { COUNTED_STORES, unsettledRecords } from './unsettled'

/** Changes one record after another; one that is damaged holds up no other. */
export async function patchEach<S extends SyncedStore>(
  what: string,
  store: S,
  keys: readonly IDBValidKey[],
  change: (stored: StoreRecord<S>) => StoreRecord<S>,
): Promise<void> {
  for (const key of keys)
    await patchRecord(store, String(key), null, change).catch((error: unknown) =>
      syncLog('warn', what, messageOf(error)),
    )
}

/** Their registers ask the officer about damaged records: those stay as they are until he has decided. */
const ASKED_ABOUT: readonly SyncedStore[] = [STORES.PRIMARY_SCREENINGS, STORES.SECONDARY_SCREENINGS]

/** What another uploader gave up on goes back into the queue. */
async function rearmFailedRecords(store: SyncedStore): Promise<void> {
  const what = `rearm failed→unsynced for ${store}`
  try {
    const failed = await dbKeysByIndex(store, 'sync_status', 'FAILED')
    await patchEach(what, store, failed, (stored) =>
      stored.sync_status === 'FAILED' && !(ASKED_ABOUT.includes(store) && isDamaged(stored))
        ? { ...startedAfresh(stored), sync_status: 'UNSYNCED' }
        : stored,
    )
  } catch (error) {
    syncLog('warn', what, messageOf(error))
  }
}

const REARMED_STORES = [...COUNTED_STORES, STORES.TRACED_CONTACTS] as const

export async function rearmAll(): Promise<void> {
  for (const store of REARMED_STORES) await rearmFailedRecords(store)
}

/** Ends the long wait of records that the server refused. Tells how many there were. */
export async function resetStaleRecords(): Promise<number> {
  let resetCount = 0
  for (const store of COUNTED_STORES) {
    try {
      const { found } = await unsettledRecords(store)
      const refused = [...found].filter(([, state]) => state.refused).map(([key]) => key)
      await patchEach(`resetStaleRecords ${store}`, store, refused, (stored) => {
        resetCount += 1
        return { ...startedAfresh(stored), _4xx_streak: 0 }
      })
    } catch (error) {
      syncLog('warn', `resetStaleRecords ${store}`, messageOf(error))
    }
  }
  emitSyncEvent('reset-stale-done', { resetCount })
  return resetCount
}

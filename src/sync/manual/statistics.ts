import { readSignedInUser } from '@/access/session'
import { oncePerRevision } from '@/db/changes'
import { dbGetMany } from '@/db/operations'
import type { SyncFields } from '@/db/recordTypes'
import { SYNC_CENTER_STORES, type CenterStore } from './centerStores'
import { scopeOf } from './centerScope'

/** From so many attempts on a failed record would be set aside. None ever is. */
const QUARANTINE_THRESHOLD = Number.POSITIVE_INFINITY
export const isQuarantined = (record: SyncFields): boolean =>
  (record.sync_attempt_count ?? 0) >= QUARANTINE_THRESHOLD

export interface StoreStatistics {
  store: CenterStore
  synced: number
  pending: number
  failed: number
  quarantined: number
  total: number
}

export interface FailedRecord {
  store: CenterStore
  record: SyncFields & { notification_id?: string | null }
}

async function readStore(store: CenterStore) {
  const scope = await scopeOf(store.key, readSignedInUser().poe_code)
  const [synced, pending, failedKeys] = await Promise.all([
    scope.count('SYNCED'),
    scope.count('UNSYNCED'),
    scope.keys('FAILED'),
  ])
  const failed = (await dbGetMany(store.key, failedKeys)).filter((record) => record !== undefined)
  return { synced, pending, failed }
}

const readers = SYNC_CENTER_STORES.map((store) => ({
  store,
  read: oncePerRevision(
    [store.key],
    () => readStore(store),
    () => readSignedInUser().poe_code,
  ),
}))

export interface CenterStatistics {
  rows: StoreStatistics[]
  /** The last changed first. */
  failed: FailedRecord[]
}

/**
 * What the signed-in officer's stores hold, by upload state; null for a user without a point of entry.
 * Asked again while no record has changed, it reads nothing.
 */
export async function loadStats(): Promise<CenterStatistics | null> {
  if (!readSignedInUser().poe_code) return null
  const failed: FailedRecord[] = []
  const rows = await Promise.all(
    readers.map(async ({ store, read }): Promise<StoreStatistics> => {
      const found = await read().catch((error: unknown) => {
        console.error(`[SY] loadStats ${store.key}`, error)
        return { synced: 0, pending: 0, failed: [] }
      })
      for (const record of found.failed) failed.push({ store, record })
      return {
        store,
        synced: found.synced,
        pending: found.pending,
        failed: found.failed.length,
        quarantined: found.failed.filter(isQuarantined).length,
        total: found.synced + found.pending + found.failed.length,
      }
    }),
  )
  const changedAt = ({ record }: FailedRecord) => record.updated_at ?? ''
  failed.sort((one, other) => changedAt(other).localeCompare(changedAt(one)))
  return { rows, failed }
}

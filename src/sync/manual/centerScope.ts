import { dbCountByIndex, dbKeysByIndex } from '@/db/operations'
import type { SyncStatus } from '@/db/recordTypes'
import type { CenterStoreName } from './centerStores'

/**
 * The records that an officer answers for: those of the own point of entry, and those that name none.
 * A device rarely holds others, so that the index's own count is the answer and no record is read.
 */
export async function scopeOf(store: CenterStoreName, poeCode: string | null | undefined) {
  const otherCodes = poeCode
    ? [IDBKeyRange.bound('', poeCode, true, true), IDBKeyRange.lowerBound(poeCode, true)]
    : [IDBKeyRange.lowerBound('', true)]
  const found = await Promise.all(otherCodes.map((range) => dbKeysByIndex(store, 'poe_code', range)))
  const elsewhere = new Set(found.flat())

  const keys = async (status: SyncStatus): Promise<string[]> =>
    ((await dbKeysByIndex(store, 'sync_status', status)) as string[]).filter((key) => !elsewhere.has(key))

  return {
    keys,
    count: async (status: SyncStatus): Promise<number> =>
      elsewhere.size ? (await keys(status)).length : dbCountByIndex(store, 'sync_status', status),
  }
}

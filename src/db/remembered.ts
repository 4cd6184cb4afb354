import { STORE_KEY_PATHS, type StoreName } from './schema'

/*
 * What a full device could not write down: the page remembers it, and whoever reads such a record finds it so. It
 * holds for as long as the record lies in the database as it did then.
 */

/** The value under which a record is stored. */
export const keyOf = (store: StoreName, record: unknown): IDBValidKey =>
  (record as Record<string, IDBValidKey>)[STORE_KEY_PATHS[store]]!

interface Remembered {
  stored: string
  record: unknown
}

const remembered = new Map<StoreName, Map<IDBValidKey, Remembered>>()

/** `found` is the record as `recall` gave it. */
export function remember(store: StoreName, found: unknown, record: unknown): void {
  const records = remembered.get(store) ?? new Map<IDBValidKey, Remembered>()
  const key = keyOf(store, record)
  records.set(key, { stored: records.get(key)?.stored ?? JSON.stringify(found), record })
  remembered.set(store, records)
}

/** A record as it is now, given as it lies in the database. */
export function recall<T>(store: StoreName, stored: T): T {
  const records = remembered.get(store)
  if (!records || !stored) return stored
  const key = keyOf(store, stored)
  const entry = records.get(key)
  if (!entry) return stored
  if (entry.stored === JSON.stringify(stored)) return structuredClone(entry.record) as T
  records.delete(key)
  return stored
}

import { noteStoreWrites } from './changes'
import { inTransaction, type WriteTransaction } from './operations'
import { keyOf, remember } from './remembered'
import type { StoreName } from './schema'

interface Note {
  store: StoreName
  key: IDBValidKey
  /** Null when the record is deleted. */
  copy: unknown
}

/**
 * A transaction in which the device notes something on records that it holds. Where its storage is full, the page
 * remembers that instead: what waits can leave all the same.
 */
export async function noteInTransaction<T>(
  stores: readonly StoreName[],
  abortText: string,
  work: (transaction: WriteTransaction) => Promise<T>,
): Promise<T> {
  const found = new Map<IDBValidKey, unknown>()
  const notes: Note[] = []
  let done: { result: T } | undefined
  const follow = async (transaction: WriteTransaction): Promise<T> => {
    const result = await work({
      ...transaction,
      async get(store, key) {
        const record = await transaction.get(store, key)
        if (record) found.set(key, record)
        return record
      },
      put(store, copy) {
        notes.push({ store, key: keyOf(store, copy), copy })
        transaction.put(store, copy)
      },
      delete(store, key) {
        notes.push({ store, key, copy: null })
        transaction.delete(store, key)
      },
    })
    done = { result }
    return result
  }
  try {
    return await inTransaction(stores, abortText, follow)
  } catch (error) {
    const isFull = (error as DOMException | null)?.name === 'QuotaExceededError'
    if (!isFull || !done || !notes.every(({ key, copy }) => copy && found.has(key))) throw error
    for (const { store, key, copy } of notes) {
      remember(store, found.get(key), copy)
      noteStoreWrites(new Map([[store, [key]]]))
    }
    return done.result
  }
}

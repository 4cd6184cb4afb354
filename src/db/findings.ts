import { onStoreWrites, readingsWanted } from './changes'
import { dbGetMany, dbKeysByIndex } from './operations'
import { readThrough } from './readThrough'
import { keyOf } from './remembered'
import { type StoreIndex, type StoreName, type StoreRecord } from './schema'

export interface Findings<T> {
  found: ReadonlyMap<IDBValidKey, T>
}

const LOOKED_AT_ONCE = 200

export interface Finder<T> {
  (): Promise<Findings<T>>
  /** Follows the store no longer. */
  stop: () => void
}

/**
 * The few records of a store in which `look` finds something, and what it found. The store is read
 * through once; from then on only records that were written to are looked at again. Where they all lie
 * `within` ranges of an index, nothing else is read.
 */
export function keepFinding<S extends StoreName, T>(
  store: S,
  look: (record: StoreRecord<S>) => T | null,
  within?: { index: StoreIndex<S>; ranges: readonly (IDBValidKey | IDBKeyRange)[] },
): Finder<T> {
  const found = new Map<IDBValidKey, T>()
  const changed = new Set<IDBValidKey>()
  let readAt: number | null = null
  let running: Promise<Findings<T>> | null = null

  const stop = onStoreWrites((writes) => {
    for (const key of writes.get(store) ?? []) changed.add(key)
  })

  function note(key: IDBValidKey, record: StoreRecord<S> | undefined) {
    const finding = record ? look(record) : null
    if (finding === null) found.delete(key)
    else found.set(key, finding)
  }

  /** What is written meanwhile is looked at again afterwards. */
  async function lookEverywhere() {
    found.clear()
    if (!within) return readThrough(store, (record) => note(keyOf(store, record), record))
    // The index knows of all that was written until now.
    changed.clear()
    for (const range of within.ranges)
      for (const key of await dbKeysByIndex(store, within.index, range)) changed.add(key)
  }

  async function lookAgain(keys: IDBValidKey[]) {
    for (const key of keys) changed.delete(key)
    try {
      const records = await dbGetMany(store, keys)
      keys.forEach((key, at) => note(key, records[at]))
    } catch (error) {
      for (const key of keys) changed.add(key)
      throw error
    }
  }

  async function refresh(): Promise<Findings<T>> {
    const wanted = readingsWanted()
    if (readAt !== wanted) {
      await lookEverywhere()
      readAt = wanted
    }
    while (changed.size) await lookAgain([...changed].slice(0, LOOKED_AT_ONCE))
    return { found }
  }

  const find = () => {
    running ??= refresh().finally(() => {
      running = null
    })
    return running
  }
  return Object.assign(find, { stop })
}

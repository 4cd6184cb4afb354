import { onStoreWrites, readingsWanted } from './changes'
import { dbCount, dbGetAfter, dbGetByIndex, dbGetMany, keyOf } from './operations'
import { type StoreIndex, type StoreName, type StoreRecord } from './schema'

export interface Findings<T> {
  /** How many records the store holds. */
  total: number
  found: ReadonlyMap<IDBValidKey, T>
}

/** Few enough that an old phone stays responsive while a large store is read through. */
const READ_AT_ONCE = 200

export interface Finder<T> {
  (): Promise<Findings<T>>
  /** Follows the store no longer. */
  stop: () => void
}

/**
 * The few records of a store in which `look` finds something, and what it found. The store is read
 * through once; from then on only records that were written to are looked at again. Where they all lie
 * `within` a range of an index, nothing else is read.
 */
export function keepFinding<S extends StoreName, T>(
  store: S,
  look: (record: StoreRecord<S>) => T | null,
  within?: { index: StoreIndex<S>; range: IDBValidKey | IDBKeyRange },
): Finder<T> {
  const found = new Map<IDBValidKey, T>()
  const changed = new Set<IDBValidKey>()
  let readAt: number | null = null
  let total: number | null = null
  let running: Promise<Findings<T>> | null = null

  const stop = onStoreWrites((writes) => {
    for (const key of writes.get(store) ?? []) changed.add(key)
  })

  function note(key: IDBValidKey, record: StoreRecord<S> | undefined) {
    const finding = record ? look(record) : null
    if (finding === null) found.delete(key)
    else found.set(key, finding)
  }

  async function readThrough() {
    found.clear()
    changed.clear()
    if (within) {
      const records = await dbGetByIndex(store, within.index, within.range)
      for (const record of records) note(keyOf(store, record), record)
      return
    }
    let last: IDBValidKey | null = null
    do {
      const page: Awaited<ReturnType<typeof dbGetAfter<S>>> = await dbGetAfter(store, last, READ_AT_ONCE)
      for (const record of page.records) note(keyOf(store, record), record)
      last = page.last
    } while (last !== null)
  }

  async function lookAgain(keys: IDBValidKey[]) {
    for (const key of keys) changed.delete(key)
    try {
      const records = await dbGetMany(store, keys)
      keys.forEach((key, at) => {
        // Only a record that was there before and still is leaves the total as it was for certain.
        if (!found.has(key) || !records[at]) total = null
        note(key, records[at])
      })
    } catch (error) {
      for (const key of keys) changed.add(key)
      throw error
    }
  }

  async function refresh(): Promise<Findings<T>> {
    const wanted = readingsWanted()
    if (readAt !== wanted) {
      await readThrough()
      readAt = wanted
      total = null
    }
    while (changed.size || total === null) {
      await lookAgain([...changed].slice(0, READ_AT_ONCE))
      total ??= await dbCount(store)
    }
    return { total, found }
  }

  const find = () => {
    running ??= refresh().finally(() => {
      running = null
    })
    return running
  }
  return Object.assign(find, { stop })
}

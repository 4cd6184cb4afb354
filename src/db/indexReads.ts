import { dbGetByIndex, dbGetMany, dbKeysByIndex } from './operations'
import { beginTransaction } from './connection'
import { indexPath, type StoreIndex, type StoreName, type StoreRecord } from './schema'

/* Reading many records by an index, without holding up the page. */

const READ_AT_ONCE = 250

const valueIn = (record: unknown, index: string): IDBValidKey => {
  const path = indexPath(index)
  const fields = record as Record<string, IDBValidKey>
  return typeof path === 'string' ? fields[path]! : path.map((field) => fields[field]!)
}

/** One damaged record must not hide the others. */
async function eachByKey<S extends StoreName>(
  store: S,
  keys: readonly IDBValidKey[],
  visit: (record: StoreRecord<S>) => void,
): Promise<void> {
  for (let at = 0; at < keys.length; at += READ_AT_ONCE)
    for (const record of await dbGetMany(store, keys.slice(at, at + READ_AT_ONCE))) if (record) visit(record)
}

/** Hands the records between two values of an index to `visit`; some may come twice. */
export async function eachBetween<S extends StoreName>(
  store: S,
  index: StoreIndex<S>,
  from: IDBValidKey,
  before: IDBValidKey,
  visit: (record: StoreRecord<S>) => void,
): Promise<void> {
  let range = IDBKeyRange.bound(from, before, false, true)
  for (;;) {
    let records: StoreRecord<S>[]
    try {
      records = await dbGetByIndex(store, index, range, READ_AT_ONCE)
    } catch {
      return eachByKey(store, await dbKeysByIndex(store, index, range), visit)
    }
    for (const record of records) visit(record)
    if (records.length < READ_AT_ONCE) return
    const [first, last] = [valueIn(records[0], index), valueIn(records.at(-1), index)]
    // The next page begins with the value at which this one broke off, unless nothing else was in it.
    const isOneValue = indexedDB.cmp(first, last) === 0
    if (isOneValue) for (const record of await dbGetByIndex(store, index, last)) visit(record)
    range = IDBKeyRange.bound(last, before, isOneValue, true)
  }
}

/** What the keys of a compound index begin with, each once: all but their last field. */
export async function beginningsOf<S extends StoreName>(
  store: S,
  index: StoreIndex<S>,
): Promise<IDBValidKey[][]> {
  const found: IDBValidKey[][] = []
  let cursor = await (await beginTransaction(store)).objectStore(store).index(index).openKeyCursor()
  while (cursor) {
    const beginning = (cursor.key as IDBValidKey[]).slice(0, -1)
    found.push(beginning)
    // An array is greater than any text.
    cursor = await cursor.continue([...beginning, []] as never)
  }
  return found
}

/** The records that an index leaves out, since one of its fields is empty. */
export async function eachOutside<S extends StoreName>(
  store: S,
  index: StoreIndex<S>,
  visit: (record: StoreRecord<S>) => void,
): Promise<void> {
  const source = (await beginTransaction(store)).objectStore(store)
  const [all, inside] = await Promise.all([source.getAllKeys(), source.index(index).getAllKeys()])
  const indexed = new Set(inside)
  await eachByKey(
    store,
    all.filter((key) => !indexed.has(key)),
    visit,
  )
}

/** For each value the records that have it, in the order of the values. */
export async function dbGetManyByIndex<S extends StoreName>(
  store: S,
  index: StoreIndex<S>,
  values: readonly IDBValidKey[],
): Promise<StoreRecord<S>[][]> {
  const source = (await beginTransaction(store)).objectStore(store).index(index)
  return Promise.all(values.map((value) => source.getAll(value) as Promise<StoreRecord<S>[]>))
}

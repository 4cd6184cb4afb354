import { noteStoreWrites } from './changes'
import { beginTransaction } from './connection'
import { dbLog } from './log'
import { keyOf, recall } from './remembered'
import { type StoreIndex, type StoreName, type StoreRecord } from './schema'

/** What can be done within one read-write transaction. Nothing else may be waited for in it. */
export interface WriteTransaction {
  get: <S extends StoreName>(store: S, key: IDBValidKey) => Promise<StoreRecord<S> | undefined>
  keysByIndex: (store: StoreName, index: string, value: IDBValidKey) => Promise<IDBValidKey[]>
  /** Stores the record as it is: copy it first. The transaction's end tells whether it worked. */
  put: (store: StoreName, copy: unknown) => void
  delete: (store: StoreName, key: IDBValidKey) => void
}

/** Plain data, taken at once so that later changes by the caller are not stored. */
export function plainCopy<T>(record: T): T {
  if (record === null || typeof record !== 'object') return record
  try {
    return JSON.parse(JSON.stringify(record)) as T
  } catch {
    const own = Object.entries(record).filter(([, value]) => !['function', 'symbol'].includes(typeof value))
    return Object.fromEntries(own) as T
  }
}

/** Browsers say nothing more about this failure than its name. */
const explained = (error: unknown): unknown =>
  (error as DOMException | null)?.name === 'QuotaExceededError'
    ? new DOMException(
        "This device's storage is full. Delete photos, videos or apps to make room",
        'QuotaExceededError',
      )
    : error

/**
 * Runs `work` in one read-write transaction over `stores`. Everything in it is stored, or nothing. With the
 * durability "strict" it is on the disk when this resolves, and a power cut takes none of it.
 */
export async function inTransaction<T>(
  stores: readonly StoreName[],
  abortText: string,
  work: (transaction: WriteTransaction) => T | Promise<T>,
  durability?: IDBTransactionDurability,
): Promise<T> {
  const transaction = await beginTransaction(stores, 'readwrite', durability && { durability })
  const done = transaction.done.then(
    () => null,
    (error: unknown) => error ?? new DOMException(abortText, 'AbortError'),
  )
  const written = new Map<StoreName, IDBValidKey[]>()
  const wrote = (store: StoreName, key: IDBValidKey, request: Promise<unknown>) => {
    const keys = written.get(store)
    if (keys) keys.push(key)
    else written.set(store, [key])
    // A failed request aborts the transaction, and the transaction reports it.
    request.catch(() => {})
  }

  let result: T
  try {
    result = await work({
      get: async (store, key) => recall(store, await transaction.objectStore(store).get(key)),
      keysByIndex: (store, index, value) =>
        transaction.objectStore(store).index(index).getAllKeys(IDBKeyRange.only(value)),
      put: (store, copy) => wrote(store, keyOf(store, copy), transaction.objectStore(store).put(copy)),
      delete: (store, key) => wrote(store, key, transaction.objectStore(store).delete(key)),
    })
    try {
      // Saves the wait for the last write's own answer.
      transaction.commit()
    } catch {
      // It has ended already.
    }
  } catch (error) {
    try {
      transaction.abort()
    } catch {
      // It has ended already.
    }
    await done
    throw explained(transaction.error ?? error)
  }
  const failed = await done
  if (failed) throw explained(transaction.error ?? new DOMException(abortText, 'AbortError'))
  if (written.size) noteStoreWrites(written)
  return result
}

const recallAll = <S extends StoreName>(store: S, records: unknown[]) =>
  records.map((record) => recall(store, record)) as StoreRecord<S>[]

const readable = async (store: StoreName) => (await beginTransaction(store)).objectStore(store)

export async function dbGet<S extends StoreName>(store: S, key: IDBValidKey): Promise<StoreRecord<S> | null> {
  return recall(store, (await (await readable(store)).get(key)) as StoreRecord<S> | undefined) ?? null
}

export async function dbGetAll<S extends StoreName>(store: S): Promise<StoreRecord<S>[]> {
  return recallAll<S>(store, await (await readable(store)).getAll())
}

/**
 * The records under these keys in one go, in their order; undefined where there is none, or none that can be
 * read: one damaged record must not hide the others.
 */
export async function dbGetMany<S extends StoreName>(
  store: S,
  keys: readonly IDBValidKey[],
): Promise<(StoreRecord<S> | undefined)[]> {
  if (!keys.length) return []
  try {
    const source = await readable(store)
    return recallAll<S>(store, await Promise.all(keys.map((key) => source.get(key))))
  } catch {
    // Where the whole store is out of reach, this says so.
    await dbCount(store)
    const records: (StoreRecord<S> | undefined)[] = []
    for (const key of keys) records.push((await dbGet(store, key).catch(() => null)) ?? undefined)
    return records
  }
}

/** Up to `limit` records that follow a key, and the key from which to go on; null at the end. */
export async function dbGetAfter<S extends StoreName>(
  store: S,
  after: IDBValidKey | null,
  limit: number,
): Promise<{ records: StoreRecord<S>[]; last: IDBValidKey | null }> {
  const range = after === null ? null : IDBKeyRange.lowerBound(after, true)
  const source = await readable(store)
  try {
    const records = recallAll<S>(store, await source.getAll(range, limit))
    return { records, last: records.length < limit ? null : keyOf(store, records.at(-1)) }
  } catch {
    const keys = await (await readable(store)).getAllKeys(range, limit)
    const records = (await dbGetMany(store, keys)).filter((record) => record !== undefined)
    return { records, last: keys.length < limit ? null : keys.at(-1)! }
  }
}

/** The records whose indexed field equals the value, or lies in the key range: all, or the first ones. */
export async function dbGetByIndex<S extends StoreName>(
  store: S,
  index: StoreIndex<S>,
  value: IDBValidKey | IDBKeyRange,
  limit?: number,
): Promise<StoreRecord<S>[]> {
  const range = rangeOf(value)
  return recallAll<S>(store, await (await readable(store)).index(index).getAll(range, limit))
}

/** The keys alone, in ascending order: cheap however large the records are. */
export async function dbKeysByIndex<S extends StoreName>(
  store: S,
  index: StoreIndex<S>,
  value: IDBValidKey | IDBKeyRange,
): Promise<IDBValidKey[]> {
  const range = rangeOf(value)
  return (await readable(store)).index(index).getAllKeys(range)
}

export async function dbCountByIndex<S extends StoreName>(
  store: S,
  index: StoreIndex<S>,
  value: IDBValidKey | IDBKeyRange,
): Promise<number> {
  const range = rangeOf(value)
  return (await readable(store)).index(index).count(range)
}

export async function dbCount(store: StoreName): Promise<number> {
  return (await readable(store)).count()
}

// A value that is no valid key raises here, so a look-up by null rejects instead of finding everything.
const rangeOf = (value: IDBValidKey | IDBKeyRange): IDBKeyRange =>
  value instanceof IDBKeyRange ? value : IDBKeyRange.only(value)

export interface WalkOptions<S extends StoreName> {
  index: StoreIndex<S>
  range?: IDBKeyRange | null
  /** "prev" walks from the highest key down. */
  direction?: IDBCursorDirection
  /** Stops after this many accepted records. */
  limit?: number
  accept?: (record: StoreRecord<S>) => boolean
}

/** Records in the order of an index, a page's worth at a time; the rest of the store is not read. */
export async function dbWalkIndex<S extends StoreName>(
  store: S,
  { index, range = null, direction = 'next', limit = Infinity, accept = () => true }: WalkOptions<S>,
): Promise<StoreRecord<S>[]> {
  const found: StoreRecord<S>[] = []
  if (limit <= 0) return found
  let cursor = await (await readable(store)).index(index).openCursor(range, direction)
  while (cursor) {
    const record = recall(store, cursor.value as StoreRecord<S>)
    if (accept(record)) found.push(record)
    if (found.length >= limit) break
    cursor = await cursor.continue()
  }
  return found
}

export async function dbPut<S extends StoreName>(
  store: S,
  record: StoreRecord<S>,
  durability?: IDBTransactionDurability,
): Promise<void> {
  const copy = plainCopy(record)
  await inTransaction(
    [store],
    `IDB put aborted on ${store}`,
    (transaction) => transaction.put(store, copy),
    durability,
  )
}

const versionOf = (record: unknown): number =>
  Number((record as { record_version?: number } | undefined)?.record_version ?? 0) || 0

/** Refuses to overwrite a newer record; comparison and write share one transaction. */
export async function safeDbPut<S extends StoreName>(store: S, record: StoreRecord<S>): Promise<void> {
  const copy = plainCopy(record)
  const key = keyOf(store, copy)
  await inTransaction([store], `IDB put aborted on ${store}`, async (transaction) => {
    const stored = key === undefined ? undefined : await transaction.get(store, key)
    if (stored && versionOf(stored) > versionOf(copy)) {
      dbLog(
        'WARN',
        `safeDbPut: stale write BLOCKED — ${store}/${String(key)} ` +
          `(stored v${versionOf(stored)} > write v${versionOf(copy)})`,
      )
      return
    }
    transaction.put(store, copy)
  })
}

export async function dbDelete(store: StoreName, key: IDBValidKey): Promise<void> {
  await inTransaction([store], `dbDelete aborted on ${store}`, (transaction) =>
    transaction.delete(store, key),
  )
}

async function deleteMatching(
  transaction: WriteTransaction,
  store: StoreName,
  index: string,
  value: IDBValidKey,
): Promise<number> {
  const keys = await transaction.keysByIndex(store, index, value)
  for (const key of keys) transaction.delete(store, key)
  return keys.length
}

export async function dbDeleteByIndex<S extends StoreName>(
  store: S,
  index: StoreIndex<S>,
  value: IDBValidKey,
): Promise<number> {
  return inTransaction([store], `dbDeleteByIndex aborted on ${store}`, (transaction) =>
    deleteMatching(transaction, store, index, value),
  )
}

export async function dbPutBatch<S extends StoreName>(
  store: S,
  records: readonly StoreRecord<S>[] | null | undefined,
): Promise<void> {
  if (!records?.length) return
  const copies = records.map(plainCopy)
  await inTransaction([store], `dbPutBatch aborted on ${store}`, (transaction) => {
    for (const copy of copies) transaction.put(store, copy)
  })
}

/** Replaces the whole set of an index value: the old rows go and the new ones come, or nothing changes. */
export async function dbReplaceAll<S extends StoreName>(
  store: S,
  index: StoreIndex<S>,
  value: IDBValidKey,
  records: readonly StoreRecord<S>[] | null | undefined,
): Promise<{ deleted: number; inserted: number }> {
  const copies = (records ?? []).map(plainCopy)
  return inTransaction([store], `dbReplaceAll aborted on ${store}`, async (transaction) => {
    const deleted = await deleteMatching(transaction, store, index, value)
    for (const copy of copies) transaction.put(store, copy)
    return { deleted, inserted: copies.length }
  })
}

export type StoreEntry = { [S in StoreName]: { store: S; record: StoreRecord<S> } }[StoreName]

/** Puts into several stores at once: every record is stored, or none is. */
export async function dbAtomicWrite(
  entries: readonly StoreEntry[] | null | undefined,
  durability?: IDBTransactionDurability,
): Promise<void> {
  if (!entries?.length) return
  const copies = entries.map(({ store, record }) => ({ store, record: plainCopy(record) }))
  const stores = [...new Set(copies.map(({ store }) => store))]
  await inTransaction(
    stores,
    'dbAtomicWrite aborted',
    (transaction) => {
      for (const { store, record } of copies) transaction.put(store, record)
    },
    durability,
  )
}

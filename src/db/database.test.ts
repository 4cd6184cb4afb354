/*
 * Runs the storage layer against an IndexedDB that is deleted before each test, so that no case
 * depends on what another stored. Databases in some older, newer or incomplete state are prepared
 * directly through `idb`, and the code under test then has to open them. Failures come from
 * replaced prototype methods and `indexedDB.open`, long waits from fake timers. Most cases write
 * through the operations and judge by what can be read back, by the events raised or by the number
 * of reads.
 */
import { deleteDB, openDB } from 'idb'
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { onPageEvent } from '@/core/pageEvents'
import { onStoreWrites, storeRevision } from './changes'
import { getCentralDb } from './connection'
import { makeRecordEnvelope } from './envelope'
import { keepFinding } from './findings'
import { noteInTransaction } from './noteInTransaction'
import {
  dbAtomicWrite,
  dbCount,
  dbCountByIndex,
  dbGet,
  dbGetByIndex,
  dbGetMany,
  dbPut,
  dbPutBatch,
  dbReplaceAll,
  dbWalkIndex,
  safeDbPut,
} from './operations'
import { goAhead, readThrough } from './readThrough'
import { indexPath, STORES, STORE_CATALOGUE, STORE_NAMES, type StoreName } from './schema'
import type { CaseSymptom, PrimaryScreening, ReferralNotification } from './recordTypes'

/**
 * Has to be the name that `getCentralDb` opens: otherwise the clean-up and the prepared databases
 * would concern a different one.
 */
const DB_NAME = 'poe_offline_db'
/**
 * Without a user the place and creator fields are null. Each call gets a fresh `client_uuid`
 * unless the test names one.
 */
const screening = (fields: Partial<PrimaryScreening>) => makeRecordEnvelope(null, fields) as PrimaryScreening
const symptom = (client_uuid: string, secondary_screening_id: string) =>
  ({ client_uuid, secondary_screening_id, symptom_code: 'fever' }) as CaseSymptom

/**
 * Leaves a database behind as an earlier page might have. `withoutIndex` is written "store.index"
 * and drops just that one; a `version` above the present one starts an upgrade, and stores already
 * there stay.
 */
async function createDatabase(version: number, stores: readonly StoreName[], withoutIndex = '') {
  const db = await openDB(DB_NAME, version, {
    upgrade(upgraded) {
      for (const name of stores) {
        const store = upgraded.createObjectStore(name, { keyPath: STORE_CATALOGUE[name].key })
        for (const index of STORE_CATALOGUE[name].indexes)
          if (`${name}.${index}` !== withoutIndex) store.createIndex(index, indexPath(index))
      }
    },
  })
  // A connection left open here would hold up the next upgrade or deletion.
  db.close()
}

// The shared promise is emptied first, so the test opens a connection of its own. The old one is
// closed before the deletion, which would otherwise have to wait for it.
beforeEach(async () => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  const open = globalThis.__POE_CENTRAL_DB__
  globalThis.__POE_CENTRAL_DB__ = null
  if (open) (await open).close()
  await deleteDB(DB_NAME)
})

describe('opening', () => {
  // Columns: version found (0 for no database), its stores, version expected, index left out.
  // Anything lacking forces an upgrade, because stores and indexes can be created only in one: a
  // complete 17 stays 17, while 17 without a store becomes max(17, 16) + 1 = 18. A new device
  // gives max(0, 16) + 1 = 17, and a complete 20 is never lowered.
  it.each([
    ['a new device', 0, [], 17],
    ['a complete database', 17, STORE_NAMES, 17],
    ['one that lacks a store', 17, STORE_NAMES.filter((name) => name !== 'self_screenings_cache'), 18],
    ['one that lacks an index', 17, STORE_NAMES, 18, 'primary_screenings.captured_at'],
    ['a newer one', 20, STORE_NAMES, 20],
  ] as const)(
    'brings %s to its version with every store',
    async (_name, version, stores, expected, without?: string) => {
      if (version) await createDatabase(version, stores, without)
      const db = await getCentralDb()
      expect(db.version).toBe(expected)
      expect([...db.objectStoreNames].sort()).toEqual([...STORE_NAMES].sort())
      // Counting through the index needs the index to exist, which the list of store names above
      // cannot show.
      expect(await dbCountByIndex(STORES.PRIMARY_SCREENINGS, 'captured_at', 'x')).toBe(0)
      expect(await getCentralDb()).toBe(db)
    },
  )

  // The upgrade to 21 makes the first connection's `blocking` handler forget and close itself;
  // without that the second opening would wait for good. No stores are named, since creating one
  // that exists throws.
  it('lets another tab upgrade and then opens what that tab left', async () => {
    await getCentralDb()
    await createDatabase(21, [])
    expect((await getCentralDb()).version).toBe(21)
  })

  // Closing a connection by `close()` raises no event, so the shared promise still holds the dead
  // one and the first transaction throws InvalidStateError. Two writers meet it at once: the one
  // that comes second must join the reopening and not throw the new connection away.
  it('begins anew when the browser has closed the connection without a word', async () => {
    ;(await getCentralDb()).close()
    await Promise.all(
      ['a', 'b'].map((client_uuid) => dbPut(STORES.PRIMARY_SCREENINGS, screening({ client_uuid }))),
    )
    ;(await getCentralDb()).close()
    expect(await dbCount(STORES.PRIMARY_SCREENINGS)).toBe(2)
  })

  it('tells of a lost database that only a new page can open, but not before this one has stood a while', async () => {
    // `performance` is faked too, because the reopening compares `performance.now()` with its ten
    // seconds. The clock has to move along with the timers.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] })
    const lost = vi.fn()
    const stop = onPageEvent('database-lost', lost)
    ;(await getCentralDb()).close()
    const opening = vi.spyOn(indexedDB, 'open').mockImplementation(() => {
      throw new DOMException('Connection to Indexed Database server lost', 'UnknownError')
    })
    // The caller gets the error at once; the further attempt runs in the background. At 9 seconds
    // it is still waiting, at 11 it has failed again and the event is due.
    await expect(dbCount(STORES.ALERTS)).rejects.toThrow('lost')
    await vi.advanceTimersByTimeAsync(9000)
    expect(lost).not.toHaveBeenCalled()
    await vi.advanceTimersByTimeAsync(2000)
    expect(lost).toHaveBeenCalledOnce()
    opening.mockRestore()
    vi.useRealTimers()
    stop()
  })

  it('ends when the browser never answers', async () => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    const trouble: unknown[] = []
    const stop = onPageEvent('database-trouble', (kind) => trouble.push(kind))
    // A request that nobody serves fires neither success nor error, so only the 15-second watch
    // can end the opening.
    const opening = vi.spyOn(indexedDB, 'open').mockImplementation(() => new IDBOpenDBRequest())
    const saving = dbPut(STORES.PRIMARY_SCREENINGS, screening({ client_uuid: 'a' }))
    // The expectation is attached before the clock moves. Otherwise the rejection would happen
    // with nobody handling it.
    const outcome = expect(saving).rejects.toThrow('does not answer')
    await vi.advanceTimersByTimeAsync(20_000)
    await outcome
    opening.mockRestore()
    vi.useRealTimers()
    await dbPut(STORES.PRIMARY_SCREENINGS, screening({ client_uuid: 'a' }))
    // The failed opening was not kept, so the second save could open the database, and that
    // success takes the trouble back with null.
    expect(trouble).toEqual(['silent', null])
    stop()
  })
})

/** Makes each read of this record fail, alone or with others. */
function damage(key: string) {
  const unreadable = () => {
    throw new DOMException('Failed to read large value', 'DataError')
  }
  // The real methods are held before they are replaced, so that every other record can still be
  // read.
  const { get, getAll } = IDBObjectStore.prototype
  vi.spyOn(IDBObjectStore.prototype, 'get').mockImplementation(function (this: IDBObjectStore, wanted) {
    return wanted === key ? unreadable() : get.call(this, wanted)
  })
  vi.spyOn(IDBObjectStore.prototype, 'getAll').mockImplementation(function (
    this: IDBObjectStore,
    range,
    count,
  ) {
    // Only a range that surely excludes the key is read. With no range the test gives undefined,
    // not false, and the whole read fails, as it does for a range around the key.
    return (range as IDBKeyRange | null)?.includes(key) === false
      ? getAll.call(this, range, count)
      : unreadable()
  })
}

it('reads past a damaged record', async () => {
  const store = STORES.PRIMARY_SCREENINGS
  for (const client_uuid of ['a', 'b', 'c']) await dbPut(store, screening({ client_uuid }))
  const findAll = keepFinding(store, () => true)
  damage('b')
  // The damaged record leaves undefined in its place, so answers still line up with the keys asked
  // for.
  expect((await dbGetMany(store, ['a', 'b', 'c'])).map((record) => record?.client_uuid)).toEqual([
    'a',
    undefined,
    'c',
  ])
  expect([...(await findAll()).found.keys()]).toEqual(['a', 'c'])
})

it('reads a store once for all who look through it at the same time, and shows each of them every record', async () => {
  const store = STORES.PRIMARY_SCREENINGS
  // Padding makes text order equal number order; unpadded, "10" would come before "2".
  const keys = Array.from({ length: 500 }, (_, at) => String(at).padStart(3, '0'))
  await dbPutBatch(
    store,
    keys.map((client_uuid) => screening({ client_uuid })),
  )
  const pages = vi.spyOn(IDBObjectStore.prototype, 'getAll')
  const early: string[] = []
  const late: string[] = []
  let joined: Promise<void> | undefined
  await readThrough(
    store,
    ({ client_uuid }) => {
      early.push(client_uuid)
      // The second reader joins halfway through the first one's pass.
      if (client_uuid === '250') joined = readThrough(store, (record) => late.push(record.client_uuid))
    },
    { patiently: true },
  )
  await joined
  expect(early).toEqual(keys)
  // Sorted first, because a reader that joins late may get the beginning last. Each key must still
  // come exactly once.
  expect(late.sort()).toEqual(keys)
  // With pages of 200, one pass over 500 records takes three calls and two separate passes take
  // six.
  expect(pages.mock.calls.length).toBeLessThan(6)
})

it('reads on through a store only when nobody waits for a few records', async () => {
  const store = STORES.PRIMARY_SCREENINGS
  await dbPutBatch(
    store,
    Array.from({ length: 500 }, (_, at) => screening({ client_uuid: `${at}` })),
  )
  let few = (_found: string) => {}
  let waiting: Promise<string> | undefined
  let read = 0
  const all = readThrough(store, () => {
    read += 1
    // Only the first record starts the urgent read, which stays pending until `few` is called.
    waiting ??= goAhead(new Promise<string>((resolve) => (few = resolve)))
  })
  await new Promise((resolve) => setTimeout(resolve, 100))
  // The records already fetched are still handed out, but 100 ms later no more have been asked
  // for.
  expect(read).toBe(200)
  few('found')
  expect(await waiting).toBe('found')
  await all
  expect(read).toBe(500)
})

describe('writing', () => {
  it('keeps the newer record, also when both writers start together', async () => {
    const record = screening({ client_uuid: 'a', record_version: 3 })
    await dbPut(STORES.PRIMARY_SCREENINGS, record)
    // Both writers could see version 3 if comparing and storing were separate steps, and version 4
    // might then land last.
    await Promise.all([
      safeDbPut(STORES.PRIMARY_SCREENINGS, { ...record, record_version: 5, void_reason: 'newer' }),
      safeDbPut(STORES.PRIMARY_SCREENINGS, { ...record, record_version: 4, void_reason: 'older' }),
    ])
    expect(await dbGet(STORES.PRIMARY_SCREENINGS, 'a')).toMatchObject({
      record_version: 5,
      void_reason: 'newer',
    })
  })

  // Beginning a transaction is asynchronous, so the record can change before it reaches the store.
  // The copy has to be taken at the call.
  it('stores what the caller held when the write began', async () => {
    const record = screening({ client_uuid: 'a', void_reason: 'then' })
    const writing = dbPut(STORES.PRIMARY_SCREENINGS, record)
    record.void_reason = 'later'
    await writing
    expect((await dbGet(STORES.PRIMARY_SCREENINGS, 'a'))?.void_reason).toBe('then')
  })

  it('says what is full and what to do', async () => {
    // The error has no message, so the wording expected below can only come from its name.
    vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(() => {
      throw new DOMException('', 'QuotaExceededError')
    })
    const saving = dbPut(STORES.PRIMARY_SCREENINGS, screening({ client_uuid: 'a' }))
    await expect(saving).rejects.toThrow("This device's storage is full. Delete")
  })

  it('tells of everything that a full device remembers instead of storing it', async () => {
    const keys = ['a', 'b']
    for (const client_uuid of keys) await dbPut(STORES.PRIMARY_SCREENINGS, screening({ client_uuid }))
    const written: unknown[] = []
    const unfollow = onStoreWrites((writes) => written.push(...(writes.get(STORES.PRIMARY_SCREENINGS) ?? [])))
    // The puts succeed and the commit fails, as on a full disk. `_abort` is no standard method:
    // the IndexedDB used in the tests must offer it.
    vi.spyOn(IDBTransaction.prototype, 'commit').mockImplementationOnce(function (this: IDBTransaction) {
      ;(this as unknown as { _abort: (error: string) => void })._abort('QuotaExceededError')
    })
    await noteInTransaction([STORES.PRIMARY_SCREENINGS], 'not noted', async (transaction) => {
      for (const key of keys) {
        const stored = await transaction.get(STORES.PRIMARY_SCREENINGS, key)
        transaction.put(STORES.PRIMARY_SCREENINGS, { ...stored!, void_reason: 'noted' })
      }
    })
    unfollow()
    // Listeners hear of both keys, once each and in order, although the transaction was aborted;
    // the reads below must show the noted values all the same.
    expect(written).toEqual(keys)
    expect(await dbGetMany(STORES.PRIMARY_SCREENINGS, keys)).toMatchObject(
      keys.map((client_uuid) => ({ client_uuid, void_reason: 'noted' })),
    )
  })

  it('writes both records or neither', async () => {
    // Has no key to be stored under, so its put fails and must take the valid screening down with
    // it.
    const broken = { status: 'OPEN' } as ReferralNotification
    await expect(
      dbAtomicWrite([
        { store: STORES.PRIMARY_SCREENINGS, record: screening({ client_uuid: 'a' }) },
        { store: STORES.NOTIFICATIONS, record: broken },
      ]),
    ).rejects.toThrow()
    expect(await dbCount(STORES.PRIMARY_SCREENINGS)).toBe(0)
  })

  it('replaces a whole set, and keeps the old one when a new row is unusable', async () => {
    const { SECONDARY_SYMPTOMS } = STORES
    await dbPut(SECONDARY_SYMPTOMS, symptom('other', 'case-2'))
    await dbReplaceAll(SECONDARY_SYMPTOMS, 'secondary_screening_id', 'case-1', [symptom('old', 'case-1')])
    const unusable = { secondary_screening_id: 'case-1' } as CaseSymptom
    // The first new row is valid and the second has no key. Undoing must therefore remove "new" as
    // well as bring "old" back.
    await expect(
      dbReplaceAll(SECONDARY_SYMPTOMS, 'secondary_screening_id', 'case-1', [
        symptom('new', 'case-1'),
        unusable,
      ]),
    ).rejects.toThrow()
    const kept = await dbGetByIndex(SECONDARY_SYMPTOMS, 'secondary_screening_id', 'case-1')
    expect(kept.map((row) => row.client_uuid)).toEqual(['old'])
    // Null counts as an empty set: the one row of case-1 goes and nothing comes in. The row of
    // case-2 is the one left below.
    expect(await dbReplaceAll(SECONDARY_SYMPTOMS, 'secondary_screening_id', 'case-1', null)).toEqual({
      deleted: 1,
      inserted: 0,
    })
    expect(await dbCount(SECONDARY_SYMPTOMS)).toBe(1)
  })

  it('raises the revision of the stores written to, and of no other', async () => {
    const before = [storeRevision(STORES.PRIMARY_SCREENINGS), storeRevision(STORES.ALERTS)]
    await dbPut(STORES.PRIMARY_SCREENINGS, screening({}))
    expect(storeRevision(STORES.PRIMARY_SCREENINGS)).toBeGreaterThan(before[0]!)
    expect(storeRevision(STORES.ALERTS)).toBe(before[1])
  })
})

describe('reading', () => {
  // Null is no valid IndexedDB key. An empty answer would pass for "no such record" and hide the
  // caller's mistake.
  it('refuses a look-up by a value that no record can be indexed by', async () => {
    await expect(dbGetByIndex(STORES.USERS_LOCAL, 'is_active', null as never)).rejects.toThrow()
  })

  it('walks an index from the newest on and stops at the page', async () => {
    // Stored out of order, so that the result can only come from the index. Going backwards with a
    // limit of 2 gives the 3rd and the 2nd, and the 1st is left out.
    for (const day of ['01', '03', '02'])
      await dbPut(STORES.PRIMARY_SCREENINGS, screening({ captured_at: `2026-03-${day} 08:00:00` }))
    const page = await dbWalkIndex(STORES.PRIMARY_SCREENINGS, {
      index: 'captured_at',
      direction: 'prev',
      limit: 2,
    })
    expect(page.map((row) => row.captured_at.slice(8, 10))).toEqual(['03', '02'])
  })
})

it('builds an envelope without a user, and lets the caller replace any field', () => {
  expect(makeRecordEnvelope(null, { record_version: 4 })).toMatchObject({
    created_by_user_id: null,
    poe_code: null,
    sync_status: 'UNSYNCED',
    record_version: 4,
  })
  expect(makeRecordEnvelope({ poe_code: '' }).poe_code).toBe('')
})

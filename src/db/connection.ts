import { openDB, type IDBPDatabase, type IDBPTransaction } from 'idb'
import { APP_CONFIG } from '@/core/appConfig'
import { emitPageEvent } from '@/core/pageEvents'
import { dbLog } from './log'
import { indexPath, STORE_CATALOGUE, STORE_NAMES, type StoreName } from './schema'

declare global {
  /** The one open connection of the page, as a promise; empty while there is none. */
  var __POE_CENTRAL_DB__: Promise<IDBPDatabase> | null | undefined
}

const ANSWER_MS = 15_000

/** Some iPhones leave an opening without an answer for good. `noteLife` ends the watch over it. */
async function watched<T>(open: (noteLife: () => void) => Promise<T>): Promise<T> {
  let noteLife = () => {}
  const silence = new Promise<never>((_resolve, reject) => {
    const timer = setTimeout(() => {
      emitPageEvent('database-trouble', 'silent')
      reject(new Error('The storage of this device does not answer. Close the application and open it again'))
    }, ANSWER_MS)
    noteLife = () => clearTimeout(timer)
  })
  try {
    return await Promise.race([open(noteLife), silence])
  } finally {
    noteLife()
  }
}

/** Stores and indexes of the catalogue that a database lacks. */
function missingIn(db: IDBPDatabase): string[] {
  const present = STORE_NAMES.filter((name) => db.objectStoreNames.contains(name))
  const missing: string[] = STORE_NAMES.filter((name) => !present.includes(name))
  if (!present.length) return missing
  const transaction = db.transaction(present)
  for (const name of present) {
    const { indexNames } = transaction.objectStore(name)
    for (const index of STORE_CATALOGUE[name].indexes)
      if (!indexNames.contains(index)) missing.push(`${name}.${index}`)
  }
  transaction.done.catch(() => {})
  transaction.abort()
  return missing
}

/** What is on the device now. A probe that fails says "nothing" and never stops the opening. */
export async function probe(): Promise<{ version: number; missing: string[] }> {
  let oldVersion = 0
  try {
    const found = await openDB(APP_CONFIG.DB_NAME, undefined, {
      upgrade(_db, old, _next, transaction) {
        oldVersion = old
        transaction.done.catch(() => {})
        // Else the mere question would create an empty database at version 1.
        transaction.abort()
      },
    })
    const answer = { version: found.version, missing: missingIn(found) }
    found.close()
    return answer
  } catch {
    return { version: oldVersion, missing: [...STORE_NAMES] }
  }
}

function forgetConnection(why: string) {
  globalThis.__POE_CENTRAL_DB__ = null
  dbLog('INFO', `${why}singleton cleared`)
}

async function open(): Promise<IDBPDatabase> {
  const { version, missing } = await watched(probe)
  const { MIN_SCHEMA_VERSION } = APP_CONFIG
  const target = missing.length
    ? Math.max(version, MIN_SCHEMA_VERSION - 1) + 1
    : Math.max(version, MIN_SCHEMA_VERSION)
  const plan = `opening v${target} (probed v${version})`
  dbLog(
    'INFO',
    missing.length ? `Upgrade needed [${missing.join(', ')}] → ${plan}` : `All stores present → ${plan}`,
  )

  const db = await watched((noteLife) =>
    openDB(APP_CONFIG.DB_NAME, target, {
      upgrade(upgraded, old, _next, transaction) {
        noteLife()
        // Of a failure the opening itself tells.
        transaction.done.catch(() => {})
        if (!old) emitPageEvent('database-created')
        for (const name of STORE_NAMES) {
          const { key, indexes } = STORE_CATALOGUE[name]
          const store = upgraded.objectStoreNames.contains(name)
            ? transaction.objectStore(name)
            : upgraded.createObjectStore(name, { keyPath: key })
          for (const index of indexes)
            if (!store.indexNames.contains(index)) store.createIndex(index, indexPath(index))
        }
      },
      blocked() {
        noteLife()
        emitPageEvent('database-trouble', 'blocked')
        dbLog(
          'WARN',
          'DB upgrade BLOCKED — close all other tabs running this app, then reload. ' +
            `Waiting to open v${target}…`,
        )
      },
      blocking() {
        forgetConnection(`DB versionchange → closed v${target}, `)
        db.close()
      },
      terminated() {
        forgetConnection('DB connection closed — ')
        reopen().catch(() => {})
      },
    }),
  )
  emitPageEvent('database-trouble', null)
  dbLog('INFO', `DB ready v${db.version} (${db.objectStoreNames.length} stores)`)
  return db
}

/** The page's one connection; opened, and brought up to date, at its first use. */
export function getCentralDb(): Promise<IDBPDatabase> {
  globalThis.__POE_CENTRAL_DB__ ??= open().catch((error: unknown) => {
    globalThis.__POE_CENTRAL_DB__ = null
    throw error
  })
  return globalThis.__POE_CENTRAL_DB__
}

/** The page answers a lost database with a reload; one that loses it at once must not do so again and again. */
const SETTLED_MS = 10_000

/** An iPhone may end the storage of a page in the background, and then only a new page can open it again. */
const reopen = (): Promise<IDBPDatabase> =>
  getCentralDb().catch((error: unknown) => {
    const tooSoon = SETTLED_MS - performance.now()
    if (tooSoon > 0) setTimeout(() => reopen().catch(() => {}), tooSoon)
    else emitPageEvent('database-lost')
    throw error
  })

type Transaction<Mode extends IDBTransactionMode> = IDBPTransaction<unknown, StoreName[], Mode>

const running = new Set<Pick<IDBTransaction, 'abort'>>()

// Safari keeps a page that is left for the way back, frozen with its running transactions: they would lock
// their stores for every other page, for as long as it is kept.
globalThis.addEventListener?.('pagehide', () => {
  for (const transaction of running)
    try {
      transaction.abort()
    } catch {
      // It is ending by itself.
    }
})

/** Begins a transaction. A connection that the browser has closed without a word is opened again. */
export async function beginTransaction<Mode extends IDBTransactionMode = 'readonly'>(
  stores: StoreName | readonly StoreName[],
  mode: Mode = 'readonly' as Mode,
  options?: IDBTransactionOptions,
): Promise<Transaction<Mode>> {
  const begin = (db: IDBPDatabase) => db.transaction([stores].flat() as StoreName[], mode, options)
  const connection = getCentralDb()
  let transaction: Transaction<Mode>
  try {
    transaction = begin(await connection)
  } catch (error) {
    if ((error as DOMException).name !== 'InvalidStateError') throw error
    if (globalThis.__POE_CENTRAL_DB__ === connection) forgetConnection('DB connection found closed — ')
    transaction = begin(await reopen())
  }
  running.add(transaction)
  const ended = () => void running.delete(transaction)
  transaction.done.then(ended, ended)
  return transaction
}

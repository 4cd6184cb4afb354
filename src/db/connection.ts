import { openDB, type IDBPDatabase } from 'idb'
import { APP_CONFIG } from '@/core/appConfig'
import { dbLog } from './log'
import { STORE_CATALOGUE, STORE_NAMES } from './schema'

declare global {
  /** The one open connection of the page, as a promise; empty while there is none. */
  var __POE_CENTRAL_DB__: Promise<IDBPDatabase> | null | undefined
}

/** What is on the device now. A probe that fails says "nothing" and never stops the opening. */
export async function probe(): Promise<{ version: number; stores: string[] }> {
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
    const answer = { version: found.version, stores: Array.from(found.objectStoreNames) }
    found.close()
    return answer
  } catch {
    return { version: oldVersion, stores: [] }
  }
}

async function open(): Promise<IDBPDatabase> {
  const probed = await probe()
  const missing = STORE_NAMES.filter((store) => !probed.stores.includes(store))
  const { MIN_SCHEMA_VERSION } = APP_CONFIG
  const target = missing.length
    ? Math.max(probed.version, MIN_SCHEMA_VERSION - 1) + 1
    : Math.max(probed.version, MIN_SCHEMA_VERSION)
  const plan = `opening v${target} (probed v${probed.version})`
  dbLog(
    'INFO',
    missing.length ? `Upgrade needed [${missing.join(', ')}] → ${plan}` : `All stores present → ${plan}`,
  )

  const db = await openDB(APP_CONFIG.DB_NAME, target, {
    upgrade(upgraded, _old, _next, transaction) {
      for (const name of STORE_NAMES) {
        const { key, indexes } = STORE_CATALOGUE[name]
        const store = upgraded.objectStoreNames.contains(name)
          ? transaction.objectStore(name)
          : upgraded.createObjectStore(name, { keyPath: key })
        for (const index of indexes) if (!store.indexNames.contains(index)) store.createIndex(index, index)
      }
    },
    blocked() {
      dbLog(
        'WARN',
        'DB upgrade BLOCKED — close all other tabs running this app, then reload. ' +
          `Waiting to open v${target}…`,
      )
    },
    blocking() {
      globalThis.__POE_CENTRAL_DB__ = null
      dbLog('INFO', `DB versionchange → closed v${target}, singleton cleared`)
      db.close()
    },
    terminated() {
      globalThis.__POE_CENTRAL_DB__ = null
      dbLog('INFO', 'DB connection closed — singleton cleared')
    },
  })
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

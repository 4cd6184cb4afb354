import { IDBFactory } from 'fake-indexeddb'
import { vi } from 'vitest'

/** Storage as a browser's tab has it. */
function createArea() {
  const texts = new Map<string, string>()
  return {
    getItem: (key: string) => texts.get(key) ?? null,
    setItem: (key: string, text: string) => void texts.set(key, text),
    removeItem: (key: string) => void texts.delete(key),
  }
}

/**
 * A phone of its own: with its records, its storage and its officer, running its own copy of the application.
 * Whatever is done with it is done one thing after another, since a test has one set of globals.
 */
export async function openPhone<Modules extends object>(load: () => Promise<Modules>, officer: object) {
  const [database, local, tab] = [new IDBFactory(), createArea(), createArea()]
  for (const area of [local, tab]) area.setItem('AUTH_DATA', JSON.stringify(officer))
  let connection: typeof globalThis.__POE_CENTRAL_DB__
  function takeUp(): void {
    Object.defineProperty(globalThis, '__POE_CENTRAL_DB__', {
      configurable: true,
      get: () => connection,
      set(opened: typeof connection) {
        connection = opened
      },
    })
    vi.stubGlobal('indexedDB', database)
    vi.stubGlobal('localStorage', local)
    vi.stubGlobal('sessionStorage', tab)
  }
  takeUp()
  vi.resetModules()
  const modules = await load()
  return <T>(work: (modules: Modules) => Promise<T>): Promise<T> => {
    takeUp()
    return work(modules)
  }
}

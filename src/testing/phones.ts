import { AsyncLocalStorage } from 'node:async_hooks'
import { IDBFactory } from 'fake-indexeddb'
import { vi } from 'vitest'

/** What a page finds in its globals. */
export interface PageGlobals {
  indexedDB?: IDBFactory
  localStorage?: object
  sessionStorage?: object
  navigator?: { onLine: boolean }
  fetch?: typeof fetch
  Date?: DateConstructor
  BroadcastChannel?: unknown
  __POE_CENTRAL_DB__?: typeof globalThis.__POE_CENTRAL_DB__
}

/** Whatever a page does, and whatever follows from it, finds the globals of its own phone. */
const atWork = new AsyncLocalStorage<PageGlobals>()

const NAMES = [
  'indexedDB',
  'localStorage',
  'sessionStorage',
  'navigator',
  'fetch',
  'Date',
  'BroadcastChannel',
  '__POE_CENTRAL_DB__',
] as const satisfies readonly (keyof PageGlobals)[]
for (const name of NAMES) {
  const common: PageGlobals = { [name]: globalThis[name] }
  const holder = () => {
    const own = atWork.getStore()
    return own && name in own ? own : common
  }
  Object.defineProperty(globalThis, name, {
    configurable: true,
    get: () => holder()[name],
    set(value) {
      Object.assign(holder(), { [name]: value })
    },
  })
}

/** Work of a page, or of nobody's phone. */
export const workWith = <T>(globals: PageGlobals | undefined, work: () => T): T =>
  globals ? atWork.run(globals, work) : atWork.exit(work)

/** Storage as a browser has it. */
export function createArea(texts: Record<string, string> = {}) {
  const held = new Map(Object.entries(texts))
  return {
    getItem: (key: string) => held.get(key) ?? null,
    setItem: (key: string, text: string) => void held.set(key, text),
    removeItem: (key: string) => void held.delete(key),
  }
}

let loaded: Promise<unknown> = Promise.resolve()

/** A copy of the application of its own: no two pages share what it remembers. */
export function loadAnew<Modules extends object>(load: () => Promise<Modules>): Promise<Modules> {
  const own = loaded.then(() => {
    vi.resetModules()
    return load()
  })
  loaded = own.catch(() => {})
  return own
}

/** A phone of its own: with its records, its storage and its officer, running its own copy of the application. */
export async function openPhone<Modules extends object>(load: () => Promise<Modules>, officer: object) {
  const signedIn = { AUTH_DATA: JSON.stringify(officer) }
  const globals: PageGlobals = {
    indexedDB: new IDBFactory(),
    localStorage: createArea(signedIn),
    sessionStorage: createArea(signedIn),
    __POE_CENTRAL_DB__: null,
  }
  const modules = await workWith(globals, () => loadAnew(load))
  return <T>(work: (modules: Modules) => Promise<T>): Promise<T> => workWith(globals, () => work(modules))
}

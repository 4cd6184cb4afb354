import { vi } from 'vitest'
import type { Disturbance } from '@server/testControls'

/** What a test of bad days needs: chance that can be repeated, troubles on the way, pages that close. */

/** Repeatable chance (mulberry32). */
export function chanceFrom(seed: number) {
  let state = seed
  return () => {
    state = (state + 0x6d2b79f5) | 0
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state)
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 4_294_967_296
  }
}

const TROUBLES: readonly Omit<Disturbance, 'path'>[] = [
  { status: 503 },
  { status: 422 },
  { status: 200, body: { success: false, message: 'Not now' } },
  { status: 200, body: '<title>Airport Wi-Fi: please log in</title>' },
  { drop: 'before' },
  { drop: 'after' },
  // Longer than the device waits: the server stores what the device believes lost.
  { delayMs: 60 },
]

/** Any of them, or none. */
export const troubleBy = (chance: () => number): Omit<Disturbance, 'path'> =>
  chance() < 0.4 ? TROUBLES[Math.floor(chance() * TROUBLES.length)]! : {}

const send = globalThis.fetch
const never = new Promise<never>(() => {})

export interface PageOptions {
  mayClose: () => boolean
  /** Runs while a request is on its way. */
  whileSent?: (request: RequestInit) => Promise<unknown>
}

/**
 * The application freshly loaded. Before each step towards the database or the network it may be closed;
 * from then on nothing that it began goes on.
 */
export async function openPage<Modules extends object>(
  load: () => Promise<Modules>,
  { mayClose, whileSent }: PageOptions,
) {
  let close = () => {}
  let isClosed = false
  const closed = new Promise<null>((resolve) => {
    close = () => {
      isClosed = true
      resolve(null)
    }
  })
  const goOn = () => {
    if (!isClosed && mayClose()) close()
    return !isClosed
  }
  const { beginTransaction } = await vi.importActual<typeof import('@/db/connection')>('@/db/connection')
  vi.resetModules()
  vi.doMock('@/db/connection', () => ({
    beginTransaction: (...options: Parameters<typeof beginTransaction>) =>
      goOn() ? beginTransaction(...options) : never,
  }))
  const modules = await load()

  vi.stubGlobal('fetch', async (address: string, request: RequestInit) => {
    if (!goOn()) return never
    const answer = send(address, request)
    const arrival = answer.catch(() => {})
    await whileSent?.(request)
    await arrival
    return goOn() ? answer : never
  })
  return {
    ...modules,
    /** What was begun on this page, or null when the page was closed before it ended. */
    whileOpen: <T>(work: Promise<T>): Promise<T | null> => Promise.race([work, closed]),
    isClosed: () => isClosed,
  }
}

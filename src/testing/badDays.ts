import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { IDBFactory } from 'fake-indexeddb'
import { vi } from 'vitest'
import { startServer } from '@server/app'
import { HOUR_MS } from '@/core/durations'
import { atStandstill, beginOwnTime } from './ownTime'
import { createArea, loadAnew, workWith, type PageGlobals } from './phones'

/* Phones on which everything goes wrong that can, in a time of its own: see `ownTime`. */

export const pause = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms))

/** Repeatable chance (mulberry32). */
function chanceFrom(seed: number) {
  let state = seed
  return () => {
    state = (state + 0x6d2b79f5) | 0
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state)
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 4_294_967_296
  }
}

/**
 * A day that goes the same way whenever it is played: with its own chance, names and times, and a server. With an even
 * seed that server gives no more than it must.
 */
export async function beginDay(seed: number, morning: string) {
  for (const level of ['log', 'warn', 'error', 'debug', 'info'] as const)
    vi.spyOn(console, level).mockImplementation(() => {})
  const chance = chanceFrom(seed)
  const hex = (digits: number) =>
    Math.floor(chance() * 16 ** digits)
      .toString(16)
      .padStart(digits, '0')
  vi.spyOn(crypto, 'randomUUID').mockImplementation(
    () => `${hex(8)}-${hex(4)}-4${hex(3)}-8${hex(3)}-${hex(6)}${hex(6)}`,
  )
  const dataDir = mkdtempSync(join(tmpdir(), 'bad-day-'))
  const server = await startServer({ dataDir, isPlain: seed % 2 === 0 })
  vi.stubGlobal('SERVER_URL', `${server.address}/api`)
  vi.stubGlobal('__SYNC_VERBOSE__', false)
  beginOwnTime()
  vi.setSystemTime(new Date(morning))
  // Phones have clocks of their own.
  const { now } = Date
  const began = now()
  const trail: string[] = []
  return {
    chance,
    server,
    now,
    hours: () => (now() - began) / HOUR_MS,
    /** What happened, line by line. */
    trail,
    note: (line: string) => void trail.push(`${new Date(now()).toISOString().slice(11, 23)} ${line}`),
    async end(): Promise<void> {
      vi.useRealTimers()
      await server.close()
      rmSync(dataDir, { recursive: true })
    },
  }
}
export type Day = Awaited<ReturnType<typeof beginDay>>

/** What the pages of a phone tell each other. */
function createChannels() {
  const channels = new Set<EventTarget>()
  return class extends EventTarget {
    constructor() {
      super()
      channels.add(this)
    }
    postMessage(data: unknown) {
      for (const other of channels)
        if (other !== this) setTimeout(() => other.dispatchEvent(new MessageEvent('message', { data })))
    }
  }
}

/** A clock that is wrong by some time. */
function createClock(errorMs: number): DateConstructor {
  const RightDate = Date
  const now = () => RightDate.now() + errorMs
  return class extends RightDate {
    constructor(...given: unknown[]) {
      super(...((given.length ? given : [now()]) as [number]))
    }
    static override now = now
  } as unknown as DateConstructor
}

/** Answers of those who have not looked at the request. */
const UNHEARD = [
  () => Response.json({ success: false, message: 'In trouble' }, { status: 503 }),
  () => Response.json({ success: false, message: 'Too many requests' }, { status: 429 }),
  () => new Response('<title>Airport Wi-Fi: please log in</title>'),
] as const

export interface BadDays {
  chance: () => number
  /** From then on all goes well. */
  isOver: () => boolean
  /** Answers a request that has arrived. */
  serve: (request: Request) => Promise<Response> | Response
  /** How far the phone's clock is ahead. */
  clockErrorMs?: number
  /** How often a page is closed at one of its steps. */
  closings?: number
}

/** A phone with a network that loses questions and answers, and with pages that may be closed at any step. */
export function createPhone({ chance, isOver, serve, clockErrorMs = 0, closings = 0.0004 }: BadDays) {
  const network = { onLine: true }
  const device = {
    indexedDB: new IDBFactory(),
    localStorage: createArea(),
    navigator: network,
    BroadcastChannel: createChannels(),
    Date: createClock(clockErrorMs),
  }
  const goesWrong = (share: number) => !isOver() && chance() < share

  /** Carries a request to the server and its answer back, which may take longer than anybody waits. */
  async function carry(address: string, { method, headers, body }: RequestInit): Promise<Response> {
    const travel = async (longestMs: number) => {
      await pause(20 + chance() * longestMs)
      if (!network.onLine || goesWrong(0.07)) throw new TypeError('The network is gone')
    }
    await travel(400)
    if (goesWrong(0.06)) return UNHEARD[Math.floor(chance() * UNHEARD.length)]!()
    const answer = await workWith(undefined, () => serve(new Request(address, { method, headers, body })))
    await travel(goesWrong(0.06) ? 20_000 : 400)
    return answer
  }

  /** Opens the application, for an officer, freshly loaded. */
  async function openPage<Modules extends object>(officer: object, load: () => Promise<Modules>) {
    const never = new Promise<never>(() => {})
    let close = () => {}
    const closed = new Promise<null>((resolve) => {
      close = () => resolve(null)
    })
    let isClosed = false
    /** Once it is closed, nothing that it began goes on. */
    const goesOn = () => {
      if (!isClosed && goesWrong(closings)) {
        isClosed = true
        close()
      }
      return !isClosed
    }
    let connection: PageGlobals['__POE_CENTRAL_DB__'] = null
    const globals: PageGlobals = {
      ...device,
      sessionStorage: createArea({ AUTH_DATA: JSON.stringify(officer) }),
      get __POE_CENTRAL_DB__() {
        return goesOn() ? connection : never
      },
      set __POE_CENTRAL_DB__(opened) {
        connection = opened
      },
      fetch: ((address: string, request: RequestInit) =>
        goesOn()
          ? new Promise<Response>((resolve, reject) => {
              request.signal?.addEventListener('abort', () => reject(new DOMException('', 'AbortError')))
              carry(address, request).then((answer) => goesOn() && resolve(answer), reject)
            })
          : never) as typeof fetch,
    }
    const modules = await workWith(globals, () => atStandstill(() => loadAnew(load)))
    return {
      ...modules,
      isClosed: () => isClosed,
      /** Work on this page; null when the page was closed before it ended. */
      whileOpen: <T>(work: () => Promise<T>): Promise<T | null> =>
        workWith(globals, () => Promise.race([work(), closed])),
    }
  }
  return { network, openPage }
}

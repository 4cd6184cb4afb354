import { areaOf, listedFor } from '@/access/scope'
import type { SessionRecord } from '@/access/session'
import { APP_CONFIG } from '@/core/appConfig'
import { DAY_MS } from '@/core/durations'
import { requestJson, type RequestOptions } from '@/core/http'
import { nowTimestamp, toRecordTime } from '@/core/recordTime'
import { dbGet, dbPut } from '@/db/operations'
import { STORES, type StoreName } from '@/db/schema'
import { takenKey } from '@/frames/register/serverChanges'
import { serverClock, shortlyBefore, timeOnServer } from '@/sync/serverTime'
import { utcDay } from './period'

/* Which of the server's records this device has, and how it gets the others. */

const PAGE_SIZE = 200
/** After a longer absence a period is fetched anew: its changes alone would be more. */
const LONGEST_ABSENCE_DAYS = 30
/** Changes of the last minutes come all the time: without them a report is still called complete. */
const RECENT_MS = 5 * 60_000

/** Records that come page by page. */
export interface Pull {
  query: { date_from?: string; date_to?: string; updated_after?: string }
  /** The next page. */
  page: number
  /** How many records there are, when the server tells. */
  total: number | null
  /** How many have come: a server may give fewer to a page than it was asked for. */
  come?: number
  /** The server's time when it began. */
  begun: string | null
}

/** Lies beside the records, so that one is never there without the others. */
interface Taken {
  client_batch_uuid: string
  /** All of the server's records since this day are here, … */
  since: string | null
  /** … with all that had changed at this time on the server's clock; null while the server has no record. */
  mark: string | null
  /** When it was last asked for changes, on this device's clock. */
  asOf: string | null
  /** What was broken off, by what it was for. */
  pulls: Record<string, Pull>
}

/** What the device has of the server's records of a period. */
export interface Fetching {
  isWhole: boolean
  /** What was broken off, or is on its way. */
  pulls: readonly Pull[]
  /** Their state is the server's at this time. */
  asOf: string | null
}

/** Where the server tells no time this device's clock must do, less a day by which it may be ahead. */
const dayBefore = () => toRecordTime(new Date(Math.min(Date.now(), serverClock()) - DAY_MS))

interface Page<Item> {
  items: Item[]
  total: number | null
  isLast: boolean
}

interface ServerSide<Item> {
  store: StoreName
  path: string
  order?: RequestOptions['query']
  /** Stores the items; false when the device has no room for them. */
  take: (items: Item[]) => Promise<boolean>
}

/** The days that are asked for, by what the officer chose and where that begins. */
export interface Days {
  period: string
  from: string
}
export interface Wanted extends Days {
  isWanted: () => boolean
  onPage: () => void
}

/** How many records of a pull are here. Older builds did not count them. */
export const comeOf = ({ page, total, come = (page - 1) * PAGE_SIZE }: Pull): number =>
  Math.min(come, total ?? 0)

export function createServerRecords<Item extends { client_uuid?: string; updated_at?: unknown }>(
  side: ServerSide<Item>,
) {
  const { store, path, order, take } = side
  const known = new Map<string, Taken>()
  /** Once a record found no room, nothing more is remembered: after a restart it must be asked for again. */
  let hasRoom = true
  let last: Promise<unknown> = Promise.resolve()

  async function takenBy(user: Partial<SessionRecord>): Promise<Taken> {
    const client_batch_uuid = takenKey(store, user.id, areaOf(user))
    const kept = known.has(client_batch_uuid) ? null : await dbGet(STORES.SYNC_BATCHES, client_batch_uuid)
    const stored = known.get(client_batch_uuid) ?? (kept as Taken | null)
    const isRecent = (stored?.asOf ?? '~') > utcDay(Date.now() - LONGEST_ABSENCE_DAYS * DAY_MS)
    const taken =
      stored && isRecent ? stored : { client_batch_uuid, since: null, mark: null, asOf: null, pulls: {} }
    known.set(client_batch_uuid, taken)
    return taken
  }

  async function ask(user: Partial<SessionRecord>, { query, page }: Pull): Promise<Page<Item> | null> {
    const answer = await requestJson(path, {
      query: { user_id: user.id, page, per_page: PAGE_SIZE, ...query, ...order },
      timeoutMs: APP_CONFIG.SYNC_TIMEOUT_MS,
    })
    const listed = listedFor<Item>(user, answer)
    if (!listed) return null
    const { items, total = null, pages } = listed
    return { items, total, isLast: pages === undefined ? items.length < PAGE_SIZE : page >= pages }
  }

  async function stateOf(user: Partial<SessionRecord>, { period, from }: Days): Promise<Fetching> {
    const { since, asOf, pulls } = await takenBy(user)
    const isCovered = since !== null && since <= from
    const isRecent = (asOf ?? '') > toRecordTime(new Date(Date.now() - RECENT_MS))
    const missing = [isRecent ? undefined : pulls.changes, isCovered ? undefined : pulls[period]]
    return {
      isWhole: isCovered && (isRecent || !pulls.changes),
      pulls: missing.filter((pull) => pull !== undefined),
      asOf,
    }
  }

  async function fetchNow(user: Partial<SessionRecord>, wanted: Wanted): Promise<boolean> {
    const taken = await takenBy(user)
    const keep = async () => {
      if (hasRoom) await dbPut(STORES.SYNC_BATCHES, taken as never).catch(() => {})
    }

    async function takeAll(kind: string, query: Pull['query']): Promise<Pull | null> {
      const pull = taken.pulls[kind] ?? { query, page: 1, total: null, begun: null }
      for (;;) {
        const answer = wanted.isWanted() ? await ask(user, pull) : null
        if (!answer) return null
        if (pull.page === 1) pull.begun = timeOnServer(answer.items) ?? dayBefore()
        if (answer.items.length) hasRoom = (await take(answer.items)) && hasRoom
        taken.mark ??= pull.begun
        pull.come = comeOf(pull) + answer.items.length
        pull.page += 1
        pull.total = answer.total
        if (answer.isLast) break
        taken.pulls[kind] = pull
        await keep()
        wanted.onPage()
      }
      delete taken.pulls[kind]
      return pull
    }

    async function catchUp(): Promise<boolean> {
      const { mark } = taken
      const asOf = nowTimestamp()
      if (mark !== null) {
        const isLeftOver = 'changes' in taken.pulls
        const changes = await takeAll('changes', { updated_after: shortlyBefore(mark) })
        if (!changes) return false
        taken.mark = changes.begun ?? mark
        // It has been some time since that was begun.
        if (isLeftOver) return catchUp()
      }
      taken.asOf = asOf
      return true
    }

    // The newest come first, however much of the period is still to be fetched.
    if (!(await catchUp())) return false
    // What a server without any record had to tell says nothing about later.
    const since = taken.mark && taken.since
    if (!since || wanted.from < since) {
      const days = await takeAll(wanted.period, { date_from: wanted.from, date_to: since ?? undefined })
      if (!days) return false
      taken.since = days.query.date_from!
      await keep()
      if (!(await catchUp())) return false
    }
    await keep()
    return true
  }

  /**
   * Fetches what this device lacks, page after page. It gives up when nobody wants it any more or no answer
   * comes, and the next time it goes on from there. Two reports at once take turns.
   */
  function fetchRest(user: Partial<SessionRecord>, wanted: Wanted): Promise<boolean> {
    const own = last.then(() => fetchNow(user, wanted))
    last = own.catch(() => {})
    return own
  }

  return { stateOf, fetchRest }
}

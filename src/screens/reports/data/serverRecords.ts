import { areaOf } from '@/access/scope'
import type { SessionRecord } from '@/access/session'
import { APP_CONFIG } from '@/core/appConfig'
import { DAY_MS } from '@/core/durations'
import { listedIn, requestJson, type RequestOptions } from '@/core/http'
import { parseRecordTime, toRecordTime } from '@/core/recordTime'
import { dbGet, dbPut } from '@/db/operations'
import { STORES, type StoreName } from '@/db/schema'
import { serverNow } from '@/sync/serverTime'
import { utcDay } from './period'

/* Which of the server's records this device has, and how it gets the others. */

const PAGE_SIZE = 200
/** After a longer absence a period is fetched anew: its changes alone would be more. */
const LONGEST_ABSENCE_DAYS = 30
/** The server may date a change a little earlier than it shows it. */
const OVERLAP_MS = 5 * 60_000

interface Pull {
  query: { date_from?: string; date_to?: string; updated_after?: string }
  /** The next page. */
  page: number
  /** How many records there are, when the server tells. */
  total: number | null
  begun: string
}

/** Lies beside the records, so that one is never there without the others. */
interface Taken {
  client_batch_uuid: string
  /** All of the server's records since this day are here, … */
  since: string | null
  /** … as they were at this time. */
  asOf: string | null
  /** What was broken off, by what it was for. */
  pulls: Record<string, Pull>
}

/** What the device has of the server's records of a period. */
export interface Fetching {
  isWhole: boolean
  /** How many came before the fetching was broken off, or so far. */
  progress: { done: number; of: number } | null
  /** Their state is the server's at this time. */
  asOf: string | null
}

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

const shortlyBefore = (time: string) =>
  toRecordTime(new Date((parseRecordTime(time)?.getTime() ?? 0) - OVERLAP_MS))

export function createServerRecords<Item extends { client_uuid?: string }>(side: ServerSide<Item>) {
  const { store, path, order, take } = side
  const known = new Map<string, Taken>()
  /** Once a record found no room, nothing more is remembered: after a restart it must be asked for again. */
  let hasRoom = true

  async function takenBy(user: Partial<SessionRecord>): Promise<Taken> {
    const client_batch_uuid = ['report', store, user.id, areaOf(user)].join(':')
    const held = known.get(client_batch_uuid)
    const stored = held ?? ((await dbGet(STORES.SYNC_BATCHES, client_batch_uuid)) as Taken | null)
    const isRecent = (stored?.asOf ?? '~') > utcDay(Date.now() - LONGEST_ABSENCE_DAYS * DAY_MS)
    const taken = stored && isRecent ? stored : { client_batch_uuid, since: null, asOf: null, pulls: {} }
    known.set(client_batch_uuid, taken)
    return taken
  }

  async function ask(user: Partial<SessionRecord>, { query, page }: Pull): Promise<Page<Item> | null> {
    const answer = await requestJson(path, {
      query: { user_id: user.id, page, per_page: PAGE_SIZE, ...query, ...order },
      timeoutMs: APP_CONFIG.SYNC_TIMEOUT_MS,
    })
    const listed = listedIn<Item>(answer)
    if (!listed) return null
    const { items, total = null, pages } = listed
    return { items, total, isLast: pages === undefined ? items.length < PAGE_SIZE : page >= pages }
  }

  async function stateOf(user: Partial<SessionRecord>, { period, from }: Days): Promise<Fetching> {
    const { since, asOf, pulls } = await takenBy(user)
    const isCovered = since !== null && since <= from
    const broken = pulls.changes ?? (isCovered ? undefined : pulls[period])
    return {
      isWhole: isCovered && !pulls.changes,
      progress: broken?.total ? { done: (broken.page - 1) * PAGE_SIZE, of: broken.total } : null,
      asOf,
    }
  }

  /**
   * Fetches what this device lacks, page after page. It gives up when nobody wants it any more or no answer
   * comes, and the next time it goes on from there.
   */
  async function fetchRest(user: Partial<SessionRecord>, wanted: Wanted): Promise<boolean> {
    const taken = await takenBy(user)
    const keep = async () => {
      if (hasRoom) await dbPut(STORES.SYNC_BATCHES, taken as never).catch(() => {})
    }

    async function takeAll(kind: string, begin: () => Pull['query']): Promise<Pull | null> {
      const pull = taken.pulls[kind] ?? { query: begin(), page: 1, total: null, begun: serverNow() }
      for (;;) {
        const answer = wanted.isWanted() ? await ask(user, pull) : null
        if (!answer) return null
        if (answer.items.length) hasRoom = (await take(answer.items)) && hasRoom
        if (answer.isLast) break
        pull.page += 1
        pull.total = answer.total
        taken.pulls[kind] = pull
        await keep()
        wanted.onPage()
      }
      delete taken.pulls[kind]
      return pull
    }

    const { asOf } = taken
    if (asOf !== null) {
      const changes = await takeAll('changes', () => ({ updated_after: shortlyBefore(asOf) }))
      if (!changes) return false
      taken.asOf = changes.begun
    }
    const { since } = taken
    if (since === null || wanted.from < since) {
      const days = await takeAll(wanted.period, () => ({
        date_from: wanted.from,
        date_to: since ?? undefined,
      }))
      if (!days) return false
      taken.since = days.query.date_from!
      // What was fetched first may have changed before the rest came.
      if (!taken.asOf || days.begun < taken.asOf) taken.asOf = days.begun
    }
    await keep()
    return true
  }

  return { stateOf, fetchRest }
}

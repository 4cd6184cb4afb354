import { areaOf, listedFor } from '@/access/scope'
import { readSignedInUser } from '@/access/session'
import { APP_CONFIG } from '@/core/appConfig'
import { DAY_MS } from '@/core/durations'
import { requestJson, type Listed } from '@/core/http'
import { readText, removeKey, writeText } from '@/core/storage'
import type { ReferralStatus } from '@/db/recordTypes'
import { noteServerTime, parseServerTime, serverClock } from '@/sync/serverTime'
import type { ReferralItem } from './serverReferrals'

/* What the server's queue lists, a page or several, and up to when its changes have been taken over. */

const CURSOR_KEY = 'qb_nq_last_sync'
/** Whose changes they were: phones go from hand to hand. */
const AREA_KEY = `${CURSOR_KEY}_area`
export const SERVER_PAGE_SIZE = 200
/** Changes that were under way while the last answer was made. */
const OVERLAP_MS = 300_000
const MOST_PAGES = 5
const MOST_ROWS = MOST_PAGES * SERVER_PAGE_SIZE
const CURSOR_MAX_AHEAD_MS = 5 * 60_000
const CURSOR_MAX_AGE_MS = 7 * DAY_MS

export type QueuePage = Listed<ReferralItem> & { server_time?: string | null }

/** One page of the officer's queue, or of what changed in it since a time. Null when no answer came. */
export async function fetchQueuePage(
  page = 1,
  cursor?: string | null,
  status: ReferralStatus | 'ALL' = 'ALL',
): Promise<QueuePage | null> {
  const user = readSignedInUser()
  if (!user.id) return null
  const since = cursor ? parseServerTime(cursor) : null
  const answer = await requestJson('/referral-queue', {
    query: {
      user_id: user.id,
      status,
      page,
      per_page: SERVER_PAGE_SIZE,
      updated_after: since && new Date(since.getTime() - OVERLAP_MS).toISOString(),
    },
    timeoutMs: APP_CONFIG.SYNC_TIMEOUT_MS,
  })
  const listed: QueuePage | null = listedFor(user, answer)
  if (listed?.server_time) noteServerTime(listed.server_time)
  return listed
}

export interface Pull {
  /** What it is asked for are the changes since then; null where it is everything. */
  since: string | null
  items: ReferralItem[]
  /** How many pages came, and how many there are. */
  answered: number
  pages: number
  total: number
  serverTime: string | null
  /** When the asking began, by the earlier one of the two clocks. */
  began: number
}

/** How many pages are asked for. Where the server puts fewer rows on each than it was asked for, there are more. */
const wantedPages = ({ pages, total }: Pick<Pull, 'pages' | 'total'>): number =>
  Math.min(pages, Math.max(MOST_PAGES, total && Math.floor((MOST_ROWS * pages) / total)))

/**
 * Asks for the pages from the first one on, until one does not come. With a cursor there is a second page only
 * after a burst of changes: without it the overlap would hide what lies behind the first one for good.
 */
export async function pullPages(
  isOnline: () => boolean,
  cursor: string | null = null,
  status?: ReferralStatus,
): Promise<Pull> {
  const began = Math.floor(Math.min(Date.now(), serverClock()) / 1000) * 1000
  const pull: Pull = { since: cursor, items: [], answered: 0, pages: 1, total: 0, serverTime: null, began }
  while (pull.answered < wantedPages(pull) && isOnline()) {
    const answer = await fetchQueuePage(pull.answered + 1, cursor, status)
    // A server that does not sort out who waits lists what is known already.
    if (!answer || (status && answer.items.some((item) => item.notification_status !== status))) break
    pull.answered += 1
    pull.pages = answer.pages ?? 1
    pull.total = answer.total ?? 0
    pull.serverTime = answer.server_time ?? pull.serverTime
    pull.items.push(...answer.items)
  }
  return pull
}

/** Whether the last page came too. */
export const isComplete = ({ answered, pages }: Pull): boolean => answered >= pages

/** Whether everything came that the server has to list. */
export const isWhole = ({ answered, pages, total, items }: Pull): boolean =>
  answered > 0 && pages <= MOST_PAGES && total <= items.length

const ownArea = () => areaOf(readSignedInUser())

/** Where the server's changes have been taken over up to; null when that can't be relied on. */
export function usableCursor(): string | null {
  const stored = readText(AREA_KEY) === ownArea() ? readText(CURSOR_KEY) : null
  const time = parseServerTime(stored)?.getTime()
  const ahead = time === undefined ? NaN : time - serverClock()
  if (ahead <= CURSOR_MAX_AHEAD_MS && ahead >= -CURSOR_MAX_AGE_MS) return stored
  if (stored !== null) forgetQueueCursor()
  return null
}

export const forgetQueueCursor = (): boolean => removeKey(CURSOR_KEY)

const changedAt = (item: ReferralItem): number =>
  parseServerTime(
    item.notification_updated_at || item.updated_at || item.notification_created_at,
  )?.getTime() ?? -Infinity

/**
 * To the newest change that came, else to the server's own time. Without either the old cursor stays, and so it does
 * while a page is missing.
 */
export function advanceQueueCursor(pull: Pull): void {
  const { items, serverTime } = pull
  if (pull.answered < wantedPages(pull)) return
  const latest = Math.max(-Infinity, ...items.map(changedAt))
  const now = serverClock()
  // After a quiet week the mark must not be too old. By this phone's clock alone it could lie ahead of the server's.
  const earliest = serverTime ? now - CURSOR_MAX_AGE_MS + DAY_MS : -Infinity
  // A phone with a wrong clock may have dated its referral ahead.
  const reached =
    latest > -Infinity ? Math.min(Math.max(latest, earliest), now) : parseServerTime(serverTime)?.getTime()
  if (reached === undefined) return
  writeText(CURSOR_KEY, new Date(reached).toISOString())
  writeText(AREA_KEY, ownArea())
}

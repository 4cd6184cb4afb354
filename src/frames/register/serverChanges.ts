import { areaOf } from '@/access/scope'
import { readSignedInUser } from '@/access/session'
import { DAY_MS } from '@/core/durations'
import { messageOf } from '@/core/errors'
import type { Listed } from '@/core/http'
import { parseRecordTime, toRecordTime } from '@/core/recordTime'
import { readText, writeText } from '@/core/storage'
import { storeRevision } from '@/db/changes'
import { dbGetAll } from '@/db/operations'
import { STORES, type StoreName } from '@/db/schema'
import { useOnline } from '@/frames/useOnline'
import { serverNow, shortlyBefore, timeOnServer } from '@/sync/serverTime'

/** After a long absence the newest changes are enough; older records come up to date when they are listed. */
const MOST_PULLED_PAGES = 50

interface ChangeSource<Item> {
  store: StoreName
  logName: string
  /** Local-storage key: up to when the server's changes have been taken over, by its own clock. */
  cursorKey: string
  /** A page of what changed since then, whatever the filters say; null when no usable answer came. */
  fetchChanges: (page: number, since: string | null) => Promise<Listed<Item> | null>
  take: (items: readonly Item[]) => Promise<unknown>
  /** Changes have been taken over. */
  onTaken?: () => Promise<void>
  onPulled?: (isAnswered: boolean) => void
}

interface Pull {
  since: string | null
  /** The server's time when it began. */
  begun: string | null
  page: number
  taken: number
}

const monthBefore = (time: string) =>
  toRecordTime(new Date((parseRecordTime(time)?.getTime() ?? 0) - 30 * DAY_MS))

/** Under it the reports keep up to when they have taken over a store's changes. */
export const takenKey = (store: StoreName, ...whose: unknown[]): string =>
  ['server-records', store, ...whose].join(':')

/** From then on the copies that reports have brought may be out of date, a month at most; null where there are none. */
async function oldestReport(store: StoreName): Promise<string | null> {
  const kept = (await dbGetAll(STORES.SYNC_BATCHES)) as { client_batch_uuid: string; mark?: string | null }[]
  const marks = kept.flatMap(({ client_batch_uuid, mark }) =>
    mark && client_batch_uuid.startsWith(takenKey(store, '')) ? [mark] : [],
  )
  const oldest = marks.sort()[0]
  if (!oldest) return null
  const month = monthBefore(serverNow())
  return oldest > month ? oldest : month
}

/** Brings what changed on the server into a register. An interrupted pull goes on where it stopped. */
export function createChangePull<Item extends { updated_at?: unknown }>(source: ChangeSource<Item>) {
  const { store, cursorKey } = source
  /** Whose changes they were. Older builds wrote none, and went by the phone's clock. */
  const areaKey = `${cursorKey}_area`
  const online = useOnline()
  let waiting: ReturnType<typeof setTimeout> | undefined
  let isPulling = false
  let interrupted: Pull | null = null

  /** Takes all pages of a pull; false when an answer is missing. */
  async function takePages(pull: Pull): Promise<boolean> {
    for (let more = true; more; pull.page += 1) {
      const answer = await source.fetchChanges(pull.page, pull.since && shortlyBefore(pull.since))
      if (!answer) return false
      const { items } = answer
      if (pull.page === 1) pull.begun = timeOnServer(items) ?? serverNow()
      if (items.length) await source.take(items)
      pull.taken += items.length
      // Without a mark everything counts as changed; the newest page is enough to begin with.
      const pages = pull.since === null ? 1 : Math.min(answer.pages ?? 1, MOST_PULLED_PAGES)
      more = items.length > 0 && pull.page < pages
    }
    return true
  }

  /** Takes over what has changed; true when more is to be asked for. */
  async function pullChanges(): Promise<boolean> {
    const area = areaOf(readSignedInUser())
    const held = readText(cursorKey)
    const heldFor = readText(areaKey)
    const isFirst = held === null && heldFor === null
    const own = heldFor === area ? held : null
    const since = isFirst ? await oldestReport(store) : own
    const pull = interrupted?.since === since ? interrupted : { since, begun: null, page: 1, taken: 0 }
    interrupted = pull
    const revision = storeRevision(store)
    const isAnswered = await takePages(pull)
    source.onPulled?.(isAnswered)
    if (!isAnswered) return false
    interrupted = null
    const { begun } = pull
    // Nobody knows since when this device has missed changes.
    const isBehind = since === null && !isFirst && begun !== null
    if (begun) {
      writeText(cursorKey, isBehind ? monthBefore(begun) : begun)
      writeText(areaKey, area)
    }
    if (storeRevision(store) !== revision) {
      await source.onTaken?.()
      console.log(`${source.logName} Background sync: ${pull.taken} records updated`)
    }
    return isBehind
  }

  async function pullNow(): Promise<void> {
    if (isPulling || !online.value) return
    isPulling = true
    try {
      while (await pullChanges());
    } catch (error) {
      console.warn(`${source.logName} backgroundServerSync`, messageOf(error))
    } finally {
      isPulling = false
    }
  }

  const cancel = () => clearTimeout(waiting)

  /** A pull that still waits for its delay gives way to this one. */
  function pullAfter(delayMs: number): void {
    if (!online.value) return
    cancel()
    waiting = setTimeout(() => void pullNow(), delayMs)
  }

  return { pullNow, pullAfter, cancel }
}

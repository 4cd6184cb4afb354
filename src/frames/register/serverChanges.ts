import { messageOf } from '@/core/errors'
import type { Listed } from '@/core/http'
import { readText, writeText } from '@/core/storage'
import { useOnline } from '@/frames/useOnline'
import { serverNow } from '@/sync/serverTime'

/** After a long absence the newest changes are enough; older records come up to date when they are listed. */
const MOST_PULLED_PAGES = 50

interface ChangeSource<Item> {
  logName: string
  /** Local-storage key: up to when the server's changes have been taken over. */
  cursorKey: string
  /** A page of what changed since then, whatever the filters say; null when no usable answer came. */
  fetchChanges: (page: number, since: string | null) => Promise<Listed<Item> | null>
  take: (items: readonly Item[]) => Promise<unknown>
  /** Everything that had changed is taken over. */
  onTaken?: () => Promise<void>
}

interface Pull {
  since: string | null
  startedAt: string
  page: number
  taken: number
}

/** Brings what changed on the server into a register. An interrupted pull goes on where it stopped. */
export function createChangePull<Item>(source: ChangeSource<Item>) {
  const online = useOnline()
  let waiting: ReturnType<typeof setTimeout> | undefined
  let isPulling = false
  let interrupted: Pull | null = null

  /** Takes all pages of a pull; false when an answer is missing. */
  async function takePages(pull: Pull): Promise<boolean> {
    for (let more = true; more; pull.page += 1) {
      const answer = await source.fetchChanges(pull.page, pull.since)
      if (!answer) return false
      const { items } = answer
      if (items.length) await source.take(items)
      pull.taken += items.length
      // Without a mark everything counts as changed; the newest page is enough to begin with.
      const pages = pull.since === null ? 1 : Math.min(answer.pages ?? 1, MOST_PULLED_PAGES)
      more = items.length > 0 && pull.page < pages
    }
    return true
  }

  async function pullNow(): Promise<void> {
    if (isPulling || !online.value) return
    isPulling = true
    const since = readText(source.cursorKey)
    const pull: Pull =
      interrupted?.since === since ? interrupted : { since, startedAt: serverNow(), page: 1, taken: 0 }
    interrupted = pull
    try {
      if (!(await takePages(pull))) return
      interrupted = null
      if (!pull.taken) return
      writeText(source.cursorKey, pull.startedAt)
      await source.onTaken?.()
      console.log(`${source.logName} Background sync: ${pull.taken} records updated`)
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

  /** The list was asked for at this time. An older mark stays: what changed since then is still to be pulled. */
  function countFrom(time: string): void {
    if (readText(source.cursorKey) === null) writeText(source.cursorKey, time)
  }

  return { pullNow, pullAfter, cancel, countFrom }
}

import { shallowReactive } from 'vue'
import { readSignedInUser } from '@/access/session'
import { messageOf } from '@/core/errors'
import { dbGetMany } from '@/db/operations'
import { STORES } from '@/db/schema'
import { followWrites } from '../register/followWrites'
import {
  purgeForeignCountryRecords,
  purgeGhostDuplicates,
  purgeStaleAgainstServer,
  repair,
  sendLostEndings,
} from './cleanUps'
import { followFinishedCases } from './finishedCases'
import { inQueueOrder, toQueueRow, type QueueRow } from './queueRow'
import { takeOverPull, takeOverQueueChanges } from './queueChanges'
import {
  fetchQueuePage,
  forgetQueueCursor,
  isComplete,
  isWhole,
  pullPages,
  SERVER_PAGE_SIZE,
  type Pull,
} from './queuePull'
import { writeToIdb } from './serverReferrals'
import {
  countReferrals,
  LOCAL_PAGE_SIZE,
  readDamagedReferrals,
  readIdbPage,
  readWaiting,
  searchQueue,
  type DamagedReferral,
  type QueueCounts,
} from './storedReferrals'

/** Most rows that the list ever holds. */
const QUEUE_LIST_CAP = 1000
const PULL_DELAY_MS = 500

/**
 * The queue of one screen: what the device holds of it, kept in step with the server. Whatever fails leaves the
 * list as it was.
 */
export function createReferralQueue(isOnline: () => boolean) {
  const state = shallowReactive({
    rows: [] as readonly QueueRow[],
    damaged: [] as readonly DamagedReferral[],
    /** Null until they have been counted. */
    counts: null as QueueCounts | null,
    loading: true,
    pulling: false,
    loadingMore: false,
    moreLocal: true,
    moreOnServer: true,
    serverTotal: 0,
    /** How many of them were on the pages that came. */
    serverListed: 0,
    /** The server did not answer when it was last asked: an empty list says nothing. */
    unheard: false,
    /** Everybody who waits on the server is known here, whatever else is not loaded yet. */
    knowsWaiting: false,
  })
  /** Off the list while their cancellation is asked for. */
  const cancelling = new Set<string>()
  /** Off the list until it is read from the device again. */
  const setAside = new Set<string>()
  const finished = followFinishedCases()
  let localOffset = 0
  let nextServerPage = 1
  let loads = 0
  let shownFor = readSignedInUser().id
  let fullLoad: Promise<void> | null = null
  let waitingPull: ReturnType<typeof setTimeout> | undefined

  const isOn = ({ notification_uuid: uuid }: QueueRow) => !setAside.has(uuid) && !cancelling.has(uuid)

  function show(rows: Iterable<QueueRow>): void {
    state.rows = inQueueOrder(Array.from(rows).filter(isOn)).slice(0, QUEUE_LIST_CAP)
  }

  /** Whom a search finds on this device, beyond the list's end too. */
  const search = async (...sought: Parameters<typeof searchQueue>): Promise<QueueRow[]> =>
    (await searchQueue(...sought)).filter(isOn)

  const join = (rows: readonly QueueRow[]) =>
    show(new Map([...state.rows, ...rows].map((row) => [row.notification_uuid, row])).values())

  /** Shows rows as they are stored now; hidden ones leave the list. */
  async function mergePulledItems(keys: readonly string[]): Promise<void> {
    if (!keys.length) return
    const stored = await dbGetMany(STORES.NOTIFICATIONS, keys)
    const rows = new Map(state.rows.map((row) => [row.notification_uuid, row]))
    keys.forEach((key, at) => {
      const record = stored[at]
      if (record && !record.deleted_at) rows.set(key, toQueueRow(record))
      else rows.delete(key)
    })
    show(rows.values())
  }

  async function refreshIdbStats(): Promise<void> {
    try {
      state.counts = await countReferrals()
    } catch (error) {
      console.warn('[NQ] refreshIdbStats', messageOf(error))
    }
  }

  async function loadDamaged(): Promise<void> {
    try {
      state.damaged = await readDamagedReferrals()
    } catch (error) {
      console.warn('[NQ] loadDamaged', messageOf(error))
    }
  }

  function noteLocalPage(offset: number, rows: readonly QueueRow[]): void {
    localOffset = offset + LOCAL_PAGE_SIZE
    // They come in the list's order: what is beyond its end would be cut off again.
    state.moreLocal = rows.length === LOCAL_PAGE_SIZE && localOffset < QUEUE_LIST_CAP
  }

  async function showFirstPage(): Promise<void> {
    const page = await readIdbPage()
    shownFor = readSignedInUser().id
    setAside.clear()
    show(page)
    noteLocalPage(0, page)
  }

  async function mergeFirstPage(): Promise<QueueRow[]> {
    const page = await readIdbPage()
    setAside.clear()
    if (page.length) join(page)
    return page
  }

  /** Takes over what the server lists, as far as it answers; "Load More" goes on from there. */
  async function pullEverything(): Promise<Pull> {
    const pull = await pullPages(isOnline)
    nextServerPage = pull.answered + 1
    state.moreOnServer = nextServerPage <= pull.pages
    state.unheard = isOnline() && !pull.answered
    state.knowsWaiting = isComplete(pull)
    if (pull.answered) state.serverTotal = pull.total
    state.serverListed = pull.answered * SERVER_PAGE_SIZE
    if (!pull.items.length) forgetQueueCursor()
    state.knowsWaiting = await takeOverPull(pull, isOnline, mergePulledItems)
    return pull
  }

  async function whileLoading(name: string, load: () => Promise<void>): Promise<void> {
    loads += 1
    state.loading = true
    try {
      await load()
    } catch (error) {
      console.warn(`[NQ] ${name}`, messageOf(error))
    } finally {
      loads -= 1
      state.loading = loads > 0
    }
  }

  async function tidyUp(alsoStale: boolean): Promise<void> {
    await repair(alsoStale)
    await purgeForeignCountryRecords()
    await purgeGhostDuplicates()
  }

  async function loadEverything(): Promise<void> {
    state.moreLocal = state.moreOnServer = true
    localOffset = 0
    nextServerPage = 1
    const asks = isOnline()
    // The officer need not wait for the tidying.
    const first = (await readWaiting().catch(() => null)) ?? (await readIdbPage())
    if (first.length) show(first)
    await tidyUp(!asks)
    await showFirstPage()
    void refreshIdbStats()
    void loadDamaged()
    if (!asks) return
    try {
      const pull = await pullEverything()
      // It may ask for hundreds of cases, and nobody who arrives must wait for that.
      void sendLostEndings(pull)
      if (isWhole(pull)) await purgeStaleAgainstServer(pull)
      else await tidyUp(true)
    } catch (error) {
      forgetQueueCursor()
      throw error
    }
    await showFirstPage()
    await refreshIdbStats()
  }

  /** Reads and tidies what the device holds, then asks the server for all of it. */
  function loadReferralQueue(): Promise<void> {
    fullLoad ??= whileLoading('loadReferralQueue', loadEverything).finally(() => {
      fullLoad = null
    })
    return fullLoad
  }

  /** Asks the server for everything again; what the device holds is not tidied. */
  const manualRefresh = (): Promise<void> =>
    whileLoading('manualRefresh', async () => {
      forgetQueueCursor()
      const page = await mergeFirstPage()
      if (page.length) noteLocalPage(0, page)
      if (isOnline()) await pullEverything()
      void refreshIdbStats()
      void loadDamaged()
      syncSoon('NotificationsCenter:manualRefresh')
    })

  async function pullNow(): Promise<void> {
    if (state.pulling || !isOnline()) return
    state.pulling = true
    try {
      if (nextServerPage === 1) await pullEverything()
      else state.unheard = !(await takeOverQueueChanges(isOnline, mergePulledItems))
      await finished.reconcileStaleNotifications()
      await refreshIdbStats()
      await loadDamaged()
    } catch (error) {
      console.warn('[NQ] backgroundSync', messageOf(error))
    } finally {
      state.pulling = false
    }
  }

  /** Takes over what changed on the server, soon. Of several requests the last one counts. */
  function backgroundSync(delayMs = PULL_DELAY_MS): void {
    if (!isOnline() || state.pulling) return
    clearTimeout(waitingPull)
    waitingPull = setTimeout(() => void pullNow(), delayMs)
  }

  async function loadMore(): Promise<void> {
    if (state.loadingMore) return
    state.loadingMore = true
    try {
      if (state.moreLocal) {
        const page = await readIdbPage(localOffset)
        noteLocalPage(localOffset, page)
        if (page.length) return join(page)
      }
      const answer = state.moreOnServer && isOnline() ? await fetchQueuePage(nextServerPage) : null
      if (!answer) return
      state.serverTotal = answer.total ?? 0
      state.serverListed = nextServerPage * SERVER_PAGE_SIZE
      state.moreOnServer = (answer.page ?? nextServerPage) < (answer.pages ?? 1)
      if (!state.moreOnServer) state.knowsWaiting = true
      nextServerPage += 1
      await mergePulledItems(await writeToIdb(answer.items))
      await refreshIdbStats()
    } catch (error) {
      console.warn('[NQ] loadMore', messageOf(error))
    } finally {
      state.loadingMore = false
    }
  }

  /** What the sync engine, the case form or another tab does to a listed referral shows here too. */
  const stopFollowing = followWrites(STORES.NOTIFICATIONS, async (written) => {
    const keys = state.rows.map((row) => row.notification_uuid).filter((uuid) => written.has(uuid))
    await mergePulledItems(keys).catch((error: unknown) => console.warn('[NQ] written', messageOf(error)))
    await refreshIdbStats()
  })

  /** The screen came into sight: what the device holds now, then the server's changes. */
  async function refreshShown(): Promise<void> {
    if (readSignedInUser().id !== shownFor) {
      // The phone went to another officer.
      state.rows = []
      return loadReferralQueue()
    }
    await mergeFirstPage()
    void refreshIdbStats()
    void loadDamaged()
    await finished.reconcileStaleNotifications()
  }

  /** Takes a row off the list while its cancellation is asked for; the answer says what becomes of it. */
  function takeOff(row: QueueRow) {
    const uuid = row.notification_uuid
    cancelling.add(uuid)
    show(state.rows)
    return {
      putBack(): void {
        cancelling.delete(uuid)
        join([row])
      },
      leaveOut(): void {
        setAside.add(uuid)
        cancelling.delete(uuid)
      },
    }
  }

  function stop(): void {
    clearTimeout(waitingPull)
    stopFollowing()
    finished.stop()
  }

  return {
    state,
    loadReferralQueue,
    manualRefresh,
    backgroundSync,
    pullNow,
    loadMore,
    search,
    refreshShown,
    refreshIdbStats,
    loadDamaged,
    takeOff,
    stop,
  }
}

export type ReferralQueue = ReturnType<typeof createReferralQueue>

/** Asks the sync engine for a pass, when it runs already. */
export function syncSoon(reason: string): void {
  try {
    globalThis.__SYNC_NOW__?.(reason)
  } catch {
    // The next heartbeat picks the work up.
  }
}

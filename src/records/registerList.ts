import { shallowReactive } from 'vue'
import { messageOf } from '@/core/errors'
import { readText, writeText } from '@/core/storage'
import type { SyncFields } from '@/db/recordTypes'

/** Most rows that a register's list ever holds. */
export const REGISTER_LIST_CAP = 300
export const LOCAL_PAGE_SIZE = 100
export const SERVER_PAGE_SIZE = 100
export const REGISTER_POLL_MS = 60_000
export const SEARCH_PAUSE_MS = 350
export const DAMAGED_ATTEMPT_THRESHOLD = 4
/** After a long absence the newest changes are enough; older records come up to date when they are listed. */
const MOST_PULLED_PAGES = 50

/** A record that keeps failing to upload: it leaves the list until the officer deals with it. */
export const isDamaged = (record: Pick<SyncFields, 'sync_status' | 'sync_attempt_count'>): boolean =>
  record.sync_status === 'FAILED' && (record.sync_attempt_count ?? 0) >= DAMAGED_ATTEMPT_THRESHOLD

export interface ServerPage<Item> {
  items?: Item[] | null
  /** Records on the server that match. */
  total?: number
  page?: number
  pages?: number
}

/** What one register knows of its records; the paging, merging and pulling is the same for all. */
export interface RegisterSource<Row extends { client_uuid: string }, Item extends { client_uuid?: string }> {
  /** Begins the register's lines in the console. */
  logName: string
  /** Local-storage key: up to when the server's changes have been taken over. */
  cursorKey: string
  isOnline: () => boolean
  /** The server's time, as far as the device knows it: changes are counted from it. */
  serverNow: () => string
  /** A page of what the device holds under the filters, in the order of the list. */
  readLocalPage: (offset: number) => Promise<Row[]>
  readDamaged: () => Promise<Row[]>
  /** Null when no usable answer came. `changedSince` asks for changes alone, whatever the filters say. */
  fetchPage: (page: number, changedSince?: string | null) => Promise<ServerPage<Item> | null>
  storeItems: (items: readonly Item[]) => Promise<void>
  /** The row for a server item, given the row that it replaces; null keeps it out of the list. */
  rowOf: (item: Item, held: Row | undefined) => Row | null
  compare: (a: Row, b: Row) => number
  /** The rows that pass the filters. */
  narrow: (rows: readonly Row[]) => Row[]
  recount: () => Promise<void>
  /** The server has answered: "list" a whole reload, "changes" a pull. */
  onAnswer?: (to: 'list' | 'changes') => void
}

interface Pull {
  since: string | null
  startedAt: string
  page: number
  taken: number
}

/**
 * The list of a register: the device's own records first, then the server's, merged by `client_uuid`.
 * Reads that fail leave the list as it was.
 */
export function createRegisterList<
  Row extends { client_uuid: string },
  Item extends { client_uuid?: string },
>(source: RegisterSource<Row, Item>) {
  const state = shallowReactive({
    rows: [] as readonly Row[],
    damaged: [] as readonly Row[],
    loading: false,
    loadingMore: false,
    moreLocal: true,
    moreOnServer: true,
    serverTotal: 0,
  })
  let localOffset = 0
  let nextServerPage = 1
  let latestReload = 0
  let waitingPull: ReturnType<typeof setTimeout> | undefined
  let isPulling = false
  let interruptedPull: Pull | null = null

  function show(rows: readonly Row[]): void {
    state.rows = source.narrow(rows).sort(source.compare).slice(0, REGISTER_LIST_CAP)
  }

  function mergeServerItems(items: readonly Item[]): void {
    const damaged = new Set(state.damaged.map((row) => row.client_uuid))
    const rows = new Map(state.rows.map((row) => [row.client_uuid, row]))
    for (const item of items) {
      if (!item.client_uuid || damaged.has(item.client_uuid)) continue
      const row = source.rowOf(item, rows.get(item.client_uuid))
      if (row) rows.set(row.client_uuid, row)
    }
    show([...rows.values()])
  }

  function patchRow(clientUuid: string, change: Partial<Row>): void {
    state.rows = state.rows.map((row) => (row.client_uuid === clientUuid ? { ...row, ...change } : row))
  }

  async function scanDamaged(): Promise<void> {
    try {
      state.damaged = await source.readDamaged()
    } catch (error) {
      console.warn(`${source.logName} scanForDamagedRecords error`, messageOf(error))
    }
    if (!state.damaged.length) return
    const damaged = new Set(state.damaged.map((row) => row.client_uuid))
    state.rows = state.rows.filter((row) => !damaged.has(row.client_uuid))
  }

  function notePage({ total, page, pages }: ServerPage<Item>): void {
    state.serverTotal = total ?? 0
    state.moreOnServer = (page ?? 1) < (pages ?? 1)
    nextServerPage += 1
  }

  /** The first page again. Of several at once, the one started last decides what the list shows. */
  async function reload(askServerAfter = 0): Promise<void> {
    const mine = ++latestReload
    const isOvertaken = () => mine !== latestReload
    state.loading = true
    state.moreLocal = state.moreOnServer = true
    localOffset = 0
    nextServerPage = 1
    try {
      await scanDamaged()
      const page = await source.readLocalPage(0)
      if (isOvertaken()) return
      if (page.length) {
        show(page)
        localOffset = LOCAL_PAGE_SIZE
        state.loading = false
      } else show(state.rows)
      state.moreLocal = page.length === LOCAL_PAGE_SIZE
      const counted = source.recount()
      if (askServerAfter) await new Promise((done) => setTimeout(done, askServerAfter))
      if (source.isOnline() && !isOvertaken()) {
        const startedAt = source.serverNow()
        const answer = await source.fetchPage(1)
        if (isOvertaken()) return
        if (answer) {
          notePage(answer)
          const items = answer.items ?? []
          await source.storeItems(items)
          if (isOvertaken()) return
          mergeServerItems(items)
          // An older mark stays: what changed since then is still to be pulled.
          if (readText(source.cursorKey) === null) writeText(source.cursorKey, startedAt)
          source.onAnswer?.('list')
          await source.recount()
        }
      }
      await counted
    } finally {
      if (!isOvertaken()) state.loading = false
    }
  }

  /** The device's next page; gives the rows that are new to the list. */
  async function nextLocalRows(): Promise<Row[]> {
    const page = await source.readLocalPage(localOffset)
    localOffset += LOCAL_PAGE_SIZE
    state.moreLocal = page.length === LOCAL_PAGE_SIZE
    const held = new Set(state.rows.map((row) => row.client_uuid))
    return page.filter((row) => !held.has(row.client_uuid))
  }

  /** The next page, from the device while it has any. Pages that bring nothing new are passed over. */
  async function loadMore(): Promise<void> {
    if (state.loadingMore) return
    state.loadingMore = true
    const reloadBefore = latestReload
    const isOvertaken = () => reloadBefore !== latestReload
    const before = state.rows.length
    try {
      for (let pages = REGISTER_LIST_CAP / LOCAL_PAGE_SIZE + 1; pages > 0; pages -= 1) {
        if (state.moreLocal) {
          const rows = await nextLocalRows()
          if (isOvertaken()) return
          show([...state.rows, ...rows])
        } else if (state.moreOnServer && source.isOnline()) {
          const answer = await source.fetchPage(nextServerPage)
          if (!answer || isOvertaken()) return
          notePage(answer)
          const items = answer.items ?? []
          source.storeItems(items).catch(() => {})
          mergeServerItems(items)
          void source.recount()
        } else return
        if (state.rows.length > before) return
      }
    } finally {
      state.loadingMore = false
    }
  }

  /** Takes over what changed on the server. An interrupted pull goes on where it stopped. */
  async function pullNow(): Promise<void> {
    if (isPulling || !source.isOnline()) return
    isPulling = true
    const since = readText(source.cursorKey)
    const pull: Pull =
      interruptedPull?.since === since
        ? interruptedPull
        : { since, startedAt: source.serverNow(), page: 1, taken: 0 }
    interruptedPull = pull
    try {
      for (let more = true; more; pull.page += 1) {
        const answer = await source.fetchPage(pull.page, since)
        if (!answer) return
        const items = answer.items ?? []
        if (!items.length && !pull.taken) {
          interruptedPull = null
          return
        }
        await source.storeItems(items)
        mergeServerItems(items)
        pull.taken += items.length
        // Without a mark everything counts as changed; the newest page is enough to begin with.
        const pages = since === null ? 1 : Math.min(answer.pages ?? 1, MOST_PULLED_PAGES)
        more = items.length > 0 && pull.page < pages
      }
      interruptedPull = null
      writeText(source.cursorKey, pull.startedAt)
      await scanDamaged()
      await source.recount()
      source.onAnswer?.('changes')
      console.log(`${source.logName} Background sync: ${pull.taken} records updated`)
    } catch (error) {
      console.warn(`${source.logName} backgroundServerSync`, messageOf(error))
    } finally {
      isPulling = false
    }
  }

  function cancelPull(): void {
    clearTimeout(waitingPull)
  }

  function pullChanges(delayMs = 0): void {
    if (!source.isOnline()) return
    cancelPull()
    waitingPull = setTimeout(() => void pullNow(), delayMs)
  }

  return {
    state,
    reload,
    loadMore,
    pullChanges,
    pullNow,
    cancelPull,
    scanDamaged,
    patchRow,
  }
}

import { shallowReactive } from 'vue'
import { messageOf } from '@/core/errors'
import { useOnline } from '@/frames/useOnline'
import { serverNow } from '@/sync/serverTime'

/** Most rows that a register's list ever holds. */
export const REGISTER_LIST_CAP = 300
export const LOCAL_PAGE_SIZE = 100
export const SERVER_PAGE_SIZE = 100

const DRAWN_AFTER_MS = 100

const pause = (ms: number) => new Promise((done) => setTimeout(done, ms))

export interface ServerPage<Item> {
  items?: Item[] | null
  /** Records on the server that match. */
  total?: number
  page?: number
  pages?: number
}

/** What a list shows. A register may live from the device alone, from the server alone, or from both. */
export interface RegisterSource<Row extends { client_uuid: string }, Item extends { client_uuid?: string }> {
  /** Begins the register's lines in the console. */
  logName: string
  /** A page of what the device holds under the filters, in the order of the list. */
  readLocalPage?: (offset: number) => Promise<Row[]>
  /** Records that keep failing to upload: they leave the list until the officer deals with them. */
  readDamaged?: () => Promise<Row[]>
  /** Null when no usable answer came. */
  fetchPage?: (page: number) => Promise<ServerPage<Item> | null>
  storeItems?: (items: readonly Item[]) => Promise<unknown>
  /** The row for a server item, given the row that it replaces; null keeps it out of the list. */
  rowOf?: (item: Item, held: Row | undefined) => Row | null
  compare: (a: Row, b: Row) => number
  /** The rows that pass the filters. */
  narrow: (rows: readonly Row[]) => Row[]
  /** More rows are known, here or on the server. */
  recount?: () => Promise<void>
  /** The server has answered a whole reload that was asked for at this time. */
  onAnswer?: (askedAt: string) => void
}

/**
 * The list of a register: the device's own records first, then the server's, merged by `client_uuid`.
 * Reads that fail leave the list as it was.
 */
export function createRegisterList<
  Row extends { client_uuid: string },
  Item extends { client_uuid?: string } = never,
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
  const online = useOnline()
  let localOffset = 0
  let nextServerPage = 1
  let latestReload = 0

  const recount = async () => source.recount?.()

  function show(rows: readonly Row[]): void {
    state.rows = source.narrow(rows).sort(source.compare).slice(0, REGISTER_LIST_CAP)
  }

  function mergeServerItems(items: readonly Item[]): void {
    const damaged = new Set(state.damaged.map((row) => row.client_uuid))
    const rows = new Map(state.rows.map((row) => [row.client_uuid, row]))
    for (const item of items) {
      if (!item.client_uuid || damaged.has(item.client_uuid)) continue
      const row = source.rowOf?.(item, rows.get(item.client_uuid))
      if (row) rows.set(row.client_uuid, row)
    }
    show([...rows.values()])
  }

  function patchRow(clientUuid: string, change: Partial<Row>): void {
    state.rows = state.rows.map((row) => (row.client_uuid === clientUuid ? { ...row, ...change } : row))
  }

  async function scanDamaged(): Promise<void> {
    if (!source.readDamaged) return
    try {
      state.damaged = await source.readDamaged()
    } catch (error) {
      console.warn(`${source.logName} scanForDamagedRecords error`, messageOf(error))
    }
    if (!state.damaged.length) return
    const damaged = new Set(state.damaged.map((row) => row.client_uuid))
    state.rows = state.rows.filter((row) => !damaged.has(row.client_uuid))
  }

  async function fetchPage(page: number): Promise<ServerPage<Item> | null> {
    return online.value && source.fetchPage ? source.fetchPage(page) : null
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
    state.moreLocal = Boolean(source.readLocalPage)
    state.moreOnServer = Boolean(source.fetchPage)
    localOffset = 0
    nextServerPage = 1
    try {
      const [page = []] = await Promise.all([source.readLocalPage?.(0), scanDamaged()])
      if (isOvertaken()) return
      if (page.length) {
        show(page)
        localOffset = LOCAL_PAGE_SIZE
        state.loading = false
      } else show(state.rows)
      state.moreLocal = page.length === LOCAL_PAGE_SIZE
      // The rows are drawn first: counting may read through a whole store, and the server can wait that long.
      const drawn = pause(page.length ? DRAWN_AFTER_MS : 0)
      const counted = drawn.then(recount)
      await (askServerAfter ? pause(askServerAfter) : drawn)
      if (isOvertaken()) return
      const askedAt = serverNow()
      const answer = await fetchPage(1)
      if (isOvertaken()) return
      if (answer) {
        notePage(answer)
        const items = answer.items ?? []
        await source.storeItems?.(items)
        if (isOvertaken()) return
        mergeServerItems(items)
        source.onAnswer?.(askedAt)
        await recount()
      }
      await counted
    } finally {
      if (!isOvertaken()) state.loading = false
    }
  }

  /** The device's next page; gives the rows that are new to the list. */
  async function nextLocalRows(): Promise<Row[]> {
    const page = (await source.readLocalPage?.(localOffset)) ?? []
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
        } else if (state.moreOnServer) {
          const answer = await fetchPage(nextServerPage)
          if (!answer || isOvertaken()) return
          notePage(answer)
          const items = answer.items ?? []
          source.storeItems?.(items).catch(() => {})
          mergeServerItems(items)
          void recount()
        } else return
        if (state.rows.length > before) return
      }
    } finally {
      state.loadingMore = false
    }
  }

  return { state, reload, loadMore, mergeServerItems, scanDamaged, patchRow }
}

import { shallowReactive } from 'vue'
import { messageOf } from '@/core/errors'
import type { Listed } from '@/core/http'
import { useOnline } from '@/frames/useOnline'
import { REGISTER_LIST_CAP, type Found, type PageRequest, type Tally } from './storedRegister'

export const REGISTER_PAGE_SIZE = 100

const DRAWN_AFTER_MS = 100
/** So many pages of the server may bring nothing new before a tap on "Load more" gives up. */
const MOST_PAGES_A_TAP = 4

/** So many pages are asked for until the first row comes. */
const MOST_PAGES_FOR_A_ROW = 8

const pause = (ms: number) => new Promise((done) => setTimeout(done, ms))

/** What a list shows: records of the device, to which the server's pages are added. */
export interface ListSource<Row, Item, Filters> {
  source: {
    /** Begins the register's lines in the console. */
    logName: string
    fetchPage: (filters: Filters, request: PageRequest) => Promise<Listed<Item> | null>
    storeItems: (items: readonly Item[]) => Promise<unknown>
    /** Whether the server has nothing for the filters after this item. */
    isLast?: (item: Item, filters: Filters) => boolean
  }
  find: (filters: Filters, limit: number, isWanted: () => boolean) => Promise<Found<Row> | null>
  readDamaged: () => Promise<Row[]>
}

interface Surroundings {
  /** More records are known, here or on the server. */
  recount?: () => Promise<unknown>
  /** The server has answered a whole reload. */
  onAnswer?: () => void
}

/** A row that says the same as before stays the same object, so that nothing is drawn again for it. */
function keptRows<Row extends { client_uuid: string }>(rows: readonly Row[], before: readonly Row[]): Row[] {
  const held = new Map(before.map((row) => [row.client_uuid, row]))
  return rows.map((row) => {
    const old = held.get(row.client_uuid)
    return old && JSON.stringify(old) === JSON.stringify(row) ? old : row
  })
}

/**
 * The list of a register: the first of the device's records that pass the filters. What the server answers is
 * stored, and shows from there. Reads that fail leave the list as it was.
 */
export function createRegisterList<Row extends { client_uuid: string }, Item, Filters>(
  { source, find, readDamaged }: ListSource<Row, Item, Filters>,
  filters: Filters,
  { recount, onAnswer }: Surroundings = {},
) {
  const state = shallowReactive({
    rows: [] as readonly Row[],
    damaged: [] as readonly Row[],
    loading: false,
    loadingMore: false,
    /** Those of the device's records that pass the filters; null until they are counted. */
    matching: null as Tally | null,
    /**
     * The server has answered the latest question. Without that, an empty list says nothing. Null while it was asked
     * none: nobody can say then that it is silent.
     */
    isAnswered: null as boolean | null,
    /** It was answered, and gets old: the server has told of no changes since. */
    isSilent: false,
    serverTotal: 0,
    /** The server has pages that were not asked for. */
    morePages: false,
  })
  const online = useOnline()
  let limit = REGISTER_PAGE_SIZE
  let nextServerPage = 1
  let latestReload = 0
  let latestRefresh = 0
  let shownRefresh = 0

  const complain = (what: string, error: unknown) =>
    console.warn(`${source.logName} ${what}`, messageOf(error))

  async function scanDamaged(): Promise<void> {
    try {
      const damaged = await readDamaged()
      if (damaged.length || state.damaged.length) state.damaged = damaged
    } catch (error) {
      complain('scanForDamagedRecords error', error)
    }
  }

  /** Shows what the device holds now. */
  async function refresh(): Promise<void> {
    const reloadBefore = latestReload
    const mine = ++latestRefresh
    const isWanted = () => reloadBefore === latestReload && mine > shownRefresh
    try {
      const found = await find(filters, limit, isWanted)
      if (!found || !isWanted()) return
      shownRefresh = mine
      state.rows = keptRows(found.rows, state.rows)
      state.matching = found.matching
    } catch (error) {
      complain('readIdbPage', error)
    }
  }

  const fetchPage = async (page: number) => (online.value ? source.fetchPage(filters, { page }) : null)

  function noteAnswer(answer: Listed<Item> | null): void {
    state.isAnswered = answer !== null || (online.value ? false : null)
    if (answer) state.isSilent = false
  }

  async function takeOver({ items, total, page, pages }: Listed<Item>): Promise<void> {
    state.serverTotal = total ?? 0
    const last = items.at(-1)
    state.morePages = (page ?? 1) < (pages ?? 1) && !(last && source.isLast?.(last, filters))
    nextServerPage += 1
    await source.storeItems(items)
  }

  /** The first page again. Of several at once, the one started last decides what the list shows. */
  async function reload(askServerAfter = 0): Promise<void> {
    const mine = ++latestReload
    const isOvertaken = () => mine !== latestReload
    state.loading = true
    limit = REGISTER_PAGE_SIZE
    nextServerPage = 1
    try {
      await Promise.all([refresh(), scanDamaged()])
      if (isOvertaken()) return
      const hasRows = state.rows.length > 0
      if (hasRows) state.loading = false
      // The rows are drawn first: counting may read through a whole store, and the server can wait that long.
      const drawn = pause(hasRows ? DRAWN_AFTER_MS : 0)
      const counted = drawn.then(async () => {
        await recount?.()
        if (!state.matching) await refresh()
      })
      await (askServerAfter ? pause(askServerAfter) : drawn)
      if (isOvertaken()) return
      const answer = await fetchPage(1)
      if (isOvertaken()) return
      if (answer) await takeOver(answer)
      if (isOvertaken()) return
      noteAnswer(answer)
      if (answer) {
        onAnswer?.()
        await refresh()
      }
      // The server counts in UTC: the newest rows of the days that it was asked for may lie outside the officer's.
      while (
        state.isAnswered &&
        !state.rows.length &&
        state.morePages &&
        nextServerPage <= MOST_PAGES_FOR_A_ROW
      ) {
        if (isOvertaken()) return
        const more = await fetchPage(nextServerPage)
        if (isOvertaken()) return
        noteAnswer(more)
        if (more) await takeOver(more)
        await refresh()
      }
      if (isOvertaken()) return
      state.loading = false
      await counted
      await recount?.()
    } finally {
      if (!isOvertaken()) state.loading = false
    }
  }

  /** The device lacks records that the server listed or would list. */
  function isMissingSome(): boolean {
    const there = state.matching ? state.matching.all - state.matching.unheard : 0
    return state.morePages && there < state.serverTotal
  }

  /** A page more. The device's rows show at once; where it lacks some between them, the server fills the gaps. */
  async function loadMore(): Promise<void> {
    if (state.loadingMore) return
    state.loadingMore = true
    const reloadBefore = latestReload
    const before = state.rows.length
    limit = Math.min(limit + REGISTER_PAGE_SIZE, REGISTER_LIST_CAP)
    try {
      await refresh()
      for (let asked = 0; asked < MOST_PAGES_A_TAP && isMissingSome(); asked += 1) {
        const isFilled = (nextServerPage - 1) * REGISTER_PAGE_SIZE >= limit && state.rows.length > before
        if (isFilled) break
        const answer = await fetchPage(nextServerPage)
        if (reloadBefore !== latestReload) return
        noteAnswer(answer)
        if (!answer) return
        await takeOver(answer)
        await refresh()
        void recount?.()
      }
    } finally {
      state.loadingMore = false
    }
  }

  return { state, reload, loadMore, refresh, scanDamaged, isMissingSome }
}

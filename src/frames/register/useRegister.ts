import { computed, ref, watch, type Ref } from 'vue'
import { localDay } from '@/core/recordTime'
import type { ScopeCodes, SyncFields } from '@/db/recordTypes'
import { pollWhileShown } from '@/frames/pollWhileShown'
import { useOnline } from '@/frames/useOnline'
import { useWhileShown } from '@/ui/useWhileShown'
import { followWrites } from './followWrites'
import { useOpenFromAddress } from './openFromAddress'
import { openRegister } from './openRegister'
import { REGISTER_PAGE_SIZE } from './registerList'
import {
  REGISTER_LIST_CAP,
  type ListedItem,
  type RegisterRow,
  type StoredRegister,
  type Traits,
} from './storedRegister'

const REGISTER_POLL_MS = 60_000
const SEARCH_PAUSE_MS = 350
const TYPING_PAUSE_MS = 80

interface RegisterOptions<Row, Filters> {
  /** Reactive; whatever changes in them reloads the list. */
  filters: Filters
  sheet: {
    detail: Readonly<Ref<{ client_uuid: string } | null>>
    openDetail: (row: Row) => unknown
    patchDetail: (clientUuid: string, change: Row) => void
  }
  onAnswer?: (to: 'list' | 'changes') => void
}

/** A register on its screen: its list and figures, kept fresh while somebody looks at them. */
export function useRegister<
  Kept extends SyncFields & ScopeCodes,
  Row extends RegisterRow,
  Item extends ListedItem,
  Looks extends Traits,
  Filters extends { search: string },
  Figure extends string,
>(
  register: StoredRegister<Kept, Row, Item, Looks, Filters, Figure>,
  { filters, sheet, onAnswer }: RegisterOptions<Row, Filters>,
) {
  const { store, filterTest, traitsOf } = register.source
  const online = useOnline()
  const isUploading = ref(false)
  const isFilterPanelOpen = ref(false)
  const isDamagedShown = ref(false)
  const {
    state: list,
    changes,
    refresh,
    figures,
    pending,
    held,
    ...paged
  } = openRegister(register, filters, onAnswer)

  /** Filters act on what is shown at once; the list that is read then brings the others. */
  const shown = computed(() => {
    const passes = filterTest(filters)
    return list.rows.filter((row) => passes(traitsOf(row)))
  })
  const isFull = computed(() => list.rows.length >= REGISTER_LIST_CAP)
  const found = computed(() => {
    const { all, unheard } = list.matching ?? { all: 0, unheard: 0 }
    // Once all pages are here this device knows better: the server counts whole UTC days.
    return Math.max(shown.value.length, all, list.morePages ? list.serverTotal + unheard : 0)
  })
  const hasMore = computed(
    () =>
      (list.matching?.all ?? REGISTER_PAGE_SIZE + 1) > list.rows.length ||
      (online.value && paged.isMissingSome()),
  )

  let typing: ReturnType<typeof setTimeout> | undefined

  function reload(askServerAfter = 0): Promise<void> {
    clearTimeout(typing)
    return paged.reload(askServerAfter)
  }

  /** The device answers a search while the officer types, the server once the typing has paused. */
  watch(
    () => ({ ...filters }),
    (now, before) => {
      const names = Object.keys(now) as (keyof Filters)[]
      const changed = names.filter((name) => now[name] !== before[name])
      if (!changed.length) return
      // It counted what the filters let through before.
      list.serverTotal = 0
      // What is shown may hold none of what is sought: that is not known yet.
      list.loading = true
      if (changed.some((name) => name !== 'search')) void reload()
      else {
        clearTimeout(typing)
        typing = setTimeout(() => void reload(SEARCH_PAUSE_MS - TYPING_PAUSE_MS), TYPING_PAUSE_MS)
      }
    },
  )

  function clearFilters(unset: Partial<Filters>): void {
    isFilterPanelOpen.value = false
    const names = Object.keys(unset) as (keyof Filters)[]
    if (names.every((name) => filters[name] === unset[name])) void reload()
    else Object.assign(filters, unset)
  }

  const openFromAddress = useOpenFromAddress(
    (clientUuid) => register.readRow(clientUuid).catch(() => null),
    sheet.openDetail,
  )

  /** What the sync engine, another tab or the server does to a record shows here too. */
  async function followRecords(keys: ReadonlySet<IDBValidKey>): Promise<void> {
    const open = sheet.detail.value?.client_uuid
    const row = open && keys.has(open) ? await register.readRow(open).catch(() => null) : null
    if (row) sheet.patchDetail(row.client_uuid, row)
    await refresh()
  }

  function pullAfter(delayMs: number): void {
    if (!isUploading.value) changes.pullAfter(delayMs)
  }

  /** "Today" and "This month" become others while the register lies open. */
  let day = localDay(new Date())
  function followDay(): void {
    const before = day
    day = localDay(new Date())
    if (day !== before) void reload()
  }

  useWhileShown(() => {
    const unfollow = followWrites(store, followRecords)
    const clock = setInterval(followDay, REGISTER_POLL_MS)
    void openFromAddress()
    void reload().then(openFromAddress)
    pullAfter(200)
    return () => {
      unfollow()
      clearInterval(clock)
      clearTimeout(typing)
      changes.cancel()
    }
  })
  pollWhileShown(() => {
    if (list.loading) return
    if (list.isAnswered) pullAfter(500)
    else void reload()
  }, REGISTER_POLL_MS)

  return {
    filters,
    isOnline: online,
    isUploading,
    isFilterPanelOpen,
    isDamagedShown,
    figures,
    pending,
    held,
    list,
    shown,
    found,
    isFull,
    hasMore,
    reload,
    loadMore: paged.loadMore,
    refresh,
    clearFilters,
    readPending: register.readPending,
    store,
  }
}

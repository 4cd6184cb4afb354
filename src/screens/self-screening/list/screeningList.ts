import { computed, reactive, shallowRef } from 'vue'
import { readSignedInUser } from '@/access/session'
import { listedIn } from '@/core/http'
import type { SelfScreeningSummary } from '@/db/selfScreeningRecord'
import { askSelfScreenings, readFlags } from '../requests'
import { keepListed, newestFirst, readCachedSummaries } from '../summaries'
import {
  computeLocalKpis,
  filterSummaries,
  isFiltered,
  listQuery,
  NO_FIGURES,
  NO_FILTER,
  type ListFilter,
  type SelfScreeningKpis,
} from './listRules'

/** The self-screenings of the officer's scope: the server's pages, or what the device keeps of them. */
export function createScreeningList() {
  const rows = shallowRef<readonly SelfScreeningSummary[]>([])
  const held = shallowRef(NO_FIGURES)
  const filter = reactive({ ...NO_FILTER })
  const list = reactive({
    isLoading: false,
    isLoadingMore: false,
    hasMore: false,
    page: 1,
    /** The server has listed what it was asked for last. */
    isReachable: true,
  })
  let owner: unknown
  let running: Promise<void> | null = null
  /** Which of the server's rows are here; null while they are the device's own. */
  const answeredFilter = shallowRef<ListFilter | null>(null)
  const isSameFilter = () => JSON.stringify(answeredFilter.value) === JSON.stringify(filter)
  /** The filter may find more than the rows at hand: the server has not answered it yet. */
  const isToAsk = computed(() => {
    const { value: answered } = answeredFilter
    return (list.hasMore || !answered || isFiltered(answered)) && !isSameFilter()
  })

  /** What one officer was shown is not for the next one. */
  function startForUser(): void {
    const userId = readSignedInUser().id
    if (owner === userId) return
    owner = userId
    rows.value = []
    held.value = NO_FIGURES
    Object.assign(filter, NO_FILTER)
    answeredFilter.value = null
    Object.assign(list, { hasMore: false, page: 1 })
  }

  /** The device's own rows while there are no others, and among those when the server cannot be reached. */
  async function showCached(): Promise<void> {
    const cached = await readCachedSummaries()
    // What is listed stays, and shows what the officer has decided since.
    const known = new Map([...rows.value, ...cached].map((row) => [row.public_ref, row]))
    rows.value = newestFirst([...known.values()])
    answeredFilter.value = null
    list.hasMore = false
  }

  async function fetchPage(page: number, isMore: boolean): Promise<void> {
    const userId = readSignedInUser().id
    const asked = { ...filter }
    const answer = await askSelfScreenings('', { query: listQuery(page, asked) })
    if (owner !== userId) return
    const listed = listedIn<SelfScreeningSummary, { kpis?: Partial<SelfScreeningKpis> }>(answer, 'rows')
    list.isReachable = listed !== null
    if (!listed && !isMore) await showCached()
    if (!listed) return
    const answered = listed.items.map(readFlags)
    const before = isMore ? rows.value : []
    const known = new Set(before.map(({ public_ref }) => public_ref))
    rows.value = [...before, ...answered.filter(({ public_ref }) => !known.has(public_ref))]
    held.value = { ...held.value, ...listed.kpis }
    answeredFilter.value = asked
    Object.assign(list, { page, hasMore: (listed.page ?? 1) < (listed.pages ?? 1) })
    await keepListed(answered)
  }

  /** One request at a time; who asks while one runs gets its answer. */
  async function loadPage(page = 1, isMore = false): Promise<void> {
    if (!readSignedInUser().id) return
    if (!running) {
      list.isLoading = true
      running = fetchPage(page, isMore).finally(() => {
        running = null
        list.isLoading = false
      })
    }
    return running
  }

  async function reload(): Promise<void> {
    startForUser()
    if (!rows.value.length) await showCached()
    await loadPage()
  }

  /** The next page, or under a filter that the server has not seen yet its first one. */
  async function loadMore(): Promise<void> {
    if (list.isLoadingMore || !list.hasMore) return
    list.isLoadingMore = true
    await running
    await loadPage(isSameFilter() ? list.page + 1 : 1, true)
    list.isLoadingMore = false
  }

  /** A filter works on the rows at hand. The server is asked when those are not all that it may find. */
  async function followFilter(): Promise<void> {
    await running
    if (isToAsk.value) await loadPage()
  }

  return {
    list,
    filter,
    rows: computed(() => filterSummaries(rows.value, filter)),
    hasRows: computed(() => rows.value.length > 0),
    isToAsk,
    figures: computed(() =>
      held.value.total > 0 || !rows.value.length ? held.value : computeLocalKpis(rows.value),
    ),
    startForUser,
    loadPage,
    reload,
    loadMore,
    followFilter,
  }
}

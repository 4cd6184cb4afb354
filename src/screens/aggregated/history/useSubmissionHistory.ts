import { ref, shallowRef, watch } from 'vue'
import { readSignedInUser } from '@/access/session'
import { APP_CONFIG } from '@/core/appConfig'
import { requestJson } from '@/core/http'
import { dbGetByIndex } from '@/db/operations'
import { STORES } from '@/db/schema'
import { pollWhileShown } from '@/frames/pollWhileShown'
import { useOnline } from '@/frames/useOnline'
import { useWhileShown } from '@/ui/useWhileShown'
import type { ReportItem } from './reportFigures'

export type HistoryRange = '30d' | '90d' | 'this_year' | 'all'

const POLL_MS = 60_000
const PER_PAGE = 50

const utcDay = (date: Date) => date.toISOString().slice(0, 10)

export function historyDateRange(
  range: HistoryRange,
  now = new Date(),
): { date_from?: string; date_to?: string } {
  if (range === 'all') return {}
  const date_to = utcDay(now)
  if (range === 'this_year') return { date_from: `${now.getFullYear()}-01-01`, date_to }
  const from = new Date(now)
  from.setDate(from.getDate() - (range === '90d' ? 90 : 30))
  return { date_from: utcDay(from), date_to }
}

interface HistoryPage {
  items?: ReportItem[] | null
  page?: number
  pages?: number
}

/** Null when the server gave no usable answer. */
async function fetchPage(range: HistoryRange, page: number): Promise<HistoryPage | null> {
  const { id } = readSignedInUser()
  if (!id) return null
  const { ok, body } = await requestJson<HistoryPage>('/aggregated', {
    query: { per_page: PER_PAGE, page, ...historyDateRange(range), user_id: id },
    timeoutMs: APP_CONFIG.SYNC_TIMEOUT_MS,
  })
  return ok && body?.success === true ? (body.data ?? null) : null
}

async function readOwnReports(): Promise<ReportItem[]> {
  const { poe_code } = readSignedInUser()
  if (!poe_code) return []
  const reports = await dbGetByIndex(STORES.AGGREGATED_SUBMISSIONS, 'poe_code', poe_code).catch(() => [])
  return reports
    .filter(({ deleted_at }) => !deleted_at)
    .sort((a, b) => ((a.period_start ?? '') < (b.period_start ?? '') ? 1 : -1))
}

/** The reports of the officer's area from the server; those of this device while it can't be read. */
export function useSubmissionHistory() {
  const online = useOnline()
  const range = ref<HistoryRange>('30d')
  const items = shallowRef<readonly ReportItem[]>([])
  const isLoading = ref(false)
  const isLoadingMore = ref(false)
  const hasMore = ref(false)
  const isFromServer = ref(online.value)
  let page = 1
  let latest = 0

  /** Of several loads the one asked for last counts, so that the list always belongs to the chosen range. */
  async function load(wanted: number): Promise<void> {
    const mine = ++latest
    isLoading.value = true
    const answer = await fetchPage(range.value, wanted)
    const shown = answer ? (answer.items ?? []) : wanted === 1 ? await readOwnReports() : []
    if (mine !== latest) return
    isFromServer.value = answer !== null
    hasMore.value = answer !== null && (answer.page ?? 1) < (answer.pages ?? 1)
    items.value = wanted === 1 ? shown : [...items.value, ...shown]
    if (answer) page = wanted
    isLoading.value = false
  }

  const reload = () => load(1)

  async function loadMore(): Promise<void> {
    if (isLoadingMore.value || isLoading.value) return
    isLoadingMore.value = true
    await load(page + 1)
    isLoadingMore.value = false
  }

  watch(range, () => {
    items.value = []
    void reload()
  })
  useWhileShown(() => {
    void reload()
    return watch(online, (isOnline) => {
      if (isOnline) void reload()
      else isFromServer.value = false
    })
  })
  // A poll puts the first page back, so it waits while further ones are being read.
  pollWhileShown(() => isFromServer.value && !isLoading.value && page === 1 && reload(), POLL_MS)

  return { range, items, isLoading, isLoadingMore, hasMore, isFromServer, reload, loadMore }
}

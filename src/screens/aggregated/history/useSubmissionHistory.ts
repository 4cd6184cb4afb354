import { ref, shallowRef, watch } from 'vue'
import { readSignedInUser } from '@/access/session'
import { APP_CONFIG } from '@/core/appConfig'
import { listedIn, requestJson, type Listed } from '@/core/http'
import type { AggregatedSubmission } from '@/db/aggregatedRecords'
import { dbGetByIndex } from '@/db/operations'
import { STORES } from '@/db/schema'
import { pollWhileShown } from '@/frames/pollWhileShown'
import { followWrites } from '@/frames/register/followWrites'
import { useOnline } from '@/frames/useOnline'
import { sendWaitingReports } from '@/sync/reportTransmission'
import { useWhileShown } from '@/ui/useWhileShown'
import type { ReportItem } from './reportFigures'

export type HistoryRange = '30d' | '90d' | 'this_year' | 'all'

const POLL_MS = 60_000
const PER_PAGE = 50

const utcDay = (date: Date) => date.toISOString().slice(0, 10)

function historyDateRange(range: HistoryRange, now = new Date()): { date_from?: string; date_to?: string } {
  if (range === 'all') return {}
  const date_to = utcDay(now)
  if (range === 'this_year') return { date_from: `${now.getFullYear()}-01-01`, date_to }
  const from = new Date(now)
  from.setDate(from.getDate() - (range === '90d' ? 90 : 30))
  return { date_from: utcDay(from), date_to }
}

/** Null when the server gave no usable answer. */
async function fetchPage(range: HistoryRange, page: number): Promise<Listed<ReportItem> | null> {
  const { id } = readSignedInUser()
  if (!id) return null
  const answer = await requestJson('/aggregated', {
    query: { per_page: PER_PAGE, page, ...historyDateRange(range), user_id: id },
    timeoutMs: APP_CONFIG.SYNC_TIMEOUT_MS,
  })
  return listedIn(answer)
}

/** What this device holds of the officer's post, the latest period first. */
async function readOwnReports(): Promise<AggregatedSubmission[]> {
  const { poe_code } = readSignedInUser()
  if (!poe_code) return []
  const reports = await dbGetByIndex(STORES.AGGREGATED_SUBMISSIONS, 'poe_code', poe_code).catch(() => [])
  return reports
    .filter(({ deleted_at }) => !deleted_at)
    .sort((a, b) => (a.period_start < b.period_start ? 1 : -1))
}

/** What waits shows whatever days it is about. */
function rangeTest(range: HistoryRange): (report: AggregatedSubmission) => boolean {
  const { date_from = '', date_to = '9999' } = historyDateRange(range)
  return (report) =>
    isWaiting(report) ||
    (report.period_end.slice(0, 10) >= date_from && report.period_start.slice(0, 10) <= date_to)
}

/** The second list without what the first one holds. */
function without(known: readonly ReportItem[], items: readonly ReportItem[]): ReportItem[] {
  const keys = new Set(known.map(({ client_uuid }) => client_uuid))
  return items.filter(({ client_uuid }) => !keys.has(client_uuid))
}

const isWaiting = ({ sync_status }: ReportItem) => sync_status !== 'SYNCED'

/** What is shown, with this device's word on reports that the server may not have yet. */
function withOwn(shown: readonly ReportItem[], own: readonly ReportItem[]): ReportItem[] {
  const held = new Map(own.map((report) => [report.client_uuid, report]))
  return [
    ...without(shown, own.filter(isWaiting)),
    ...shown.map((item) => (isWaiting(item) && held.get(item.client_uuid)) || item),
  ]
}

/** The reports of the officer's area: this device's own at once, then the server's. */
export function useSubmissionHistory() {
  const online = useOnline()
  const range = ref<HistoryRange>('30d')
  const items = shallowRef<readonly ReportItem[]>([])
  const isLoading = ref(false)
  const isLoadingMore = ref(false)
  const hasMore = ref(false)
  /** Whether the server's reports are among those shown. */
  const isAnswered = ref(false)
  const isFromServer = ref(online.value)
  let page = 1
  let latest = 0
  let owner = readSignedInUser().id

  async function showOwn(): Promise<void> {
    const asked = range.value
    const own = await readOwnReports()
    if (asked !== range.value) return
    items.value = isAnswered.value ? withOwn(items.value, own) : own.filter(rangeTest(asked))
  }

  /** Of several loads the one asked for last counts, so that the list always belongs to the chosen range. */
  async function load(wanted: number): Promise<void> {
    const mine = ++latest
    isLoading.value = true
    const request = fetchPage(range.value, wanted)
    await showOwn()
    const answer = await request
    const own = await readOwnReports()
    if (mine !== latest) return
    isLoading.value = false
    isFromServer.value = answer !== null
    hasMore.value = answer !== null && (answer.page ?? 1) < (answer.pages ?? 1)
    // What was shown stays, whoever it came from.
    if (!answer) return
    const served = answer.items
    items.value = withOwn(wanted === 1 ? served : [...items.value, ...without(items.value, served)], own)
    isAnswered.value = true
    page = wanted
  }

  function reload(): Promise<void> {
    void sendWaitingReports({ atOnce: true })
    return load(1)
  }

  async function loadMore(): Promise<void> {
    if (isLoadingMore.value || isLoading.value) return
    isLoadingMore.value = true
    await load(page + 1)
    isLoadingMore.value = false
  }

  function startAfresh(): void {
    items.value = []
    isAnswered.value = hasMore.value = false
  }

  watch(range, () => {
    startAfresh()
    void load(1)
  })
  useWhileShown(() => {
    const { id } = readSignedInUser()
    // What one officer was shown is not for the next one.
    if (id !== owner) startAfresh()
    owner = id
    void reload()
    const unfollow = followWrites(STORES.AGGREGATED_SUBMISSIONS, showOwn)
    const unwatch = watch(online, (isOnline) => {
      if (isOnline) void reload()
      else isFromServer.value = false
    })
    return () => {
      unfollow()
      unwatch()
    }
  })
  // A poll puts the first page back, so it waits while further ones are being read.
  pollWhileShown(() => isFromServer.value && !isLoading.value && page === 1 && load(1), POLL_MS)

  return { range, items, isLoading, isLoadingMore, hasMore, isAnswered, isFromServer, reload, loadMore }
}

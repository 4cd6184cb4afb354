import { computed, nextTick, reactive, ref, shallowRef, watch } from 'vue'
import { useRoute } from 'vue-router'
import { readSignedInUser } from '@/access/session'
import { messageOf } from '@/core/errors'
import { onStoreWrites } from '@/db/changes'
import { dbGet, dbGetMany } from '@/db/operations'
import { STORES } from '@/db/schema'
import { REGISTER_POLL_MS, SEARCH_PAUSE_MS } from '@/records/registerList'
import { useWhileShown } from '@/ui/useWhileShown'
import { isNarrowed, NO_FILTERS, type RegisterFilters } from './filters'
import { countRegister, type RegisterCounts } from './localRegister'
import { createPrimaryList, narrowEntries } from './primaryList'
import { toRegisterEntry, uploadState, type PrimaryRegisterEntry } from './registerEntry'
import { fetchServerStats, fetchServerTrend, type RegisterStatistics, type TrendDay } from './serverRegister'

const TYPING_PAUSE_MS = 80
const WRITES_PAUSE_MS = 200

/** The register's list with its filters, counts and analytics, kept fresh while the screen is shown. */
export function usePrimaryRegister(openDetail: (entry: PrimaryRegisterEntry) => void) {
  const filters = reactive<RegisterFilters>({ ...NO_FILTERS, from: '', to: '' })
  const isOnline = ref(navigator.onLine)
  const isUploading = ref(false)
  const counts = shallowRef<RegisterCounts | null>(null)
  const statistics = shallowRef<RegisterStatistics | null>(null)
  const trend = shallowRef<TrendDay[]>([])
  const poe = () => readSignedInUser().poe_code

  async function refreshIdbStats(): Promise<void> {
    try {
      counts.value = await countRegister(poe(), () => list.rows)
    } catch (error) {
      console.warn('[PR] refreshIdbStats', messageOf(error))
    }
  }

  async function refreshAnalytics(withTrend: boolean): Promise<void> {
    const [stats, series] = await Promise.all([
      fetchServerStats(filters),
      withTrend ? fetchServerTrend() : null,
    ])
    statistics.value = stats ?? statistics.value
    trend.value = series ?? trend.value
  }

  const register = createPrimaryList(filters, {
    isOnline: () => isOnline.value,
    recount: refreshIdbStats,
    onAnswer: (to) => void refreshAnalytics(to === 'list'),
  })
  const list = register.state

  const shownEntries = computed(() => narrowEntries(list.rows, filters))

  let typing: ReturnType<typeof setTimeout> | undefined

  function reloadRegister(askServerAfter = 0): Promise<void> {
    clearTimeout(typing)
    return register.reload(askServerAfter)
  }

  function backgroundServerSync(delayMs = 0): void {
    if (!isUploading.value) register.pullChanges(delayMs)
  }

  /** The device answers a search while the officer types, the server once the typing has paused. */
  watch(
    () => ({ ...filters }),
    (now, before) => {
      const { search, ...chosen } = now
      const isTyping = search !== before.search
      const isChosen = Object.entries(chosen).some(
        ([name, value]) => value !== before[name as keyof RegisterFilters],
      )
      if (isChosen) void reloadRegister()
      else if (isTyping) {
        clearTimeout(typing)
        typing = setTimeout(() => void reloadRegister(SEARCH_PAUSE_MS - TYPING_PAUSE_MS), TYPING_PAUSE_MS)
      }
    },
  )

  function clearAllFilters(): void {
    const changes = isNarrowed(filters)
    Object.assign(filters, NO_FILTERS)
    if (!changes) void reloadRegister()
  }

  const route = useRoute()
  let opened = ''

  /** Opens the record that the address names, once. */
  async function openRecordFromQuery(): Promise<void> {
    const named = String(route.query.open ?? '').trim()
    if (!named || named === opened) return
    await nextTick()
    const listed = () => list.rows.find(({ client_uuid }) => client_uuid === named)
    const stored = listed() ? null : await dbGet(STORES.PRIMARY_SCREENINGS, named).catch(() => null)
    const entry = listed() ?? (stored && toRegisterEntry(stored))
    if (!entry || named === opened) return
    opened = named
    openDetail(entry)
  }

  /** What the sync engine or another tab does to a listed record shows here too. */
  async function refreshWritten(keys: ReadonlySet<IDBValidKey>): Promise<void> {
    const listed = list.rows.map(({ client_uuid }) => client_uuid).filter((uuid) => keys.has(uuid))
    const stored = await dbGetMany(STORES.PRIMARY_SCREENINGS, listed).catch(() => [])
    for (const record of stored) if (record) register.patchRow(record.client_uuid, uploadState(record))
    await register.scanDamaged()
    await refreshIdbStats()
  }

  function followWrites(): () => void {
    const keys = new Set<IDBValidKey>()
    let timer: ReturnType<typeof setTimeout> | undefined
    const unfollow = onStoreWrites((writes) => {
      const written = writes.get(STORES.PRIMARY_SCREENINGS)
      if (!written) return
      for (const key of written) keys.add(key)
      timer ??= setTimeout(() => {
        timer = undefined
        void refreshWritten(new Set(keys))
        keys.clear()
      }, WRITES_PAUSE_MS)
    })
    return () => {
      unfollow()
      clearTimeout(timer)
    }
  }

  useWhileShown(() => {
    const unfollow = followWrites()
    const goOnline = () => {
      isOnline.value = true
      backgroundServerSync(500)
    }
    const goOffline = () => {
      isOnline.value = false
    }
    isOnline.value = navigator.onLine
    window.addEventListener('online', goOnline)
    window.addEventListener('offline', goOffline)
    void openRecordFromQuery()
    void reloadRegister().then(openRecordFromQuery)
    backgroundServerSync(200)
    const poll = setInterval(() => {
      if (!list.loading) backgroundServerSync()
    }, REGISTER_POLL_MS)
    return () => {
      unfollow()
      window.removeEventListener('online', goOnline)
      window.removeEventListener('offline', goOffline)
      clearInterval(poll)
      clearTimeout(typing)
      register.cancelPull()
    }
  })

  return {
    filters,
    isOnline,
    isUploading,
    counts,
    statistics,
    trend,
    list,
    shownEntries,
    reloadRegister,
    loadMore: register.loadMore,
    scanForDamagedRecords: register.scanDamaged,
    patchEntry: register.patchRow,
    clearAllFilters,
  }
}

export type PrimaryRegister = ReturnType<typeof usePrimaryRegister>

import { computed, ref, shallowRef, watch } from 'vue'
import { isInUserScope } from '@/access/scope'
import { readSignedInUser } from '@/access/session'
import { messageOf } from '@/core/errors'
import { eachInSlices } from '@/core/slices'
import { dbGet, dbGetMany } from '@/db/operations'
import type { SyncFields } from '@/db/recordTypes'
import { pollWhileShown } from '@/frames/pollWhileShown'
import { useOnline } from '@/frames/useOnline'
import { useWhileShown } from '@/ui/useWhileShown'
import { countInParts } from './countInParts'
import { followWrites } from './followWrites'
import type { MergedRegister, RegisterRow, Traits } from './mergedRegister'
import { useOpenFromAddress } from './openFromAddress'
import { REGISTER_LIST_CAP } from './registerList'
import { uploadStateOf, type UploadState } from './uploadState'

const REGISTER_POLL_MS = 60_000
const SEARCH_PAUSE_MS = 350
const TYPING_PAUSE_MS = 80

interface RegisterCounts {
  total: number
  pending: number
}

interface RegisterOptions<Row, Looks, Filters, Counts> {
  /** Reactive; whatever changes in them reloads the list. */
  filters: Filters
  countsOf: (looks: readonly Looks[]) => Counts
  sheet: {
    openDetail: (row: Row) => unknown
    patchDetail: (clientUuid: string, change: UploadState) => void
  }
  onAnswer?: (to: 'list' | 'changes') => void
}

/** A register on its screen: its list and figures, kept fresh while somebody looks at them. */
export function useRegister<
  Kept extends SyncFields & { poe_code: string | null },
  Row extends RegisterRow,
  Item extends { client_uuid?: string },
  Looks extends Traits,
  Filters extends { search: string },
  Counts extends RegisterCounts,
>(
  register: MergedRegister<Kept, Row, Item, Looks, Filters>,
  { filters, countsOf, sheet, onAnswer }: RegisterOptions<Row, Looks, Filters, Counts>,
) {
  const { store, logName, toRow, filterTest, isNarrowed } = register.source
  const online = useOnline()
  const isUploading = ref(false)
  const isFilterPanelOpen = ref(false)
  const isDamagedShown = ref(false)
  const counts = shallowRef<Counts | null>(null)
  /** How many of the counted records pass the filters, shown or not. */
  const matching = ref(0)

  let counted: readonly Looks[] | null = null
  let latestCount = 0
  async function recount(): Promise<void> {
    latestCount += 1
    const own = latestCount
    const isLatest = () => own === latestCount
    try {
      const looks = await register.readTraits(() => list.rows)
      if (looks !== counted) {
        const sums = await countInParts(looks, countsOf, isLatest)
        if (!isLatest()) return
        counts.value = sums
        counted = looks
      }
      let passing = looks.length
      if (isNarrowed(filters)) {
        const passes = filterTest(filters)
        passing = 0
        await eachInSlices(looks, (each) => void (passing += Number(passes(each))), isLatest)
      }
      if (isLatest()) matching.value = passing
    } catch (error) {
      console.warn(`${logName} refreshIdbStats`, messageOf(error))
    }
  }

  const { changes, ...paged } = register.createList(filters, { recount, onAnswer })
  const list = paged.state
  const shown = computed(() => register.narrow(list.rows, filters))
  const isFull = computed(() => list.rows.length >= REGISTER_LIST_CAP)
  const found = computed(() => Math.max(shown.value.length, matching.value, list.serverTotal))
  const hasMore = computed(
    () => (list.moreLocal && list.rows.length < matching.value) || (list.moreOnServer && online.value),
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
      // It counted what the filters let through before.
      if (changed.length) list.serverTotal = 0
      if (changed.some((name) => name !== 'search')) void reload()
      else if (changed.length) {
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

  async function findRow(clientUuid: string): Promise<Row | null> {
    const listed = list.rows.find(({ client_uuid }) => client_uuid === clientUuid)
    if (listed) return listed
    const stored = await dbGet(store, clientUuid).catch(() => null)
    // An address may be another officer's, who worked at another post.
    return isInUserScope(stored, readSignedInUser()) ? toRow(stored as unknown as Kept) : null
  }
  const openFromAddress = useOpenFromAddress(findRow, sheet.openDetail)

  /** What the sync engine or another tab does to a listed record shows here too. */
  async function refreshWritten(keys: ReadonlySet<IDBValidKey>): Promise<void> {
    const listed = list.rows.map(({ client_uuid }) => client_uuid).filter((uuid) => keys.has(uuid))
    const stored = await dbGetMany(store, listed).catch(() => [])
    for (const record of stored) {
      if (!record) continue
      const state = uploadStateOf(record)
      // What the device does not know of a record, the server may have told the list.
      const known = Object.entries(toRow(record as unknown as Kept)).filter(([, value]) => value != null)
      paged.patchRow(record.client_uuid, { ...(Object.fromEntries(known) as Partial<Row>), ...state })
      sheet.patchDetail(record.client_uuid, state)
    }
    await paged.scanDamaged()
    await recount()
  }

  function pullAfter(delayMs: number): void {
    if (!isUploading.value) changes.pullAfter(delayMs)
  }

  useWhileShown(() => {
    const unfollow = followWrites(store, refreshWritten)
    void openFromAddress()
    void reload().then(openFromAddress)
    pullAfter(200)
    return () => {
      unfollow()
      clearTimeout(typing)
      changes.cancel()
    }
  })
  pollWhileShown(() => {
    if (!list.loading) pullAfter(500)
  }, REGISTER_POLL_MS)

  return {
    filters,
    isOnline: online,
    isUploading,
    isFilterPanelOpen,
    isDamagedShown,
    counts,
    list,
    shown,
    found,
    isFull,
    hasMore,
    reload,
    loadMore: paged.loadMore,
    scanDamaged: paged.scanDamaged,
    patchRow: paged.patchRow,
    clearFilters,
    readPending: register.readPending,
    store,
  }
}

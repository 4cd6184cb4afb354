import { computed, ref, shallowRef, triggerRef, watch, type ShallowRef } from 'vue'
import { placesOfUser } from '@/access/recordPlaces'
import { areaOf } from '@/access/scope'
import { readSignedInUser, type SessionRecord } from '@/access/session'
import { messageOf } from '@/core/errors'
import { isOnline } from '@/core/online'
import type { ScopeCodes } from '@/db/recordTypes'
import { useWhileShown } from '@/ui/useWhileShown'
import { missingFrom, progressOf, type Progress } from './missing'
import { fetchedFrom, readingSteps, utcDay } from './period'
import type { Days, Fetching, Pull, Wanted } from './serverRecords'

const REFRESH_MS = 30_000
/** Whatever the server does, the screen shows what it has after this time. */
const LONGEST_WAIT_MS = 12_000
/** Figures that count up are read no better when they change at every page. */
const SHOW_EVERY_MS = 2000
/** A server that answers sooner needs no remark. */
const REMARKED_AFTER_MS = 1000

type User = Partial<SessionRecord>

export interface ReportSource<Row> {
  readSince: (day: string) => Promise<readonly Row[]>
  stateOf: (user: User, days: Days) => Promise<Fetching>
  fetchRest: (user: User, wanted: Wanted) => Promise<boolean>
}

/** One kind of row on a report's screen. */
export interface ReportList<Row = unknown> {
  rows: Readonly<ShallowRef<readonly Row[]>>
  fetching: ShallowRef<Fetching | null>
  source: ReportSource<Row>
  readSince: (user: User, day: string) => Promise<void>
}

/** What the signed-in user sees of a source. */
export function scopedList<Row extends { place: ScopeCodes }>(source: ReportSource<Row>): ReportList<Row> {
  const rows = shallowRef<readonly Row[]>([])
  let shown: { all: readonly Row[]; area: string } | null = null

  async function readSince(user: User, day: string): Promise<void> {
    const all = await source.readSince(day)
    const area = areaOf(user)
    if (shown?.all === all && shown.area === area) return
    shown = { all, area }
    const own = placesOfUser(user)
    rows.value = all.filter(({ place }) => own.has(place))
  }
  return { rows, fetching: shallowRef(null), source, readSince }
}

/**
 * Keeps a report's rows fresh while its screen is shown: first what the device has of the chosen period, then
 * what the server adds to it.
 */
export function useReportData(
  lists: readonly ReportList[],
  { logName, period, lateText }: { logName: string; period: () => string; lateText?: string },
) {
  const loading = ref(true)
  /** Once true it stays so: from then on there are figures to show, if only zeros. */
  const ready = ref(false)
  const refreshedAt = ref<number | null>(null)
  /** The figures change with the day. */
  const today = ref(utcDay(Date.now()))
  /** The day up to which the device is read; null once that is the whole period. */
  const readUpTo = ref<string | null>(null)
  const isFetching = ref(false)
  const isSlow = ref(false)
  const hasAnswered = ref<boolean | null>(null)
  /** All that was fetched since something was missing. It counts until everything is there. */
  const pulls = new Set<Pull>()
  const progress = shallowRef<Progress | null>(null)
  /** The period that the device was last read for. */
  let readPeriod: string | null = null
  let isReading = false
  let isShown = false
  /** The PDF waits: it is to be written although the phone has been put down. */
  let isAwaited = false
  let running: Promise<void> | null = null

  const show = () => void (ready.value = true)

  async function readDevice(user: User, chosen: string, isWanted: () => boolean): Promise<void> {
    isReading = true
    try {
      const steps = readingSteps(chosen)
      const last = steps.at(-1)!
      for (const day of readPeriod === chosen ? [last] : [...steps, last]) {
        await Promise.all(lists.map((list) => list.readSince(user, day)))
        if (!isWanted()) return
        readUpTo.value = day === last ? null : day
        if (lists.some(({ rows }) => rows.value.length)) show()
      }
      readPeriod = chosen
    } catch (error) {
      console.warn(`${logName} load error`, messageOf(error))
    } finally {
      isReading = false
    }
  }

  async function lookAtServerPart(user: User, days: Days): Promise<void> {
    const states = await Promise.all(lists.map(({ source }) => source.stateOf(user, days)))
    lists.forEach(({ fetching }, at) => (fetching.value = states[at]!))
    for (const pull of states.flatMap((state) => state.pulls)) pulls.add(pull)
    progress.value = progressOf(states, pulls)
  }

  /** Tells whether the server answered everything. */
  async function fetchRest(user: User, days: Days, isWanted: () => boolean): Promise<boolean> {
    const upTo = readingSteps(days.period).at(-1)!
    let shownAt = 0
    const results = lists.map(async (list) => {
      const isWhole = await list.source.fetchRest(user, {
        ...days,
        isWanted,
        onPage() {
          void lookAtServerPart(user, days)
          if (Date.now() - shownAt < SHOW_EVERY_MS) return
          shownAt = Date.now()
          void list.readSince(user, upTo).then(show, () => {})
        },
      })
      await list.readSince(user, upTo)
      return isWhole
    })
    return (await Promise.all(results)).every(Boolean)
  }

  async function run(chosen: string): Promise<void> {
    const isWanted = () =>
      isShown && period() === chosen && (isAwaited || document.visibilityState !== 'hidden')
    const remarked = setTimeout(() => (isSlow.value = true), REMARKED_AFTER_MS)
    const watchdog = setTimeout(() => {
      loading.value = false
      if (ready.value || isReading) return
      if (lateText) console.warn(lateText)
      show()
    }, LONGEST_WAIT_MS)
    try {
      const user = readSignedInUser()
      const days = { period: chosen, from: fetchedFrom(chosen) }
      today.value = utcDay(Date.now())
      if (chosen !== readPeriod || lists.every(({ fetching }) => fetching.value?.isWhole)) pulls.clear()
      // What the server did not tell the last time is still missing while it is asked again.
      isSlow.value = chosen === readPeriod && hasAnswered.value === false
      await readDevice(user, chosen, isWanted)
      await lookAtServerPart(user, days)
      isFetching.value = isOnline() && Boolean(user.id) && isWanted()
      const isAnswered = isFetching.value && (await fetchRest(user, days, isWanted))
      await lookAtServerPart(user, days)
      if (isWanted()) hasAnswered.value = isAnswered
      refreshedAt.value = Date.now()
    } catch (error) {
      console.debug(`${logName} server fetch skipped:`, messageOf(error))
    } finally {
      clearTimeout(watchdog)
      clearTimeout(remarked)
      isFetching.value = isSlow.value = false
    }
  }

  /** Again when another period has been chosen meanwhile. */
  async function runAsChosen(): Promise<void> {
    const chosen = period()
    await run(chosen)
    if (isShown && chosen !== period()) return runAsChosen()
    loading.value = false
    show()
  }
  const refreshQuietly = () => (running ??= runAsChosen().finally(() => (running = null)))
  /** On the officer's wish, who sees that something happens. */
  function loadReport(): Promise<void> {
    loading.value = true
    return refreshQuietly()
  }

  useWhileShown(() => {
    isShown = true
    void refreshQuietly()
    const timer = setInterval(() => {
      if (document.visibilityState !== 'hidden') void refreshQuietly()
    }, REFRESH_MS)
    return () => {
      isShown = false
      clearInterval(timer)
    }
  })
  watch(period, () => {
    for (const { fetching } of lists) fetching.value = null
    void refreshQuietly()
  })

  const missing = computed(() =>
    missingFrom({
      period: period(),
      readUpTo: readUpTo.value,
      fetching: lists.map((list) => list.fetching.value),
      progress: progress.value,
      isFetching: isFetching.value,
      isSlow: isSlow.value,
      hasAnswered: hasAnswered.value,
    }),
  )

  /** Asks for the latest and waits for all that is on its way; false when the screen was left meanwhile. */
  async function whenWhole(): Promise<boolean> {
    isAwaited = true
    await refreshQuietly()
    isAwaited = false
    // Since they were counted, some records may have become older than the period.
    triggerRef(today)
    return isShown
  }
  return { loading, ready, refreshedAt, today, missing, loadReport, whenWhole }
}

export type ReportData = ReturnType<typeof useReportData>

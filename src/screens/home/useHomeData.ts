import { reactive, watch } from 'vue'
import { isForSignedInUser, readSignedInUser, type SessionRecord } from '@/access/session'
import { APP_CONFIG } from '@/core/appConfig'
import { HOUR_MS } from '@/core/durations'
import { listedIn, requestJson } from '@/core/http'
import { readJson, writeJson } from '@/core/storage'
import { pollWhileShown } from '@/frames/pollWhileShown'
import { useOnline } from '@/frames/useOnline'
import { momentNow } from '@/sync/alerts/alertChanges'
import { countSynced, countWaitingWork, totalWaiting, type WaitingWork } from '@/sync/waitingWork'
import { useWhileShown } from '@/ui/useWhileShown'
import type { ActivityEvent, HomeSummary, LiveCounters } from './homeFigures'

const SUMMARY = { key: 'cmd_summary_v3', ttl: 4 * HOUR_MS }
const TREND = { key: 'cmd_trend_v3', ttl: HOUR_MS }
const LIVE_EVERY_MS = 30_000
const SUMMARY_EVERY_MS = 120_000
const COUNT_EVERY_MS = 2_000

interface CacheEntry<T> {
  ts: number
  ttl: number
  d: T
  /** Whose figures these are. */
  user_id?: number
}

function readCached<T>({ key }: { key: string }): T | null {
  const entry = readJson<Partial<CacheEntry<T>> | null>(key)
  const isFresh = entry && Date.now() - Number(entry.ts) <= Number(entry.ttl)
  return isFresh && isForSignedInUser(entry) ? (entry.d ?? null) : null
}
const writeCached = ({ key, ttl }: { key: string; ttl: number }, d: unknown) =>
  writeJson(key, { ts: Date.now(), ttl, d, user_id: readSignedInUser().id })

/** The answer for the signed-in user, or null when it is for nobody any more. */
async function ask<T>(path: string) {
  const { id } = readSignedInUser()
  if (!id) return null
  const answer = await requestJson<T>(path, {
    query: { user_id: id },
    timeoutMs: APP_CONFIG.SYNC_TIMEOUT_MS,
  })
  // Somebody else may have signed in meanwhile.
  return readSignedInUser().id === id ? answer : null
}

/** Null whatever went wrong. */
async function read<T>(path: string): Promise<T | null> {
  const answer = await ask<T>(path)
  return answer?.ok && answer.body?.success === true ? (answer.body.data ?? null) : null
}

/** What the home screen shows, kept fresh while it is in front. */
export function useHomeData() {
  const online = useOnline()
  const home = reactive({
    user: readSignedInUser() as Partial<SessionRecord>,
    summary: null as HomeSummary | null,
    live: null as LiveCounters | null,
    /** When the server gave each of them. */
    toldAt: { summary: 0, live: 0 },
    series: [] as Array<{ total?: number }>,
    events: [] as ActivityEvent[],
    eventsLoadedAt: null as number | null,
    isLoading: false,
    isLoadingEvents: false,
    hasEventsFailed: false,
    /** What waits on this phone; null until it has been counted. */
    waiting: null as WaitingWork[] | null,
    /** How many of its records the server has; looked up only while others wait. */
    synced: 0,
    isOnline: online.value,
    now: Date.now(),
  })

  async function loadSummary(): Promise<void> {
    const askedAt = momentNow()
    const summary = await read<HomeSummary>('/home/summary')
    if (!summary) return
    home.summary = summary
    home.toldAt.summary = askedAt
    writeCached(SUMMARY, summary)
  }

  async function loadLive(): Promise<void> {
    const askedAt = momentNow()
    const live = await read<LiveCounters>('/home/live')
    if (!live || !home.isOnline) return
    home.live = live
    home.toldAt.live = askedAt
  }

  async function loadTrend(): Promise<void> {
    const trend = listedIn<{ total?: number }>(await ask('/dashboard/trend?days=7'), 'series')
    if (!trend) return
    home.series = trend.items
    writeCached(TREND, trend.items)
  }

  async function loadEvents(): Promise<void> {
    if (!home.isOnline) return
    home.isLoadingEvents = true
    home.hasEventsFailed = false
    const activity = listedIn<ActivityEvent>(await ask('/home/activity?limit=15'), 'events')
    if (activity) {
      home.events = activity.items
      home.eventsLoadedAt = Date.now()
    }
    home.hasEventsFailed = !activity
    home.isLoadingEvents = false
  }

  async function loadAll(): Promise<void> {
    home.isLoading = true
    home.user = readSignedInUser()
    home.summary = readCached<HomeSummary>(SUMMARY) ?? home.summary
    home.series = readCached<Array<{ total?: number }>>(TREND) ?? home.series
    if (home.isOnline) {
      await Promise.all([loadSummary(), loadLive(), loadTrend()])
      void loadEvents()
    }
    home.isLoading = false
  }

  watch(online, (isOnline) => {
    home.isOnline = isOnline
    // Counters that no longer move would pass for live ones.
    if (isOnline) void loadAll()
    else home.live = null
  })

  async function countWaiting(): Promise<void> {
    const waiting = await countWaitingWork()
    if (totalWaiting(waiting)) home.synced = await countSynced()
    home.waiting = waiting
  }
  let isLoaded = false
  useWhileShown(() => {
    home.user = readSignedInUser()
    if (!isLoaded) void loadAll()
    else if (home.isOnline) for (const load of [loadLive, loadSummary, loadEvents]) void load()
    isLoaded = true
    void countWaiting()
    const timers = [
      setInterval(() => void countWaiting(), COUNT_EVERY_MS),
      setInterval(() => (home.now = Date.now()), 1000),
    ]
    return () => timers.forEach(clearInterval)
  })
  pollWhileShown(loadLive, LIVE_EVERY_MS)
  pollWhileShown(loadSummary, SUMMARY_EVERY_MS)

  return { home, loadAll, loadEvents }
}

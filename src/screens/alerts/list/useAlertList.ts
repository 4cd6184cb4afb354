import { computed, readonly, ref, shallowRef, watch } from 'vue'
import { listedFor } from '@/access/scope'
import { readSignedInUser } from '@/access/session'
import { APP_CONFIG } from '@/core/appConfig'
import { requestJson } from '@/core/http'
import type { AlertView } from '@/db/alertTypes'
import { onSight, pollWhileShown } from '@/frames/pollWhileShown'
import { useOnline } from '@/frames/useOnline'
import { alertWithUnsent, momentNow } from '@/sync/alerts/alertChanges'
import { useWhileShown } from '@/ui/useWhileShown'
import { durationText } from '../alertWords'
import type { Extent } from '@/frames/extent'
import { ofPeriod, periodDays, type Period } from './alertList'
import { readNewestAlerts, readStoredAlerts, storeAlerts, withAge } from './storedAlerts'

const POLL_MS = 30_000
const PAGE_SIZE = 60

/** What an alert says apart from its age, which the server counts anew each time. */
const contentOf = (alert: AlertView) => JSON.stringify({ ...alert, hours_since_creation: null })

/**
 * The alerts of a period: the device's copies at once, then what the server answers. `isAtTop` tells whether
 * the officer looks at the newest ones; older pages that he reads are not taken from under him.
 */
export function useAlertList(isAtTop: () => boolean) {
  const online = useOnline()
  const alerts = shallowRef<readonly AlertView[]>([])
  /** When they were told. */
  const toldAt = ref(0)
  const period = ref<Period>('30d')
  const isLoading = ref(false)
  const isLoadingOlder = ref(false)
  const hasMore = ref(false)
  /** Off after a failed request too; then nothing is asked until the officer does something. */
  const isReachable = ref(online.value)
  let page = 1
  /** The period whose alerts the server has answered. */
  const answered = ref<Period | null>(null)
  /** How many alerts the server has; null where it was asked for more days than are shown. */
  const total = ref<number | null>(null)
  let running: { period: Period; stop: AbortController; done: Promise<void> } | null = null

  async function showStored(read: typeof readStoredAlerts): Promise<void> {
    const shown = period.value
    const stored = await read(readSignedInUser(), periodDays(shown).date_from).catch(() => [])
    if (!stored.length || period.value !== shown || answered.value === shown) return
    alerts.value = stored
    toldAt.value = momentNow()
  }

  /** An alert that says what it said before stays the same object: nothing is drawn or judged anew for it. */
  function take(items: readonly AlertView[], older: readonly AlertView[]): AlertView[] {
    const before = new Map(alerts.value.map((alert) => [alert.id, alert]))
    const changed: AlertView[] = []
    const taken = items.map((item) => {
      const held = before.get(item.id)
      if (!held || contentOf(held) !== contentOf(item)) changed.push(item)
      else if (durationText(held.hours_since_creation) === durationText(item.hours_since_creation))
        return held
      return item
    })
    const known = new Set(older.map(({ id }) => id))
    const next = [...older, ...taken.filter(({ id }) => !known.has(id))]
    const isSame =
      next.length === alerts.value.length && next.every((alert, at) => alert === alerts.value[at])
    if (!isSame) alerts.value = next
    return changed
  }

  async function fetchPage(number: number, signal: AbortSignal): Promise<void> {
    const asked = period.value
    const askedAt = momentNow()
    const user = readSignedInUser()
    const result = await requestJson('/alerts', {
      query: {
        per_page: PAGE_SIZE,
        page: number,
        ...periodDays(asked),
        user_id: user.id,
      },
      timeoutMs: APP_CONFIG.SYNC_TIMEOUT_MS,
      signal,
    })
    if (signal.aborted) return
    const listed = listedFor<AlertView>(user, result)
    isReachable.value = listed !== null
    if (!listed) return
    const { page: at = 1, pages = 1, total: all } = listed
    // A server may leave the age out.
    const items = listed.items.map((alert) => (alert.hours_since_creation == null ? withAge(alert) : alert))
    answered.value = asked
    total.value = asked === 'all' ? (all ?? null) : null
    page = number
    if (page === 1) toldAt.value = askedAt
    hasMore.value = at < pages
    const changed = take(items, number > 1 ? alerts.value : [])
    if (changed.length) await storeAlerts(changed).catch(() => {})
  }

  /** One request at a time; only a new period ends the one before. */
  async function loadPage(number = 1): Promise<void> {
    if (!readSignedInUser().id) return
    if (running?.period === period.value) return running.done
    running?.stop.abort()
    const stop = new AbortController()
    isLoading.value = true
    const done = fetchPage(number, stop.signal).finally(() => {
      if (running?.stop !== stop) return
      running = null
      isLoading.value = false
    })
    running = { period: period.value, stop, done }
    return done
  }

  async function refresh(): Promise<void> {
    if (!online.value) answered.value = null
    const request = loadPage()
    if (answered.value !== period.value) {
      hasMore.value = false
      await showStored(readNewestAlerts)
    }
    await request
    if (answered.value !== period.value) await showStored(readStoredAlerts)
  }

  async function loadOlder(): Promise<void> {
    if (isLoadingOlder.value || !hasMore.value) return
    isLoadingOlder.value = true
    await running?.done
    await loadPage(page + 1)
    isLoadingOlder.value = false
  }

  /** What is asked without the officer must not take away what he reads. */
  const mayStartAnew = () => page === 1 || isAtTop()

  watch(period, refresh)
  useWhileShown(() => {
    if (mayStartAnew()) void refresh()
  })
  watch(online, (isOnline) => {
    isReachable.value = isOnline
    if (isOnline && mayStartAnew()) void refresh()
  })
  pollWhileShown(() => {
    if (isReachable.value && !isLoading.value && mayStartAnew()) void loadPage()
  }, POLL_MS)
  // A failed request has ended that. Whoever takes the phone up again wants to know.
  onSight(() => {
    if (online.value && !isReachable.value && mayStartAnew()) void refresh()
  })

  const extent = computed<Extent>(() => {
    if (answered.value !== period.value || !isReachable.value || !online.value) return 'stored'
    return hasMore.value ? 'newest' : 'all'
  })

  return {
    alerts: computed(() =>
      ofPeriod(alerts.value, period.value).map((alert) => alertWithUnsent(alert, toldAt.value)),
    ),
    extent,
    total: readonly(total),
    period,
    isLoading: readonly(isLoading),
    isLoadingOlder: readonly(isLoadingOlder),
    hasMore: readonly(hasMore),
    isReachable: computed(() => isReachable.value && online.value),
    refresh,
    loadOlder,
  }
}

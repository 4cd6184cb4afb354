import { onMounted, onUnmounted, readonly, ref, watch } from 'vue'
import { useOnline } from '@/frames/useOnline'
import { serverClock } from '@/sync/serverTime'
import { useWhileShown } from '@/ui/useWhileShown'
import { createReferralQueue, syncSoon } from '@/frames/referrals/referralQueue'

const POLL_MS = 8000
const ON_ENTER_MS = 200
const ON_SIGHT_MS = 150

/**
 * The screen's queue, kept fresh for as long as the screen exists: while the officer fills in one case on top
 * of it, the phone still tells who arrives.
 */
export function useReferralQueue() {
  const online = useOnline()
  const queue = createReferralQueue(() => online.value)
  /** The server's time, for the ages in the list. */
  const now = ref(serverClock())

  const load = () => void queue.loadReferralQueue()
  const pullOnSight = () => {
    if (document.visibilityState === 'visible') queue.backgroundSync(ON_SIGHT_MS)
  }
  function poll(): void {
    now.value = serverClock()
    if (!queue.state.loading) queue.backgroundSync()
    syncSoon('NotificationsCenter:poll')
  }

  let timer: ReturnType<typeof setInterval> | undefined
  onMounted(() => {
    load()
    syncSoon('NotificationsCenter:onMounted')
    timer = setInterval(poll, POLL_MS)
    document.addEventListener('visibilitychange', pullOnSight)
  })
  watch(online, (isOnline) => {
    if (isOnline) load()
  })
  useWhileShown(() => {
    now.value = serverClock()
    // The first load reads the same.
    if (queue.state.loading) return
    void queue.refreshShown()
    queue.backgroundSync(ON_ENTER_MS)
    syncSoon('NotificationsCenter:viewEnter')
  })
  onUnmounted(() => {
    clearInterval(timer)
    document.removeEventListener('visibilitychange', pullOnSight)
    queue.stop()
  })

  return { queue, online, now: readonly(now) }
}

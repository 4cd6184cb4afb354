import { messageOf } from '@/core/errors'
import { isOnline } from '@/core/online'
import { loadService } from '@/plugins/platform'

type Kick = (reason: string) => void

export const POLL_MS_VISIBLE = 5000
export const POLL_MS_HIDDEN = 15_000
const START_DELAY_MS = 1500
/** A network that has just come back often needs a moment more. */
const ONLINE_DELAYS_MS = [250, 2500, 8000] as const

const kickAfterReconnect = (kick: Kick, reason: string) => {
  for (const delay of ONLINE_DELAYS_MS) setTimeout(() => kick(reason), delay)
}

function startHeartbeat(kick: Kick) {
  let timer: ReturnType<typeof setInterval> | undefined
  const restart = () => {
    clearInterval(timer)
    const isHidden = document.visibilityState === 'hidden'
    timer = setInterval(
      () => isOnline() && kick(isHidden ? 'heartbeat-hidden' : 'heartbeat-visible'),
      isHidden ? POLL_MS_HIDDEN : POLL_MS_VISIBLE,
    )
  }
  restart()
  document.addEventListener('visibilitychange', restart)
}

function followPage(kick: Kick) {
  window.addEventListener('online', () => kickAfterReconnect(kick, 'online'))
  window.addEventListener('focus', () => kick('focus'))
  window.addEventListener('pageshow', () => kick('pageshow'))
  document.addEventListener('visibilitychange', () => {
    if (document.visibilityState === 'visible') kick('visibility')
  })
}

async function followApp(kick: Kick) {
  const service = await loadService('app')
  await service?.App.addListener('appStateChange', ({ isActive }) => {
    if (isActive) kick('cap-app-active')
  })
  await service?.App.addListener('resume', () => kick('cap-resume'))
}

async function followNetwork(kick: Kick) {
  const service = await loadService('network')
  await service?.Network.addListener('networkStatusChange', ({ connected }) => {
    if (connected) kickAfterReconnect(kick, 'cap-net')
  })
}

/** Everything that wakes the engine, for the life of the page. */
export function startTriggers(kick: Kick): void {
  setTimeout(() => kick('boot'), START_DELAY_MS)
  startHeartbeat(kick)
  followPage(kick)
  for (const follow of [followApp, followNetwork])
    follow(kick).catch((error: unknown) =>
      console.debug('[SYNC-ENGINE] no native notices:', messageOf(error)),
    )
}

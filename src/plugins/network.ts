import { messageOf } from '@/core/errors'
import { isOnline } from '@/core/online'
import { emitPageEvent } from '@/core/pageEvents'
import { makePluginSandbox } from './_base'
import { CAPABILITY_KEYS } from './capabilities'
import { loadService } from './platform'

export interface NetworkState {
  connected: boolean
  connectionType: string
}
type Listener = (state: NetworkState) => void

const service = makePluginSandbox({
  name: 'network',
  importer: () => loadService('network'),
  settingsKey: CAPABILITY_KEYS.NETWORK,
  requiresNative: false,
})

const pageState = (): NetworkState => ({
  connected: isOnline(),
  connectionType: 'unknown',
})

const reported = (status: Partial<NetworkState> | null | undefined): NetworkState => ({
  connected: Boolean(status?.connected),
  connectionType: status?.connectionType || 'unknown',
})

let last = pageState()
let watch: AbortController | undefined
const listeners = new Set<Listener>()

function notify(state: NetworkState): void {
  last = state
  for (const listener of listeners) {
    try {
      listener(state)
    } catch (error) {
      console.debug('[network] listener threw:', messageOf(error))
    }
  }
  emitPageEvent('network-changed', state)
}

/** Tells whether the device's own service now reports every change until the signal. */
const followService = (signal: AbortSignal): Promise<boolean> =>
  service.run(
    async ({ Network }) => {
      const tell = (status: Partial<NetworkState>) => {
        if (!signal.aborted) notify(reported(status))
      }
      const registration = await Network.addListener('networkStatusChange', tell)
      const remove = () => void registration?.remove?.().catch(() => {})
      try {
        tell(await Network.getStatus())
      } catch (error) {
        // The page's own signals take over; with both, every change would be told twice.
        remove()
        throw error
      }
      if (signal.aborted) remove()
      else signal.addEventListener('abort', remove, { once: true })
      return Boolean(registration?.remove)
    },
    { fallback: false },
  )

function followPage(signal: AbortSignal): void {
  try {
    const online = () => notify({ connected: true, connectionType: 'unknown' })
    const offline = () => notify({ connected: false, connectionType: 'none' })
    window.addEventListener('online', online, { signal })
    window.addEventListener('offline', offline, { signal })
    notify(last)
  } catch (error) {
    console.debug('[network] web fallback failed:', messageOf(error))
  }
}

/** Watches the connection until `stop`; a second call changes nothing. */
export async function start(): Promise<void> {
  if (watch) return
  watch = new AbortController()
  const { signal } = watch
  const isFollowed = await followService(signal)
  if (!isFollowed && !signal.aborted) followPage(signal)
}

export function stop(): void {
  watch?.abort()
  watch = undefined
}

/** Asks anew; the last known state stays as it is. */
export async function getStatus(): Promise<NetworkState> {
  const status = await service.run(({ Network }) => Network.getStatus())
  return typeof status?.connected === 'boolean' ? reported(status) : pageState()
}

export const lastKnown = (): NetworkState => last

/** Tells the last known state at once, then every change until the returned function is called. */
export function subscribe(listener: Listener): () => void {
  listeners.add(listener)
  try {
    listener(last)
  } catch {
    // It hears of the next change all the same.
  }
  return () => {
    listeners.delete(listener)
  }
}

// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { replaceService } from '@/plugins/platform'
import { startTriggers } from './triggers'

type Notice = (state: Record<string, unknown>) => void
const notices = new Map<string, Notice>()
const addListener = (name: string, listener: Notice) => notices.set(name, listener)
const kicks: string[] = []
let restoreServices: (() => void)[] = []

const kicksWithin = async (ms: number) => {
  kicks.length = 0
  await vi.advanceTimersByTimeAsync(ms)
  return [...kicks]
}
const show = (state: DocumentVisibilityState) => {
  vi.spyOn(document, 'visibilityState', 'get').mockReturnValue(state)
  document.dispatchEvent(new Event('visibilitychange'))
}

beforeEach(() => {
  vi.useFakeTimers()
  restoreServices = [
    replaceService('app', async () => ({ App: { addListener } }) as never),
    replaceService('network', async () => ({ Network: { addListener } }) as never),
  ]
})
afterEach(() => {
  restoreServices.forEach((restore) => restore())
  vi.useRealTimers()
})

it('wakes the engine when there may be something to do', async () => {
  startTriggers((reason) => kicks.push(reason))
  expect(await kicksWithin(5000)).toEqual(['boot', 'heartbeat-visible'])

  show('hidden')
  expect(await kicksWithin(15_000)).toEqual(['heartbeat-hidden'])
  kicks.length = 0
  show('visible')
  window.dispatchEvent(new Event('focus'))
  notices.get('appStateChange')!({ isActive: false })
  notices.get('resume')!({})
  expect(kicks).toEqual(['visibility', 'focus', 'cap-resume'])

  window.dispatchEvent(new Event('online'))
  notices.get('networkStatusChange')!({ connected: false })
  expect(await kicksWithin(8000)).toEqual(['online', 'online', 'heartbeat-visible', 'online'])

  vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false)
  expect(await kicksWithin(20_000)).toEqual([])
})

// @vitest-environment happy-dom
import { beforeEach, expect, it, vi } from 'vitest'

type Status = { connected?: boolean; connectionType?: string }

/**
 * Stands in for the device service. The set of listeners is exposed so that a case can count the
 * registrations left, and `emit` plays a change of the connection.
 */
function fakeNetwork(getStatus: () => Promise<Status>) {
  const listeners = new Set<(status: Status) => void>()
  return {
    listeners,
    emit: (status: Status) => listeners.forEach((listener) => listener(status)),
    getStatus,
    addListener: async (_: string, listener: (status: Status) => void) => {
      listeners.add(listener)
      return { remove: async () => void listeners.delete(listener) }
    },
  }
}

async function load(service: ReturnType<typeof fakeNetwork>) {
  // The watch, the last state and the subscribers live in the module itself, so each case needs a
  // new instance of it.
  vi.resetModules()
  const { replaceService } = await import('./platform')
  replaceService('network', async () => ({ Network: service as never }))
  const network = await import('./network')
  const told: Status[] = []
  // Subscribing tells the last known state at once, so `told` holds one entry before anything has
  // started.
  network.subscribe((state) => told.push(state))
  return { network, told }
}

const goes = (event: 'online' | 'offline') => window.dispatchEvent(new Event(event))

beforeEach(() => {
  localStorage.clear()
  vi.spyOn(console, 'debug').mockImplementation(() => {})
})

it('follows the device service from start to stop, once however often it is started', async () => {
  const service = fakeNetwork(async () => ({ connected: true, connectionType: 'wifi' }))
  const { network, told } = await load(service)
  // The second call finds a watch already in place and returns, hence a single registration.
  await Promise.all([network.start(), network.start()])
  service.emit({ connected: false })
  // A report without `connected` reads as not connected, even though it names a connection type.
  service.emit({ connectionType: 'cellular' })
  expect(told).toEqual([
    { connected: true, connectionType: 'unknown' },
    { connected: true, connectionType: 'wifi' },
    { connected: false, connectionType: 'unknown' },
    { connected: false, connectionType: 'cellular' },
  ])
  network.stop()
  expect(service.listeners.size).toBe(0)
  await network.start()
  expect(service.listeners.size).toBe(1)
})

it('leaves no listener behind when it is stopped while it starts', async () => {
  const service = fakeNetwork(async () => ({ connected: false }))
  const { network, told } = await load(service)
  const started = network.start()
  // Stops while the service is still being reached. The status that comes later is not passed on,
  // and the late registration is removed as soon as it exists.
  network.stop()
  await started
  expect([service.listeners.size, told.length]).toEqual([0, 1])
})

it.each([
  ['is switched off', '0', async () => ({ connected: false })],
  ['fails after it began to report', '1', () => Promise.reject(new Error('no status'))],
])('takes the page signals when the service %s, and tells each change once', async (_, stored, getStatus) => {
  localStorage.setItem('cap.network_plugin.enabled', stored)
  const service = fakeNetwork(getStatus)
  const { network, told } = await load(service)
  await network.start()
  // Drops the states told on subscribing and when the page's signals took over, leaving only the
  // changes below.
  told.length = 0
  // Must reach nobody: the type 'none' in the first expected entry shows that the page's offline
  // signal told it, as the service's report would read 'unknown'.
  service.emit({ connected: false })
  goes('offline')
  goes('online')
  expect(told).toEqual([
    { connected: false, connectionType: 'none' },
    { connected: true, connectionType: 'unknown' },
  ])
  expect(await network.getStatus()).toEqual({ connected: true, connectionType: 'unknown' })
  network.stop()
  goes('offline')
  // The abort took the page listeners away, so the state from the last online signal stands.
  expect(network.lastKnown().connected).toBe(true)
})

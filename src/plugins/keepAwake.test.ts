// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, it, vi } from 'vitest'

let calls: string[]

async function load() {
  vi.resetModules()
  const { replacePlatform, replaceService } = await import('./platform')
  // Each call takes 50 ms and is noted only when it finishes, so the next one can arrive while it
  // is still under way.
  const answers = (name: string) => async () => {
    await new Promise((resolve) => setTimeout(resolve, 50))
    calls.push(name)
  }
  replacePlatform(() => 'android')
  replaceService('keepAwake', async () => ({
    KeepAwake: { keepAwake: answers('awake'), allowSleep: answers('sleep') },
  }))
  return import('./keepAwake')
}

beforeEach(() => {
  localStorage.clear()
  calls = []
  vi.useFakeTimers()
})
afterEach(() => {
  vi.useRealTimers()
})

it.each([
  ['left while the hold is still being answered', ['activate', 'deactivate'], false],
  ['left and entered again at once', ['activate', 'deactivate', 'activate'], true],
] as const)('ends as the last call wants it: a view %s', async (_, steps, isHeld) => {
  const keepAwake = await load()
  // The steps are started without awaiting them, which makes them overlap. With two steps the hold
  // finishes at 50 ms and the release follows it, so 'sleep' comes last.
  for (const step of steps) void keepAwake[step]()
  await vi.advanceTimersByTimeAsync(1000)
  expect(keepAwake.isActive()).toBe(isHeld)
  expect(calls.at(-1)).toBe(isHeld ? 'awake' : 'sleep')
})

it('lets go by itself half an hour after the first call', async () => {
  const keepAwake = await load()
  void keepAwake.activate()
  await vi.advanceTimersByTimeAsync(20 * 60_000)
  // Finds the screen already held, so it answers true without calling the service or moving the
  // timer. The release stays due about 30 minutes after the first call, inside the 31 that pass
  // here, and not at 50.
  expect(await keepAwake.activate()).toBe(true)
  await vi.advanceTimersByTimeAsync(11 * 60_000)
  expect(keepAwake.isActive()).toBe(false)
  expect(calls).toEqual(['awake', 'sleep'])
})

it('frees its mark without the service when its switch went off', async () => {
  const keepAwake = await load()
  void keepAwake.activate()
  await vi.advanceTimersByTimeAsync(100)
  localStorage.setItem('cap.keepawake.enabled', '0')
  // With the switch off the sandbox answers with the fallback: true for letting go, false for
  // holding. The mark is cleared although 'sleep' is never called.
  expect(await keepAwake.deactivate()).toBe(true)
  expect([keepAwake.isActive(), await keepAwake.activate()]).toEqual([false, false])
  expect(calls).toEqual(['awake'])
})

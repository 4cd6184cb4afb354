import { AsyncResource } from 'node:async_hooks'
import { vi } from 'vitest'

const waitATurn = globalThis.setImmediate

/**
 * Has everything that follows take place in a time of its own: nothing waits for the clock, and whatever waits for a
 * timer has its turn in the order of the timers. So a day takes seconds, and goes the same way each time. To be ended
 * with `vi.useRealTimers()`.
 */
export function beginOwnTime(): void {
  vi.useFakeTimers({
    toFake: [
      'Date',
      'performance',
      'setTimeout',
      'clearTimeout',
      'setInterval',
      'clearInterval',
      'setImmediate',
    ],
  })
  for (const name of ['setTimeout', 'setInterval', 'setImmediate'] as const) {
    const begin = globalThis[name] as (work: () => void, ...rest: unknown[]) => unknown
    /** What a timer begins goes on for whoever has set it. `AsyncResource.bind` would take half of a test's time. */
    function bound(work: () => void, ...rest: unknown[]): unknown {
      const setter = new AsyncResource(name)
      return begin((...given: []) => setter.runInAsyncScope(work, undefined, ...given), ...rest)
    }
    Object.assign(globalThis, { [name]: bound })
  }
}

let standstill: Promise<unknown> = Promise.resolve()

/** Does what takes the machine's own time, and nothing else goes on meanwhile. */
export function atStandstill<T>(work: () => Promise<T>): Promise<T> {
  const done = work()
  standstill = Promise.allSettled([standstill, done])
  return done
}

/** Lets the time pass until the work is done. */
export async function passTime<T>(work: Promise<T>): Promise<T> {
  const progress = { isDone: false }
  const end = () => void (progress.isDone = true)
  work.then(end, end)
  while (!progress.isDone) {
    let seen
    do {
      seen = standstill
      await seen
      // What follows from it has its turn before time goes on.
      await new Promise((resolve) => waitATurn(resolve))
    } while (seen !== standstill)
    vi.advanceTimersToNextTimer()
  }
  return work
}

/*
 * Counts failures in reactive state and opens at the fourth without a success in between. While it
 * is open, a ticker works out each second how much of the 60 seconds is left and closes the
 * circuit when none is. The state only informs: nothing here holds back a call, so callers have to
 * read `open` themselves. `stop` ends the ticker and leaves the state as it is.
 */
import { reactive } from 'vue'
import type { EventLog } from './eventLog'

const FAILURES_BEFORE_OPEN = 4
const OPEN_MS = 60_000
const TICK_MS = 1000

/** Keeps the officer from asking a server again and again that does not answer. */
export function createCircuitBreaker(log: EventLog) {
  const state = reactive({ failures: 0, open: false, openedAt: null as number | null, secondsLeft: 0 })
  let ticker: ReturnType<typeof setInterval> | undefined

  function close(): void {
    clearInterval(ticker)
    Object.assign(state, { failures: 0, open: false, openedAt: null, secondsLeft: 0 })
  }
  function reset(): void {
    close()
    log.add('info', 'circuit', 'Circuit reset manually')
  }
  function tick(): void {
    // Measured from the clock rather than by counting ticks, so a late timer does not stretch the
    // wait.
    const left = OPEN_MS - (Date.now() - state.openedAt!)
    state.secondsLeft = Math.ceil(Math.max(0, left) / 1000)
    if (left <= 0) reset()
  }
  function fail(): void {
    state.failures += 1
    // Failures while open still count, but neither restart the 60 seconds nor start a second
    // ticker.
    if (state.open || state.failures < FAILURES_BEFORE_OPEN) return
    Object.assign(state, { open: true, openedAt: Date.now() })
    log.add('error', 'circuit', `Circuit OPENED after ${state.failures} consecutive failures`)
    // Fills in the 60 seconds at once; otherwise 0 would show until the first interval ends.
    tick()
    ticker = setInterval(tick, TICK_MS)
  }

  return { state, fail, succeed: close, reset, stop: () => clearInterval(ticker) }
}

export type CircuitBreaker = ReturnType<typeof createCircuitBreaker>

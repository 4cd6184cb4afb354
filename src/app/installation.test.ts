// @vitest-environment happy-dom
import { beforeEach, expect, it, vi } from 'vitest'
import { dismissAndroidHint, dismissIosInstallHint, installHint } from './installation'

const DAY = 24 * 60 * 60_000
const browser = (userAgent: string, maxTouchPoints = 0) =>
  vi.stubGlobal('navigator', { userAgent, maxTouchPoints, onLine: true })

beforeEach(() => localStorage.clear())

it.each([
  ['Mozilla/5.0 (iPhone; CPU iPhone OS 18_0)', 5, 'ios'],
  ['Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15)', 5, 'ios'],
  ['Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15)', 0, 'android'],
  ['Mozilla/5.0 (Linux; Android 14)', 5, 'android'],
])('offers %s (%i touch points) the %s installation', (agent, touchPoints, hint) => {
  browser(agent, touchPoints)
  expect(installHint()).toBe(hint)
})

it('rests the Android hint for two weeks and the iPhone hint for good', () => {
  browser('Linux; Android 14')
  vi.useFakeTimers({ now: Date.parse('2026-03-01T08:00:00Z') })
  dismissAndroidHint()
  vi.advanceTimersByTime(13 * DAY)
  expect(installHint()).toBeNull()
  vi.advanceTimersByTime(2 * DAY)
  expect(installHint()).toBe('android')
  vi.useRealTimers()

  browser('iPhone')
  dismissIosInstallHint()
  expect(installHint()).toBeNull()
})

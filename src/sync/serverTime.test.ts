import { afterEach, expect, it, vi } from 'vitest'
import { HOUR_MS } from '@/core/durations'
import { latestNow, serverClock, serverNow, timeOnServer } from './serverTime'

afterEach(() => void vi.unstubAllGlobals())

it.each([
  ['90000', 90_000],
  ['-31536000000', -31_536_000_000],
  ['1e300', 0],
  ['soon', 0],
  [null, 0],
])('takes a recorded difference of %s as %i ms', (recorded, skew) => {
  vi.stubGlobal('localStorage', { getItem: () => recorded })
  expect(Math.abs(serverClock() - Date.now() - skew)).toBeLessThan(1000)
  expect(serverNow()).toMatch(/^20\d\d-/)
})

it('knows the time of a server that hides its clock by the latest change that it lists', () => {
  expect(timeOnServer([{ updated_at: '2026-03-10T12:00:00.000Z' }, {}])).toBe('2026-03-10 12:00:00')
  expect(timeOnServer([{ updated_at: null }, {}])).toBeNull()
})

it('takes nothing for still to come that has happened by a phone which is hours ahead', () => {
  vi.stubGlobal('localStorage', { getItem: () => String(-5 * HOUR_MS) })
  expect(latestNow().getTime()).toBeGreaterThan(Date.now())
})

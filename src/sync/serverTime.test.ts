import { afterEach, expect, it, vi } from 'vitest'
import { serverClock, serverNow } from './serverTime'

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

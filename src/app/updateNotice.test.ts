// @vitest-environment happy-dom
import { beforeEach, expect, it, vi } from 'vitest'
import { updateState } from '@/services/updates/updateState'
import { updateNotice, useDismissal } from './updateNotice'

/**
 * A copy from before the first test. `updateState` is one shared object that the tests change in
 * place, so each test starts by writing these values back.
 */
const atRest = { ...updateState }
const HOUR = 3_600_000

beforeEach(() => {
  localStorage.clear()
  Object.assign(updateState, atRest, { isNative: true, currentBundle: { version: '1.0' } })
})

// Rows with several conditions settle which one wins: a failure outranks a finished download, and
// outside a native app even a finished download gives no notice.
it.each([
  [{ lastResult: 'failed', isDownloaded: true }, 'Update failed', 'Retry'],
  [
    { latestKnown: { version: '1.1' }, isDownloaded: true },
    'Version 1.1 downloaded. Tap to apply.',
    'Apply now',
  ],
  [
    { latestKnown: { version: '1.0', breaking: true }, lastResult: 'breaking' },
    'Please install the latest APK',
    null,
  ],
  [{ latestKnown: { version: '1.1' }, isDownloading: true, downloadPct: 41 }, 'Downloading 41%', null],
  [{ latestKnown: { version: '1.1' } }, 'Version 1.1 found', null],
  [{ latestKnown: { version: '1.0' }, lastResult: 'available' }, null, null],
  [{ isNative: false, isDownloaded: true }, null, null],
])('for %j tells "%s"', (state, text, button) => {
  Object.assign(updateState, state)
  const notice = updateNotice()
  if (text === null) expect(notice).toBeNull()
  else expect(`${notice?.title} ${notice?.message}`).toContain(text)
  expect(notice?.button?.label ?? null).toBe(button)
})

it('rests for a day after a dismissal, or until there is news', () => {
  vi.useFakeTimers()
  useDismissal().dismiss()
  vi.advanceTimersByTime(23 * HOUR)
  // A second instance knows of the dismissal only through the stored time, as after a restart.
  const { isDismissed } = useDismissal()
  expect(isDismissed.value).toBe(true)
  updateState.lastResult = 'failed'
  expect(isDismissed.value).toBe(false)
  // Now 25 hours have passed, so a new instance finds the stored dismissal expired. The reset
  // above had changed only its own instance's ref.
  vi.advanceTimersByTime(2 * HOUR)
  expect(useDismissal().isDismissed.value).toBe(false)
  vi.useRealTimers()
})

// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createApp, defineComponent, type App } from 'vue'
import type { SessionRecord } from '@/access/session'
import { emitPageEvent } from '@/core/pageEvents'
import { clearPin, enrollPin } from '@/plugins/biometric'
import { setSignedInUser } from '../signedInUser'
import { appLock, closeLock, lockAtStart, pinForgotten, useAppLock } from './appLock'

const MINUTE = 60_000
let frame: App
let hidden = false

const turn = (isHidden: boolean) => {
  hidden = isHidden
  document.dispatchEvent(new Event('visibilitychange'))
}

/** Puts the application away and takes it up again after so many minutes. */
function leaveFor(minutes: number) {
  turn(true)
  vi.setSystemTime(Date.now() + minutes * MINUTE)
  turn(false)
}

beforeEach(async () => {
  localStorage.clear()
  localStorage.setItem('cap.applock.enabled', '1')
  await enrollPin('123456')
  vi.useFakeTimers()
  vi.spyOn(document, 'hidden', 'get').mockImplementation(() => hidden)
  setSignedInUser({ id: 7 } as SessionRecord)
  frame = createApp(defineComponent({ setup: useAppLock, render: () => null }))
  frame.mount(document.createElement('div'))
})
afterEach(() => {
  frame.unmount()
  closeLock()
  vi.useRealTimers()
})

it.each([
  [null, 4, false],
  [null, 5, true],
  ['1', 1, true],
  ['30', 29, false],
  ['0', 4, false],
  ['soon', 5, true],
  [null, -60, true],
])('with %j minutes allowed, locks after %i in the background: %s', (allowed, minutes, locks) => {
  if (allowed !== null) localStorage.setItem('cap.autolock.minutes', allowed)
  leaveFor(minutes)
  expect(appLock).toEqual({ open: locks, forceSetup: false })
})

it('locks at every start, and asks for a PIN where there is none', () => {
  lockAtStart()
  expect(appLock).toEqual({ open: true, forceSetup: false })
  closeLock()
  clearPin()
  leaveFor(0)
  expect(appLock).toEqual({ open: true, forceSetup: true })
})

it('does not lock while the switch is off', () => {
  localStorage.setItem('cap.applock.enabled', '0')
  lockAtStart()
  leaveFor(60)
  expect(appLock.open).toBe(false)
})

it('taps change the storage so seldom that the browser takes what else is in it to the disk at once', () => {
  const notes = new Set<string | null>()
  for (let second = 0; second < 600; second += 1) {
    vi.setSystemTime(Date.now() + 1000)
    window.dispatchEvent(new Event('pointerdown'))
    notes.add(localStorage.getItem('app.lock.last_active_at'))
  }
  expect(notes.size).toBeLessThan(6)
})

it('asks for the old PIN when a change of PIN was left lying', () => {
  emitPageEvent('app-lock-request-setup')
  expect(appLock.forceSetup).toBe(true)
  leaveFor(10)
  expect(appLock).toEqual({ open: true, forceSetup: false })
})

it('covers the records until a forgotten PIN has led to the sign-in', () => {
  const reload = vi.spyOn(location, 'reload').mockImplementation(() => {})
  sessionStorage.setItem('AUTH_DATA', '{}')
  lockAtStart()
  pinForgotten()
  expect([sessionStorage.getItem('AUTH_DATA'), localStorage.getItem('app.lock.pin_hash')]).toEqual([
    null,
    null,
  ])
  expect(appLock.open).toBe(true)
  expect(reload).toHaveBeenCalledOnce()
})

it('ends in a sign-in when another tab took the PIN of a locked one', () => {
  const reload = vi.spyOn(location, 'reload').mockImplementation(() => {})
  sessionStorage.setItem('AUTH_DATA', '{}')
  lockAtStart()
  clearPin()
  leaveFor(0)
  expect([sessionStorage.getItem('AUTH_DATA'), appLock.forceSetup]).toEqual([null, false])
  expect(reload).toHaveBeenCalledOnce()
})

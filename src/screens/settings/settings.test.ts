// @vitest-environment happy-dom
import { ref } from 'vue'
import { beforeEach, describe, expect, it, vi } from 'vitest'
import type { useOtaUpdate } from '@/services/updates/otaUpdate'
import { clearCachedFigures } from './localData'
import { readPreferences, savePreferences } from './notificationPreferences'
import { lastCheckText, pendingLine, updateStatus } from './settingsWords'

beforeEach(() => {
  localStorage.clear()
  sessionStorage.clear()
})

it.each([
  [0, true, 'All records synced'],
  [1, true, '1 record pending sync'],
  [3, true, '3 records pending sync'],
  [0, false, 'Offline · all records on device'],
  [1, false, 'Offline · 1 record waiting'],
  [3, false, 'Offline · 3 records waiting'],
])('%i waiting, online %s: %s', (count, isOnline, line) => {
  expect(pendingLine(count, isOnline)).toBe(line)
})

it.each([
  [59, 'Just now'],
  [60, '1 min ago'],
  [90 * 60, '1 h ago'],
])('a check %i s ago was %s', (seconds, text) => {
  const now = Date.parse('2026-03-01T12:00:00Z')
  expect(lastCheckText(new Date(now - seconds * 1000).toISOString(), now)).toBe(text)
})

it.each([
  [{ isNative: false, isChecking: true }, 'Not native (web preview)'],
  [{ isApplying: true, isDownloading: true }, 'Applying…'],
  [{ lastResult: 'breaking' }, 'Native app upgrade required'],
  [{}, 'Idle'],
])('with %o the updates stand at: %s', (state, text) => {
  const all = { isNative: true, isApplying: false, isDownloading: false, isChecking: false, lastResult: null }
  const refs = Object.entries({ ...all, ...state }).map(([name, value]) => [name, ref(value)])
  expect(updateStatus(Object.fromEntries(refs) as ReturnType<typeof useOtaUpdate>).text).toBe(text)
})

describe('how an officer hears of alerts', () => {
  const wanted = { sms: true, email: false, sms_number: '+990 1', email_address: 'a@b' }

  it.each([
    ['signed in and online', 7, true, 1],
    ['offline', 7, false, 0],
    ['without a user', undefined, true, 0],
  ])('is kept here, and told to the server when %s', (_, id, isOnline, requests) => {
    const send = vi.spyOn(globalThis, 'fetch').mockResolvedValue(new Response('{}'))
    vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(isOnline)
    sessionStorage.setItem('AUTH_DATA', JSON.stringify({ id }))
    savePreferences(wanted)
    expect(readPreferences()).toEqual(wanted)
    expect(localStorage.getItem('alert_notif_prefs_v1')).toBe(JSON.stringify(wanted))
    expect(send).toHaveBeenCalledTimes(requests)
    if (requests)
      expect(JSON.parse(String(send.mock.calls[0]![1]!.body))).toEqual({ in_app: true, ...wanted })
  })

  it('is told to the server also where this device is full', () => {
    const send = vi.spyOn(globalThis, 'fetch').mockResolvedValue(new Response('{}'))
    sessionStorage.setItem('AUTH_DATA', '{"id":7}')
    vi.stubGlobal('localStorage', {})
    expect(savePreferences(wanted)).toBe(false)
    vi.unstubAllGlobals()
    expect(send).toHaveBeenCalledOnce()
  })

  it('is nothing that the next officer finds, or sends as his own', () => {
    vi.spyOn(globalThis, 'fetch').mockResolvedValue(new Response('{}'))
    const signIn = (id: number) => sessionStorage.setItem('AUTH_DATA', JSON.stringify({ id }))
    signIn(7)
    savePreferences(wanted)
    signIn(8)
    expect(readPreferences()).toMatchObject({ sms: false, sms_number: '' })
    savePreferences(readPreferences())
    signIn(7)
    expect(readPreferences()).toEqual(wanted)
  })

  it.each(['{', 'null', '"x"'])('starts anew where %s is stored', (stored) => {
    localStorage.setItem('alert_notif_prefs_v1', stored)
    expect(readPreferences()).toEqual({ sms: false, email: true, sms_number: '', email_address: '' })
  })
})

it('clears figures, and nothing that an officer set', () => {
  const kept = ['haptics.enabled', 'alert_notif_prefs_v1', 'qt_poe_device_id', 'qt_pr_last_server_sync']
  for (const key of [...kept, 'cmd_summary_v3', 'qb_nq_last_sync']) localStorage.setItem(key, '1')
  clearCachedFigures()
  expect(Object.keys(localStorage).sort()).toEqual(kept.sort())
})

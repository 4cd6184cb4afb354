// @vitest-environment happy-dom
import { beforeEach, expect, it, vi } from 'vitest'
import { onPageEvent } from '@/core/pageEvents'

/**
 * Each load runs the module's one-time voice step again, over whatever local storage holds at that
 * moment.
 */
const load = () => {
  vi.resetModules()
  return import('./capabilities')
}

beforeEach(() => localStorage.clear())

// A null in the second column means nothing is stored, so the default answers; an empty text is a
// stored value and reads as off. For the minutes, getValue turns '10' into 10 but leaves '10.0'
// alone, because String(10) is not '10.0'. An unknown key counts as on, yet has no value.
it.each([
  ['cap.barcode.enabled', null, true, true],
  ['cap.applock.enabled', null, false, false],
  ['cap.mrz.enabled', null, true, true],
  ['cap.bcbp.enabled', null, false, false],
  ['cap.bcbp.enabled', 'true', true, true],
  ['cap.barcode.enabled', 'yes', false, false],
  ['cap.barcode.enabled', '', false, false],
  ['cap.autolock.minutes', null, 5, 5],
  ['cap.autolock.minutes', '10', '10', 10],
  ['cap.autolock.minutes', '10.0', '10.0', '10.0'],
  ['cap.tour.seen_version', null, '', ''],
  ['cap.unknown', null, true, undefined],
])('reads %s stored as %j', async (key, stored, enabled, value) => {
  const { isEnabled, getValue } = await load()
  if (stored !== null) localStorage.setItem(key, stored)
  expect([isEnabled(key), getValue(key)]).toEqual([enabled, value])
})

it('tells every listener and the page the value as it was passed, whatever fails on the way', async () => {
  const { setEnabled, subscribe } = await load()
  vi.spyOn(console, 'debug').mockImplementation(() => {})
  const told: unknown[] = []
  const stopPage = onPageEvent('capability-changed', (detail) => told.push(detail))
  // Subscribed before the working listener, so that one is reached only if the exception is
  // caught.
  subscribe('cap.bcbp.enabled', () => {
    throw new Error('faulty screen')
  })
  const stop = subscribe('cap.bcbp.enabled', (value) => told.push(value))

  setEnabled('cap.bcbp.enabled', 0)
  expect(localStorage.getItem('cap.bcbp.enabled')).toBe('0')
  stop()
  // The write now fails, but the page is still told. The listener was stopped before, which is why
  // true appears only once in the result.
  vi.stubGlobal('localStorage', undefined)
  setEnabled('cap.bcbp.enabled', true)
  vi.unstubAllGlobals()
  stopPage()

  expect(told).toEqual([0, { key: 'cap.bcbp.enabled', value: 0 }, { key: 'cap.bcbp.enabled', value: true }])
})

it('turns dictation off once and then leaves it to the officer', async () => {
  localStorage.setItem('cap.voice.enabled', '1')
  const first = await load()
  expect(first.isEnabled('cap.voice.enabled')).toBe(false)
  first.setEnabled('cap.voice.enabled', true)
  // This load finds the mark left by the first one and keeps the officer's choice.
  expect((await load()).isEnabled('cap.voice.enabled')).toBe(true)
})

it('holds every accelerator back while the master switch is off', async () => {
  const { isTavrinFeatureOn, setEnabled } = await load()
  setEnabled('cap.bcbp.enabled', true)
  expect(isTavrinFeatureOn('cap.bcbp.enabled')).toBe(true)
  // The accelerator's own switch stays stored as on; only the combined answer changes.
  setEnabled('cap.tavrin.master.enabled', false)
  expect(isTavrinFeatureOn('cap.bcbp.enabled')).toBe(false)
})

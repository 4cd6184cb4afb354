// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { makePluginSandbox } from './_base'
import { CAPABILITY_KEYS } from './capabilities'
import { replacePlatform } from './platform'

const MINUTE = 60_000
const fails = () => {
  throw new Error('service failed')
}
let restorePlatform = () => {}

beforeEach(() => {
  localStorage.clear()
  vi.spyOn(console, 'debug').mockImplementation(() => {})
  vi.useFakeTimers({ now: 1_000_000 })
  restorePlatform = replacePlatform(() => 'android')
})
afterEach(() => {
  restorePlatform()
  vi.useRealTimers()
})

const scanner = () =>
  makePluginSandbox({
    name: 'scanner',
    importer: () => ({ scan: () => 'code' }),
    settingsKey: CAPABILITY_KEYS.BARCODE,
    tavrin: true,
  })

it('pauses a service for ten minutes after ten failures without a success between them', async () => {
  const sandbox = scanner()
  const failTimes = async (times: number) => {
    for (let n = 0; n < times; n++) expect(await sandbox.run(fails, { fallback: 'none' })).toBe('none')
  }
  await failTimes(9)
  await sandbox.run((module) => module.scan())
  await failTimes(9)
  expect(sandbox.breakerState()).toEqual({ tripped: false, resumesAt: null })
  await failTimes(1)
  const resumesAt = Date.now() + 10 * MINUTE
  expect(sandbox.breakerState()).toEqual({ tripped: true, resumesAt })

  const operation = vi.fn(() => 'code')
  expect(await sandbox.run(operation, { bypassGate: true })).toBeUndefined()
  expect(operation).not.toHaveBeenCalled()
  vi.setSystemTime(resumesAt)
  expect(await sandbox.run(operation)).toBe('code')
  expect(sandbox.breakerState()).toEqual({ tripped: false, resumesAt })
})

it.each([
  ['its own switch is off', CAPABILITY_KEYS.BARCODE, '0'],
  ['the master switch is off', CAPABILITY_KEYS.TAVRIN_MASTER, '0'],
  ['downloads are frozen', CAPABILITY_KEYS.TAVRIN_FROZEN, 'true'],
])('refuses while %s, from one call to the next', async (_, key, stored) => {
  const sandbox = scanner()
  localStorage.setItem(key, stored)
  expect(await sandbox.run((module) => module.scan(), { fallback: 'none' })).toBe('none')
  expect(await sandbox.isAvailable()).toBe(false)
  expect(await sandbox.run((module) => module.scan(), { bypassGate: true })).toBe('code')
  localStorage.removeItem(key)
  expect(await sandbox.run((module) => module.scan())).toBe('code')
})

it('reaches only services with a browser form outside the native shell', async () => {
  restorePlatform()
  restorePlatform = replacePlatform(() => 'electron')
  expect(await scanner().run((module) => module.scan(), { bypassGate: true })).toBeUndefined()
  const anywhere = makePluginSandbox({ name: 'anywhere', importer: () => ({}), requiresNative: false })
  expect(await anywhere.run(() => 'code')).toBe('code')
  expect(await anywhere.run(() => 'code', { requireNative: true })).toBeUndefined()
})

it('loads a service once, and a failed load stays failed', async () => {
  const importer = vi.fn(async () => null)
  const sandbox = makePluginSandbox({ name: 'missing', importer })
  await Promise.all([sandbox.run(() => 1), sandbox.run(() => 1)])
  expect(await sandbox.isAvailable()).toBe(false)
  expect(importer).toHaveBeenCalledOnce()
  expect(sandbox.breakerState().tripped).toBe(false)
})

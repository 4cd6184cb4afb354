// @vitest-environment happy-dom
import { beforeEach, expect, it, vi } from 'vitest'
import type { UpdaterPlugin } from '@/plugins/deviceServices'

const STORED = 'ql_poe_ota_v1'
const stored = () => JSON.parse(localStorage.getItem(STORED) ?? '{}')

/** A fresh page in the native shell, with an updater that answers as told. */
async function startPage(answers: Partial<Record<keyof UpdaterPlugin, unknown>> = {}, platform = 'android') {
  vi.resetModules()
  vi.stubEnv('VITE_UPDATE_SERVER', 'https://updates.example')
  const listeners = new Map<string, (detail: unknown) => void>()
  const answer = (name: keyof UpdaterPlugin) =>
    vi.fn(async () => {
      if (answers[name] instanceof Error) throw answers[name]
      return answers[name]
    })
  const CapacitorUpdater = {
    notifyAppReady: answer('notifyAppReady'),
    current: answer('current'),
    list: answer('list'),
    getDeviceId: answer('getDeviceId'),
    getPluginVersion: answer('getPluginVersion'),
    getChannel: answer('getChannel'),
    getLatest: answer('getLatest'),
    reload: answer('reload'),
    addListener: vi.fn(async (event: string, listener: (detail: unknown) => void) => {
      listeners.set(event, listener)
      return { remove: async () => {} }
    }),
  }
  const { replacePlatform, replaceService } = await import('@/plugins/platform')
  replacePlatform(() => platform)
  replaceService('updater', async () => ({ CapacitorUpdater: CapacitorUpdater as unknown as UpdaterPlugin }))
  replaceService('network', async () => null)
  replaceService('app', async () => null)
  const { startOtaUpdates, useOtaUpdate } = await import('./otaUpdate')
  startOtaUpdates()
  const ota = useOtaUpdate()
  await ota.init()
  return {
    ota,
    updater: CapacitorUpdater,
    emit: (event: string, detail?: unknown) => listeners.get(event)!(detail),
  }
}

beforeEach(() => {
  localStorage.clear()
  vi.useFakeTimers()
  vi.spyOn(console, 'debug').mockImplementation(() => {})
  return () => void vi.useRealTimers()
})

it('takes a bundle from its announcement to its start', async () => {
  const running = { bundle: { id: 'builtin' } }
  const { ota, updater, emit } = await startPage({ current: running, list: { bundles: [] } })
  expect(ota.currentBundle.value).toEqual({ version: 'builtin', status: 'success', downloaded: null })
  expect(await ota.applyDownloadedNow()).toEqual({ ok: false, reason: 'nothing_to_apply' })

  emit('updateAvailable', { bundle: { version: '1.2.0', checksum: 'c' } })
  expect(ota.updateAvailable.value).toBe(true)
  emit('download', { percent: 41 })
  expect([ota.isDownloading.value, ota.downloadPct.value]).toEqual([true, 41])
  emit('downloadComplete', { bundle: { version: '1.2.0' } })
  expect([ota.isDownloading.value, ota.downloaded.value]).toEqual([false, true])

  updater.list.mockResolvedValue({ bundles: [{ id: 'x', version: '1.2.0', status: 'pending' }] })
  expect(await ota.applyDownloadedNow()).toEqual({ ok: true })
  expect(updater.reload).toHaveBeenCalledOnce()

  const next = await startPage({ current: { bundle: { id: 'x', version: '1.2.0' } }, list: {} })
  expect(next.ota.lastResult.value).toBe('applied')
  expect([next.ota.downloaded.value, next.ota.updateAvailable.value]).toEqual([false, false])
})

it.each([
  [{ kind: 'up_to_date', url: 'u' }, true, 'no_new', null],
  [{ error: 'no_new_version_available', message: 'm' }, true, 'no_new', null],
  [{ kind: 'blocked', message: 'Paused' }, true, 'blocked', 'Paused'],
  [{ url: 'u', version: '2.0.0' }, true, 'available', null],
  [{ error: 'bad_app', message: 'Unknown app' }, true, 'failed', 'Unknown app'],
  [undefined, true, 'no_new', null],
  [new Error('No New Version available'), true, 'no_new', null],
  [new Error('socket closed'), false, 'failed', 'socket closed'],
])('reads the check answer %j', async (getLatest, ok, result, error) => {
  const { ota } = await startPage({ getLatest })
  expect((await ota.checkNow()).ok).toBe(ok)
  expect([ota.lastResult.value, ota.lastError.value, ota.isChecking.value]).toEqual([result, error, false])
  expect(stored().lastResult).toBe(result)
})

it('ends a check that the updater never answers', async () => {
  const { ota, updater } = await startPage()
  updater.getLatest.mockReturnValue(new Promise(() => {}))
  const check = ota.checkNow()
  await vi.advanceTimersByTimeAsync(60_000)
  expect(await check).toMatchObject({ ok: false, reason: 'transport' })
  expect([ota.isChecking.value, ota.lastResult.value]).toEqual([false, 'failed'])
})

it('shares one request between checks and stays quiet without a network', async () => {
  const { ota, updater } = await startPage()
  const online = vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false)
  await vi.advanceTimersByTimeAsync(6_000)
  expect(updater.getLatest).not.toHaveBeenCalled()
  online.mockReturnValue(true)
  await Promise.all([ota.checkNow(), ota.checkNow()])
  expect(updater.getLatest).toHaveBeenCalledOnce()
})

it('does not announce an old bundle after an update from the store', async () => {
  const { ota, emit } = await startPage({ current: { bundle: { version: '3.0.0' } } })
  emit('updateAvailable', { bundle: { version: '2.9.0' } })
  emit('noNeedUpdate')
  expect(ota.updateAvailable.value).toBe(false)
})

it('takes only a failure of another version for a failed download', async () => {
  const { ota, emit } = await startPage({ current: { bundle: { version: '1.0.0' } } })
  emit('downloadFailed', { version: '1.0.0' })
  expect(ota.lastResult.value).toBeNull()
  emit('downloadFailed', {})
  expect(ota.lastError.value).toBe('Download failed for v?')
})

it('starts with what is usable of a damaged store', async () => {
  localStorage.setItem(
    STORED,
    '{"currentBundle":"1.0","lastCheckAt":"2026-03-01T08:00:00Z","isDownloaded":"yes"}',
  )
  const { ota } = await startPage({}, 'web')
  expect([ota.currentBundle.value, ota.lastCheckAt.value, ota.downloaded.value]).toEqual([
    null,
    '2026-03-01T08:00:00Z',
    false,
  ])
  const before = localStorage.getItem(STORED)
  expect(await ota.checkNow()).toEqual({ ok: false, reason: 'unsupported' })
  expect(localStorage.getItem(STORED)).toBe(before)
})

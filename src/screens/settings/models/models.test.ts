// @vitest-environment happy-dom
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { emitPageEvent, onPageEvent } from '@/core/pageEvents'
import type { InstallResult } from '@/plugins/mlkitInstaller'

const { installModule, tavrinInfo } = vi.hoisted(() => ({ installModule: vi.fn(), tavrinInfo: vi.fn() }))
vi.mock('@/plugins/mlkitInstaller', () => ({ installModule }))
vi.mock('@/ui/toast', () => ({ tavrinInfo }))

const SMALL = 'face-embedding-facenet'
const LARGE = 'translate-en-fr'
const KEY = 'tavrin.modelState.v1'

let manager: typeof import('./downloads') & typeof import('./modelStates')

async function openPage(): Promise<void> {
  vi.resetModules()
  manager = { ...(await import('./downloads')), ...(await import('./modelStates')) }
}
const state = (id = SMALL) => manager.modelState(id)

/** An installer that answers when the test says so. */
function slowInstaller() {
  let answer!: (result: InstallResult) => void
  installModule.mockImplementationOnce(() => new Promise((resolve) => (answer = resolve)))
  return (result: InstallResult) => {
    answer(result)
    return vi.advanceTimersByTimeAsync(0)
  }
}

beforeEach(async () => {
  localStorage.clear()
  vi.useFakeTimers()
  installModule.mockReset().mockResolvedValue({ ok: true })
  vi.stubGlobal('navigator', { onLine: true })
  await openPage()
})
afterEach(() => {
  manager.disposeAll()
  vi.useRealTimers()
})

it('tries again after longer and longer pauses, and gives up after the sixth failure', async () => {
  installModule.mockResolvedValue({ ok: false, reason: 'network' })
  await manager.runDownload(SMALL)
  for (const minutes of [0.5, 2, 10, 30, 120]) {
    const attempts = installModule.mock.calls.length
    await vi.advanceTimersByTimeAsync(minutes * 60_000 - 1)
    expect(installModule).toHaveBeenCalledTimes(attempts)
    await vi.advanceTimersByTimeAsync(1)
    expect(installModule).toHaveBeenCalledTimes(attempts + 1)
  }
  expect(state()).toMatchObject({ status: 'error', lastError: 'max-retries', retryCount: 6 })
  await vi.advanceTimersByTimeAsync(24 * 3_600_000)
  expect(installModule).toHaveBeenCalledTimes(6)

  installModule.mockResolvedValue({ ok: true })
  manager.retryModel(SMALL)
  await vi.advanceTimersByTimeAsync(0)
  expect(state()).toMatchObject({ status: 'ready', retryCount: 0, lastError: null })
})

it.each(['install-timeout', 'unknown-downloader:x'])('does not try again after %s', async (reason) => {
  installModule.mockResolvedValue({ ok: false, reason })
  await manager.runDownload(SMALL)
  await vi.advanceTimersByTimeAsync(24 * 3_600_000)
  expect(installModule).toHaveBeenCalledOnce()
  expect(state()).toMatchObject({ status: 'error', lastError: reason })
})

it.each([
  ['cap.tavrin.master.enabled', '0', 'tavrin-master-off'],
  ['cap.tavrin.downloads.frozen', '1', 'downloads-frozen'],
])('starts nothing while %s is %s', async (key, value, reason) => {
  localStorage.setItem(key, value)
  expect(await manager.ensureModel(SMALL)).toEqual({ ok: false, reason })
  expect(state().lastError).toBeNull()
  manager.resumeDownload(SMALL)
  expect(state()).toMatchObject({ status: 'missing', lastError: reason })
  expect(installModule).not.toHaveBeenCalled()
})

it('knows what this version of the application cannot install', async () => {
  expect(await manager.ensureModel('mrz-latin')).toEqual({ ok: false, reason: 'module-not-bundled' })
  expect(state('mrz-latin').status).toBe('missing')
})

describe('an answer of the installer that comes too late', () => {
  it('is dropped after a pause', async () => {
    const answer = slowInstaller()
    void manager.runDownload(SMALL)
    manager.pauseDownload(SMALL)
    expect(state()).toMatchObject({ status: 'queued', lastError: 'paused' })
    manager.resumeDownload(SMALL)
    await answer({ ok: true })
    expect(state()).toMatchObject({ status: 'missing', lastError: 'cancelled' })
    expect(installModule).toHaveBeenCalledOnce()
  })

  it('leaves the download alone that the officer has started since', async () => {
    const first = slowInstaller()
    void manager.runDownload(SMALL)
    manager.disposeAll()
    const second = slowInstaller()
    void manager.runDownload(SMALL)
    await first({ ok: false, reason: 'network' })
    expect(state().status).toBe('downloading')
    await second({ ok: true })
    expect(state().status).toBe('ready')
  })
})

describe('on a cellular connection', () => {
  beforeEach(() => vi.stubGlobal('navigator', { onLine: true, connection: { effectiveType: '4g' } }))

  it('a small model comes without a question', async () => {
    await manager.runDownload(SMALL)
    expect(state().status).toBe('ready')
  })

  it('a large one waits for Wi-Fi when nobody answers', async () => {
    const download = manager.runDownload(LARGE)
    await vi.advanceTimersByTimeAsync(30_000)
    await download
    expect(state(LARGE)).toMatchObject({ status: 'queued', lastError: 'waiting-for-wifi' })
    expect(tavrinInfo).toHaveBeenCalledWith('Translate English <-> French queued — waiting for Wi-Fi')
  })

  it.each([
    [{ id: LARGE, response: 'cellular-ok' }, 'ready', null],
    [{ response: 'wifi-only' }, 'queued', 'waiting-for-wifi'],
    ['cellular-ok', 'ready', null],
  ])('a large one waits for the answer %o', async (response, status, lastError) => {
    const asked = vi.fn()
    const stop = onPageEvent('tavrin-model-confirm-needed', asked)
    const download = manager.runDownload(LARGE)
    expect(asked).toHaveBeenCalledWith({ id: LARGE, sizeMb: 30 })
    emitPageEvent('tavrin-model-confirm-response', { id: SMALL, response: 'wifi-only' })
    emitPageEvent('tavrin-model-confirm-response', response)
    await download
    expect(state(LARGE)).toMatchObject({ status, lastError })
    stop()
  })
})

it('finds the states again, but no download that the page took with it', async () => {
  await manager.runDownload(SMALL)
  void slowInstaller()
  void manager.runDownload('smart-reply')
  const stored = JSON.parse(localStorage.getItem(KEY)!)
  localStorage.setItem(KEY, JSON.stringify({ ...stored, gone: { status: 'ready' } }))
  await openPage()
  expect(state().status).toBe('ready')
  expect(state('smart-reply')).toMatchObject({ status: 'missing', progressPct: 0 })
  expect(manager.listModels().map(({ id }) => id)).not.toContain('gone')
})

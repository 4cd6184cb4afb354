/*
 * Runs the installer against a fake device service on a fake clock. The loader names the platform
 * and supplies the `install` behaviour; the fake service keeps its progress listeners in a set, so
 * a case can send events through `tell` and afterwards count the listeners left. The cases cover
 * the answer for each kind of downloader, the reason given for each kind of failure, the filtering
 * of progress events, and the played-through install of the web platform.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'

type Progress = (event: object) => void

/**
 * The reset gives each case a fresh installer, whose cached service would otherwise be the one of
 * an earlier case. The platform module must be imported after the reset, so that the replacements
 * land in the same instance that the installer then imports.
 */
async function load(platform: string, install: (tell: Progress) => Promise<unknown>) {
  vi.resetModules()
  const { replacePlatform, replaceService } = await import('./platform')
  const listeners = new Set<Progress>()
  replacePlatform(() => platform)
  replaceService('moduleInstall', async () => ({
    ModuleInstall: {
      install: () => install((event) => listeners.forEach((listener) => listener(event))),
      isAvailable: async () => ({ ok: true, available: true }),
      addListener: async (_, listener) => {
        listeners.add(listener)
        return { remove: async () => void listeners.delete(listener) }
      },
    },
  }))
  return { ...(await import('./mlkitInstaller')), listeners }
}

beforeEach(() => {
  vi.useFakeTimers()
  vi.spyOn(console, 'debug').mockImplementation(() => {})
})
afterEach(() => {
  vi.useRealTimers()
})

it.each([
  ['local-asset', { ok: true, alreadyInstalled: true }, true],
  ['mlkit-translate', { ok: false, reason: 'module-not-bundled' }, false],
  ['bogus-kind', { ok: false, reason: 'unknown-downloader:bogus-kind' }, false],
  [undefined, { ok: false, reason: 'unknown-downloader:' }, false],
  ['test-fixture', { ok: true, alreadyInstalled: false }, true],
])('answers for the downloader %s on a phone', async (downloader, result, available) => {
  const { installModule, isModuleAvailable } = await load('android', async () => ({ ok: true }))
  expect(await installModule('model', { downloader })).toEqual(result)
  expect(await isModuleAvailable('model', { downloader })).toBe(available)
})

it.each([
  ['no space', async () => ({ ok: false, reason: 'no space' })],
  ['install-failed', async () => ({ ok: false })],
  ['malformed-plugin-response', async () => 'done'],
  ['install-error', () => Promise.reject(new Error('gone'))],
  ['install-timeout', () => new Promise(() => {})],
])('tells a failed install as %s', async (reason, install) => {
  const { installModule, listeners } = await load('android', install)
  const answer = installModule('model', { downloader: 'test-fixture', onProgress: () => {} })
  // Exactly the installer's limit of five minutes. The clock has to move before the answer is
  // awaited, since the install that never settles ends only by that timer.
  await vi.advanceTimersByTimeAsync(300_000)
  expect(await answer).toEqual({ ok: false, reason })
  // However the install ended, its progress listener must be gone.
  expect(listeners.size).toBe(0)
})

it('reports the progress of its own module only', async () => {
  const { installModule } = await load('ios', async (tell) => {
    tell({ moduleId: 'another', bytesSoFar: 1, bytesTotal: 2 })
    tell({ moduleId: '__test_install_fixture', bytesSoFar: 1, bytesTotal: 3 })
    // An event without numbers is still reported, as zeros, and the percentage does not become
    // NaN.
    tell({ moduleId: '__test_install_fixture' })
    return { ok: true }
  })
  const seen: object[] = []
  await installModule('model', { downloader: 'test-fixture', onProgress: (progress) => seen.push(progress) })
  expect(seen).toEqual([
    { bytesSoFar: 1, bytesTotal: 3, progressPct: 33 },
    { bytesSoFar: 0, bytesTotal: 0, progressPct: 0 },
  ])
})

it('plays an install through outside a phone', async () => {
  const { installModule } = await load('web', async () => ({ ok: false }))
  const seen: number[] = []
  const answer = installModule('model', { onProgress: ({ progressPct }) => seen.push(progressPct) })
  // Five of the six steps of 500 ms: the first reports 166,667 of 1,000,000 bytes, thus 17
  // percent. The sixth falls at 3000 ms, and only then does the answer come.
  await vi.advanceTimersByTimeAsync(2500)
  expect(seen).toEqual([17, 33, 50, 67, 83])
  await vi.advanceTimersByTimeAsync(500)
  expect(await answer).toEqual({ ok: true })
  expect(await installModule('')).toEqual({ ok: false, reason: 'invalid-module-id' })
})

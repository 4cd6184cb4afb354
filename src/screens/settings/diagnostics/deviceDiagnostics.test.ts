// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { replacePlatform, replaceService } from '@/plugins/platform'
import {
  DIAGNOSTIC_SUITES,
  diagnosticReport,
  runAllDiagnostics,
  runDiagnosticSuite,
  suiteOverallStatus,
} from './diagnosticRun'
import { call, pass, runProbes, type TestStatus } from './probe'

beforeEach(() => {
  localStorage.clear()
  vi.useFakeTimers()
  vi.spyOn(console, 'debug').mockImplementation(() => {})
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

it.each([
  ['', 'skip'],
  ['pass pass warn', 'partial'],
  ['pass skip', 'pass'],
  ['skip skip', 'skip'],
  ['fail skip', 'fail'],
  ['fail pass', 'partial'],
  ['fail warn', 'partial'],
])('tests that end in "%s" make a suite that is %s', (statuses, overall) => {
  const tests = statuses.split(' ').filter(Boolean) as TestStatus[]
  expect(suiteOverallStatus(tests.map((status) => ({ status })))).toBe(overall)
})

it('finds in a browser what works there, and leaves the PIN where it is', async () => {
  const lock = { 'app.lock.pin_hash': 'h', 'app.lock.pin_salt': 's', 'app.lock.bio_ok': '1' }
  for (const [key, value] of Object.entries(lock)) localStorage.setItem(key, value)
  const storage = localStorage
  const setItem = vi.fn((key: string, text: string) => storage.setItem(key, text))
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => storage.getItem(key),
    removeItem: (key: string) => storage.removeItem(key),
    setItem,
  })
  const told: string[] = []
  const running = runAllDiagnostics(({ id }) => {
    told.push(id)
    throw new Error('the screen is gone')
  })
  const over = vi.fn()
  void running.then(over)
  while (!over.mock.calls.length) {
    await vi.dynamicImportSettled()
    await vi.advanceTimersByTimeAsync(100)
  }
  const run = await running

  expect(told).toEqual(DIAGNOSTIC_SUITES.map(([id]) => id))
  const notPassed = run.suites.flatMap(({ id, tests }) =>
    tests.filter(({ status }) => status !== 'pass').map((test) => `${id}/${test.id} ${test.status}`),
  )
  expect(notPassed).toEqual([
    'env/platform warn',
    'biometric/hw-probe warn',
    'localnotifs/has-permission warn',
    'barcode/issupported skip',
    'mlkit/unknown-downloader fail',
    'bcbp/camera skip',
  ])
  expect({ ...storage }).toMatchObject(lock)
  const written = setItem.mock.calls.map(([key]) => key)
  expect(written).toContain('__diag_ls_probe__')
  expect(written.filter((key) => key in lock)).toEqual([])
  expect(JSON.parse(diagnosticReport(run)).counts).toMatchObject({ warn: 3, fail: 1, skip: 2 })
})

it('does not wait for a service that never answers', async () => {
  const probe = {
    id: 'silent',
    name: 'Silent',
    check: async () => (await call('scan()', () => new Promise(() => {})), pass('')),
    otherwise: 'scan() threw.',
  }
  const running = runProbes([probe])
  await vi.advanceTimersByTimeAsync(4000)
  expect(await running).toMatchObject([
    { status: 'fail', detail: 'scan() threw.', error: { message: 'scan() timed out after 4000ms' } },
  ])
})

it('reports a suite that breaks down as one failed test', async () => {
  const suite = await runDiagnosticSuite(['x', 'X', () => Promise.reject(new TypeError('no module'))])
  expect(suite).toMatchObject({
    overall: 'fail',
    summary: 'Plugin is not functional in this environment.',
    tests: [{ id: 'suite-init', error: { name: 'TypeError', message: 'no module' } }],
  })
})

it('names the shell that lacks the network plugin', async () => {
  const undo = [replacePlatform(() => 'android'), replaceService('network', async () => null)]
  const network = DIAGNOSTIC_SUITES.find(([id]) => id === 'network')!
  const { tests } = await runDiagnosticSuite(network)
  undo.forEach((back) => back())
  expect(tests.map(({ id, status }) => `${id} ${status}`)).toEqual([
    'import-pkg fail',
    'wrapper-getstatus pass',
    'subscribe pass',
  ])
})

import { loadService } from '@/plugins/platform'
import { isPhone } from './environmentSuites'
import {
  answersYesOrNo,
  call,
  fail,
  pass,
  probeModule,
  runProbes,
  skip,
  warn,
  withDiagnosticTimeout,
  type Probe,
  type TestResult,
} from './probe'

const RESYNCHRONISE = 'Run "npm run native" and build the phone application again.'
const HAPTIC_MS = 2000

export const haptics = (): Promise<TestResult[]> =>
  probeModule(
    {
      load: () => import('@/plugins/haptics'),
      needs: 'hapticLight',
      offers: 'hapticLight / hapticSuccess / hapticError',
    },
    ({ hapticLight, hapticsEnabled }) => [
      {
        id: 'flag',
        name: 'Honours the haptics.enabled flag',
        check() {
          const on: unknown = hapticsEnabled()
          return typeof on === 'boolean'
            ? pass(`hapticsEnabled()=${on}`)
            : fail('hapticsEnabled() did not return a boolean.')
        },
        otherwise: 'Threw reading flag.',
      },
      {
        id: 'non-throwing',
        name: 'hapticLight() never throws',
        async check() {
          await call('hapticLight', hapticLight, HAPTIC_MS)
          return pass('Returned without throwing.')
        },
        otherwise: 'hapticLight() threw — should be a no-op when unavailable.',
      },
    ],
  )

const networkPackage: Probe = {
  id: 'import-pkg',
  name: 'Native network plugin loads',
  async check() {
    const module = await withDiagnosticTimeout('import', () => loadService('network'))
    return module?.Network
      ? pass('Module + Network export present.')
      : fail('Network export missing.', RESYNCHRONISE)
  },
  otherwise: 'Could not import.',
  hint: 'Package may not be installed.',
}

const networkWrapper = () => import('@/plugins/network')

export const network = (): Promise<TestResult[]> =>
  runProbes([
    networkPackage,
    {
      id: 'wrapper-getstatus',
      name: 'Wrapper getStatus() returns a status',
      async check() {
        const status = await call('getStatus', async () => (await networkWrapper()).getStatus())
        return typeof status?.connected === 'boolean'
          ? pass(`connected=${status.connected}, type=${status.connectionType || 'unknown'}`)
          : fail('Wrapper returned an unexpected shape.', 'See getStatus() of the network wrapper.')
      },
      otherwise: 'Wrapper getStatus() threw or timed out.',
    },
    {
      id: 'subscribe',
      name: 'subscribe() fires immediately and returns an unsubscribe fn',
      async check() {
        const { subscribe } = await networkWrapper()
        let hasFired = false
        const stop: unknown = subscribe(() => (hasFired = true))
        if (typeof stop === 'function') stop()
        if (!hasFired)
          return fail(
            'Listener was not fired immediately on subscribe.',
            'subscribe() should sync-fire with lastStatus.',
          )
        return typeof stop === 'function'
          ? pass('Listener fired and unsubscribe is a function.')
          : fail('subscribe() did not return an unsubscribe function.')
      },
      otherwise: 'subscribe() threw.',
    },
  ])

export const keepAwake = (): Promise<TestResult[]> =>
  probeModule(
    { load: () => import('@/plugins/keepAwake'), needs: 'activate', offers: 'activate / deactivate' },
    ({ isActive, isAvailable }) => [
      {
        id: 'initial-state',
        name: 'Reports inactive at start',
        check: () =>
          isActive()
            ? warn(
                'isActive()=true — another part of the app already activated keep-awake. The probe will not toggle to avoid disturbing it.',
              )
            : pass('isActive()=false (expected on a fresh probe).'),
        otherwise: 'isActive() threw.',
      },
      answersYesOrNo('isavailable', 'Wrapper isAvailable() resolves', 'isAvailable()', isAvailable),
    ],
  )

export const localNotifications = (): Promise<TestResult[]> =>
  probeModule(
    {
      load: () => import('@/plugins/localNotifications'),
      needs: 'hasPermission',
      offers: 'hasPermission / requestPermission / schedule',
    },
    ({ hasPermission, listPending }) => [
      {
        id: 'has-permission',
        name: 'hasPermission() resolves',
        async check() {
          const isGranted: unknown = await call('hasPermission', hasPermission)
          if (typeof isGranted !== 'boolean') return fail('Returned non-boolean.')
          if (isGranted) return pass('Permission is granted.')
          return warn(
            'Permission not granted.',
            isPhone()
              ? 'Tap "Capabilities & help" → toggle reminders, then accept the OS prompt.'
              : 'On web this is expected.',
          )
        },
        otherwise: 'hasPermission() threw.',
      },
      {
        id: 'list-pending',
        name: 'listPending() returns an array',
        async check() {
          const pending: unknown = await call('listPending', listPending)
          return Array.isArray(pending)
            ? pass(`Pending count: ${pending.length}`)
            : fail('listPending() did not return an array.')
        },
        otherwise: 'listPending() threw.',
      },
    ],
  )

export const share = (): Promise<TestResult[]> =>
  probeModule(
    { load: () => import('@/plugins/share'), needs: 'sharePdf', offers: 'sharePdf / isAvailable' },
    ({ isAvailable }) => [
      answersYesOrNo('isavailable', 'isAvailable() resolves', 'isAvailable()', isAvailable),
      {
        id: 'blob-arraybuffer',
        name: 'A PDF in memory can be read back',
        async check() {
          const file = new Blob([new Uint8Array([1, 2, 3])], { type: 'application/pdf' })
          if (typeof file.arrayBuffer !== 'function')
            return fail(
              'Blobs cannot be read back.',
              'The web view is too old: sharing falls back to a download or does nothing.',
            )
          const { byteLength } = await file.arrayBuffer()
          return byteLength === 3
            ? pass('All 3 bytes came back.')
            : fail(`${byteLength} of 3 bytes came back.`)
        },
      },
      {
        id: 'createobjecturl',
        name: 'A PDF in memory can be downloaded',
        check: () =>
          typeof URL.createObjectURL === 'function'
            ? pass('URL.createObjectURL is there.')
            : warn('The download fallback would fail.', 'Check the version of the web view.'),
        otherwise: 'Probe threw.',
      },
    ],
  )

export const barcode = (): Promise<TestResult[]> =>
  probeModule(
    {
      load: () => import('@/plugins/barcode'),
      needs: 'scanOnce',
      offers: 'scanOnce / requestPermissions / isSupported',
    },
    ({ isAvailable, isSupported }) => [
      answersYesOrNo('isavailable', 'Wrapper isAvailable()', 'isAvailable()', isAvailable),
      {
        id: 'issupported',
        name: 'isSupported() probes the device',
        async check() {
          const supported = await call('isSupported', isSupported)
          if (!isPhone()) return skip('Non-native — scanner cannot run here.')
          return supported
            ? pass('Device reports barcode scanning supported.')
            : warn('Device reports unsupported.', 'Camera hardware or Play Services missing.')
        },
        otherwise: 'isSupported() threw.',
      },
    ],
  )

export const modelInstaller = (): Promise<TestResult[]> =>
  probeModule(
    {
      load: () => import('@/plugins/mlkitInstaller'),
      needs: 'installModule',
      offers: 'installModule / isModuleAvailable',
    },
    ({ installModule }) => [
      {
        id: 'invalid-id',
        name: 'Rejects invalid module id without throwing',
        async check() {
          const result = await call('installModule', () => installModule(undefined as never))
          return !result.ok && result.reason === 'invalid-module-id'
            ? pass('Returned the documented invalid-module-id error.')
            : fail(`Unexpected result: ${JSON.stringify(result)}`)
        },
        otherwise: 'Threw on invalid id — should never throw.',
      },
      {
        id: 'local-asset',
        name: 'Local-asset downloader resolves ok without native call',
        async check() {
          const install = () => installModule('face-embedding-facenet', { downloader: 'local-asset' })
          const result = await call('installModule', install)
          return result.ok
            ? pass('Local-asset path returns ok=true.')
            : fail(`Unexpected: ${JSON.stringify(result)}`)
        },
      },
      {
        id: 'unknown-downloader',
        name: 'Surfaces unknown-downloader:* reason',
        async check() {
          const result = await call('installModule', () =>
            installModule('whatever', { downloader: 'bogus-kind' }),
          )
          return !result.ok && result.reason.startsWith('unknown-downloader:')
            ? pass(`Reason='${result.reason}'`)
            : fail(`Expected unknown-downloader:* fail, got ${JSON.stringify(result)}`)
        },
      },
    ],
  )

export const boardingPass = (): Promise<TestResult[]> =>
  probeModule(
    { load: () => import('@/services/bcbpScan'), needs: 'scanBoardingPass', offers: 'scanBoardingPass' },
    () => [
      {
        id: 'parser-import',
        name: 'BCBP parser reachable',
        async check() {
          const { parseBCBP } = await import('@/services/bcbp')
          return typeof parseBCBP === 'function'
            ? pass('The module bcbp has its parser.')
            : fail('parseBCBP missing.')
        },
        otherwise: 'The module bcbp could not be loaded.',
      },
      ...(isPhone()
        ? []
        : [
            {
              id: 'camera',
              name: 'Camera surface',
              check: () => skip('Non-native — camera not testable on web.'),
            },
          ]),
    ],
  )

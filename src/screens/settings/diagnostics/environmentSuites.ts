/*
 * Checks the ground the app stands on: the native bridge, local storage, IndexedDB, the browser's
 * online flag, the sandbox factory and the capability switches. The environment suite hands its
 * checks straight to runProbes, while the other two load a module through probeModule first and
 * build their checks from its exports. A check here may simply throw, because the probe runner
 * turns that into a failed result with the 'otherwise' text. platformName and isPhone also serve
 * other files, so they answer even when the bridge throws.
 */
import { readText, removeKey, writeText } from '@/core/storage'
import { nativePlatform } from '@/plugins/platform'
import { fail, pass, probeModule, runProbes, warn, type TestResult } from './probe'

const STORAGE_KEY = '__diag_ls_probe__'
const RESYNCHRONISE = 'Run "npm run native" and build the phone application again.'

/** "unknown" when the bridge itself does not answer. */
export function platformName(): string {
  try {
    return nativePlatform()
  } catch {
    return 'unknown'
  }
}
/**
 * A bridge that throws gives 'unknown', which is not in the list, so such a device is treated as
 * not being a phone.
 */
export const isPhone = (): boolean => ['android', 'ios'].includes(platformName())

function checkPlatform() {
  const platform = platformName()
  if (platform === 'unknown') return warn('Platform reported as "unknown".', 'On the web, this is normal.')
  return isPhone()
    ? pass(`Native platform: ${platform}`)
    : warn(
        `Non-native (${platform}) — native plugins will fall back or no-op.`,
        'Open the app on Android/iOS to test the native paths.',
      )
}

function checkStorage() {
  // The current time makes the text differ from run to run, so a value left behind by an earlier
  // run doesn't pass for this one.
  const written = String(Date.now())
  const isStored = writeText(STORAGE_KEY, written)
  const read = readText(STORAGE_KEY)
  // Removed before either verdict is reached, so a failed probe cleans up as well.
  removeKey(STORAGE_KEY)
  if (!isStored) return fail('Local storage is not available.', 'Capability flags + auth session need this.')
  return read === written
    ? pass('Read-back matches.')
    : fail(`Read-back mismatch: wrote '${written}', got '${read}'.`)
}

export const environment = (): Promise<TestResult[]> =>
  runProbes([
    {
      id: 'cap-present',
      name: 'Native bridge answers',
      // Calls nativePlatform directly: platformName would swallow the throw, and this probe could
      // then never fail.
      check: () => pass(`The native bridge names the platform: ${nativePlatform()}`),
      otherwise: 'The native bridge does not answer.',
      hint: RESYNCHRONISE,
    },
    { id: 'platform', name: 'Platform detection', check: checkPlatform },
    { id: 'localstorage', name: 'Local storage write / read', check: checkStorage },
    {
      id: 'indexeddb',
      name: 'Database (IndexedDB)',
      // Looks only at whether open is a function; no database is opened.
      check: () =>
        typeof indexedDB?.open === 'function'
          ? pass('The database can be opened.')
          : fail('The database facility is missing.', 'Offline-first storage will not work.'),
    },
    {
      id: 'navigator-online',
      name: "Browser's online flag",
      // The type is what counts, so a device that is offline still passes, with online=false in
      // the detail.
      check: () =>
        typeof navigator.onLine === 'boolean'
          ? pass(`online=${navigator.onLine}`)
          : warn(
              'The browser has no online flag.',
              'In Android web views the native network plugin is the authority.',
            ),
    },
  ])

export const sandbox = (): Promise<TestResult[]> =>
  probeModule(
    {
      id: 'import-base',
      name: 'Sandbox factory imports cleanly',
      load: () => import('@/plugins/_base'),
      needs: 'makePluginSandbox',
      offers: 'makePluginSandbox is',
    },
    ({ makePluginSandbox }) => [
      {
        id: 'breaker-shape',
        name: 'Sandbox exposes breaker state',
        // Builds a sandbox around an empty module that needs no native side, so the result depends
        // on the factory and not on a plugin.
        check() {
          const probe = makePluginSandbox({
            name: 'diag-probe',
            importer: () => ({}),
            requiresNative: false,
          })
          // Typed as unknown so that the check below tests what really comes back instead of
          // relying on the declared type.
          const { tripped }: { tripped: unknown } = probe.breakerState()
          return typeof tripped === 'boolean'
            ? pass(`breakerState() shape ok (tripped=${tripped})`)
            : fail('breakerState() returned unexpected shape.')
        },
        otherwise: 'Sandbox construction or breakerState failed.',
      },
    ],
  )

export const capabilities = (): Promise<TestResult[]> =>
  probeModule(
    {
      id: 'import',
      name: 'Capability switches import',
      load: () => import('@/plugins/capabilities'),
      needs: 'isEnabled',
      offers: 'CAPABILITY_KEYS + isEnabled',
      lacking: 'Expected exports missing.',
    },
    ({ CAPABILITY_KEYS, TAVRIN_KEYS, isEnabled }) => [
      {
        id: 'tavrin-master',
        name: 'Tavrin master flag readable',
        check() {
          // A switch that is off passes too; only an answer other than true or false fails.
          const on: unknown = isEnabled(CAPABILITY_KEYS.TAVRIN_MASTER)
          return typeof on === 'boolean' ? pass(`TAVRIN_MASTER=${on}`) : fail('Did not return a boolean.')
        },
      },
      {
        id: 'tavrin-keys',
        name: 'Per-feature tavrin keys snapshot',
        check() {
          const on = TAVRIN_KEYS.filter((key) => isEnabled(key))
          return pass(on.length ? `On: ${on.join(', ')}` : 'No per-feature tavrin keys are on.')
        },
        otherwise: 'Threw enumerating TAVRIN_KEYS.',
      },
    ],
  )

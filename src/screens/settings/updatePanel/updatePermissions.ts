/*
 * Checks what the device offers for updates and gives one row for each check, whose ok is true,
 * false or still null. A single table holds the label, the note and the check of every row. The
 * rows can be had from it without running anything, which gives the panel something to show until
 * the real answers have all arrived, in the same order.
 */
import { readText, removeKey, writeText } from '@/core/storage'
import { isNative, loadService, type ServiceName } from '@/plugins/platform'
import { useOtaUpdate } from '@/services/updates/otaUpdate'

export interface Permission {
  label: string
  /** Null while it is not known. */
  ok: boolean | null
  note: string
}

const STORAGE_KEY = 'odp_perm_test'

const isLoaded = (name: ServiceName) => async () => (await loadService(name)) !== null

async function isOnline(): Promise<boolean> {
  try {
    const service = await loadService('network')
    // Without the plugin the service is null, so this line throws and the browser's own word is
    // taken instead.
    return (await service!.Network.getStatus()).connected
  } catch {
    return navigator.onLine
  }
}

function isStorageWritable(): boolean {
  const isWritten = writeText(STORAGE_KEY, '1') && readText(STORAGE_KEY) === '1'
  // The key is removed first, even after a failed write, so that no test value stays behind.
  // Writing, reading back and removing must all succeed.
  return removeKey(STORAGE_KEY) && isWritten
}

const CHECKS: readonly [label: string, note: string, check: () => boolean | Promise<boolean>][] = [
  ['Native platform', 'Required for all OTA operations', isNative],
  ['Network (online)', 'Required for server poll and download', isOnline],
  ['Updater plugin loaded', 'Plugin must be installed in the APK', isLoaded('updater')],
  ['Plugin initialised', 'init() must complete before check/apply', () => useOtaUpdate().pluginReady.value],
  ['File-system plugin available', 'Required for file-system audit', isLoaded('filesystem')],
  ['Network plugin available', 'Required for connectivity check', isLoaded('network')],
  ['Share plugin available', 'Required for diagnostics export share sheet', isLoaded('share')],
  ['Local storage writable', 'Required for OTA state persistence', isStorageWritable],
  [
    'Clipboard available',
    'Required for copy-to-clipboard actions',
    () => typeof navigator.clipboard?.writeText === 'function',
  ],
]

export const unknownPermissions = (): Permission[] =>
  CHECKS.map(([label, note]) => ({ label, note, ok: null }))

/** What of all that updates need is there on this device. */
export const checkPermissions = (): Promise<Permission[]> =>
  Promise.all(
    CHECKS.map(async ([label, note, check]) => {
      try {
        return { label, note, ok: Boolean(await check()) }
      } catch {
        // A check that throws counts as not available. If the error got out, Promise.all would
        // reject and every other row would be lost with it.
        return { label, note, ok: false }
      }
    }),
  )

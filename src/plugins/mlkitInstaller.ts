/*
 * Decides from a model's downloader whether its module is already there, cannot be had, or must be
 * installed through the device service, and carries out that install with progress and a time
 * limit. Outside a phone, `installModule` plays through a timed imitation instead. The outcome is
 * told as a result with a reason, not as an exception. The service is loaded at the first need,
 * and both exported functions share that one load.
 */
import { messageOf } from '@/core/errors'
import { makePluginSandbox } from './_base'
import type { ModuleInstallPlugin } from './deviceServices'
import { isNative, loadService } from './platform'

export interface ModuleProgress {
  bytesSoFar: number
  bytesTotal: number
  progressPct: number
}
export interface InstallOptions {
  onProgress?: (progress: ModuleProgress) => void
  /** How the model catalogue says that the model comes to the device. */
  downloader?: string
}
export type InstallResult = { ok: true; alreadyInstalled?: boolean } | { ok: false; reason: string }

const INSTALL_TIMEOUT_MS = 5 * 60_000
const SIMULATED = { steps: 6, stepMs: 500, bytes: 1_000_000 }

/**
 * Typed as unknown so that `includes` accepts whatever downloader the caller passes, undefined
 * among them.
 */
const ON_THE_DEVICE: readonly unknown[] = ['local-asset', 'play-services-builtin']
const NOT_BUNDLED: readonly unknown[] = [
  'mlkit-text-recognition-latin',
  'mlkit-face-detection',
  'mlkit-translate',
  'mlkit-entity-extraction',
]
/** The downloaders that install through the native service, with the module that each installs. */
const NATIVE_MODULES = new Map<unknown, string>([['test-fixture', '__test_install_fixture']])

const refused = (reason: string): InstallResult => ({ ok: false, reason })
const isModuleId = (moduleId: unknown): moduleId is string => typeof moduleId === 'string' && moduleId !== ''
/**
 * Event fields come from native code unchecked: a missing number, a string, NaN or an infinity
 * counts as 0.
 */
const asNumber = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) ? value : 0)
const wait = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))

function isPhone(): boolean {
  try {
    // A platform query that throws counts as no phone, so the install is played through.
    return isNative()
  } catch {
    return false
  }
}

function report({ onProgress }: InstallOptions, soFar: unknown, total: unknown): void {
  const bytesSoFar = asNumber(soFar)
  const bytesTotal = asNumber(total)
  // Without a known total the percentage stays 0, which avoids a division by zero; 1 of 3 bytes
  // gives 33.
  const progressPct = bytesTotal ? Math.round((bytesSoFar / bytesTotal) * 100) : 0
  try {
    onProgress?.({ bytesSoFar, bytesTotal, progressPct })
  } catch {
    // A caller's faulty display must not end the install.
  }
}

async function simulateInstall(options: InstallOptions): Promise<InstallResult> {
  const { steps, stepMs, bytes } = SIMULATED
  for (let step = 1; step <= steps; step++) {
    await wait(stepMs)
    report(options, Math.round((bytes * step) / steps), bytes)
  }
  return { ok: true }
}

async function loadInstaller(): Promise<{ ModuleInstall: ModuleInstallPlugin } | null> {
  try {
    // The await keeps a rejected load inside this try. Callers therefore see null both for a
    // failed load and for a device without the service.
    return await loadService('moduleInstall')
  } catch (error) {
    console.debug('[mlkit-installer] getNativePlugin failed:', messageOf(error))
    return null
  }
}
/**
 * Holds the promise and not its result, so calls that overlap share one load. A null outcome is
 * kept too: it is not tried again while this module lives.
 */
let loading: ReturnType<typeof loadInstaller> | undefined
const installer = () => (loading ??= loadInstaller())

/** Passes the module's progress on; the answer stops that. */
async function followProgress(
  service: ModuleInstallPlugin,
  nativeId: string,
  options: InstallOptions,
): Promise<() => void> {
  if (!options.onProgress || typeof service.addListener !== 'function') return () => {}
  try {
    const registration = await service.addListener('progress', (event) => {
      // The service sends the events of every module to the same listener, so those of another
      // module are dropped here.
      if (event?.moduleId === nativeId) report(options, event.bytesSoFar, event.bytesTotal)
    })
    return () => void registration?.remove?.().catch(() => {})
  } catch (error) {
    // Progress is a convenience: without its listener the install goes on, only silently.
    console.debug('[mlkit-installer] progress listener attach failed:', messageOf(error))
    return () => {}
  }
}

/**
 * Only a literal `ok: true` is a success; a merely truthy value is refused. An array is turned
 * away separately because its type is also 'object'.
 */
function readAnswer(answer: unknown): InstallResult {
  if (typeof answer !== 'object' || answer === null || Array.isArray(answer)) {
    return refused('malformed-plugin-response')
  }
  const { ok, alreadyInstalled, reason } = answer as Record<string, unknown>
  if (ok === true) return { ok, alreadyInstalled: Boolean(alreadyInstalled) }
  return refused(reason ? String(reason) : 'install-failed')
}

async function installNatively(
  service: ModuleInstallPlugin,
  nativeId: string,
  options: InstallOptions,
): Promise<InstallResult> {
  // Attached before the install begins, so that its first events are not missed.
  const stopFollowing = await followProgress(service, nativeId, options)
  let timer: ReturnType<typeof setTimeout> | undefined
  try {
    const timeout = new Promise<InstallResult>((resolve) => {
      // Resolves rather than rejects, so a timeout keeps its own reason instead of turning into
      // 'install-error' in the caller. It ends the waiting only; nothing here tells the service to
      // stop.
      timer = setTimeout(() => resolve(refused('install-timeout')), INSTALL_TIMEOUT_MS)
    })
    // The await matters: without it the finally block would run at once, clearing the timer and
    // removing the listener while the install is still going.
    return await Promise.race([service.install({ moduleId: nativeId }).then(readAnswer), timeout])
  } finally {
    clearTimeout(timer)
    stopFollowing()
  }
}

/** Installs an on-device recognition module. Off a phone the install is played through, for the screens' sake. */
export async function installModule(moduleId: string, options: InstallOptions = {}): Promise<InstallResult> {
  try {
    if (!isModuleId(moduleId)) return refused('invalid-module-id')
    // Tested before the downloader, so outside a phone any non-empty module id plays through to
    // success, whatever its downloader.
    if (!isPhone()) return await simulateInstall(options)
    const { downloader } = options
    if (ON_THE_DEVICE.includes(downloader)) return { ok: true, alreadyInstalled: true }
    if (NOT_BUNDLED.includes(downloader)) return refused('module-not-bundled')
    const nativeId = NATIVE_MODULES.get(downloader)
    // A missing downloader yields 'unknown-downloader:' with nothing after the colon.
    if (!nativeId) return refused(`unknown-downloader:${downloader ?? ''}`)
    const service = await installer()
    if (!service) return refused('native-plugin-not-registered')
    // Awaited here so that a rejected install is caught below and becomes 'install-error'.
    return await installNatively(service.ModuleInstall, nativeId, options)
  } catch (error) {
    console.debug('[mlkit-installer] installModule failed:', messageOf(error))
    return refused('install-error')
  }
}

export async function isModuleAvailable(
  moduleId: string,
  { downloader }: Pick<InstallOptions, 'downloader'> = {},
): Promise<boolean> {
  if (!isModuleId(moduleId)) return false
  // Tested before the platform, so these count as available in a browser too. For the others a
  // browser answers false, even though `installModule` plays an install through there.
  if (ON_THE_DEVICE.includes(downloader)) return true
  const nativeId = NATIVE_MODULES.get(downloader)
  if (!isPhone() || !nativeId) return false
  try {
    const service = await installer()
    const answer = (await service?.ModuleInstall.isAvailable({ moduleId: nativeId })) as
      { ok?: unknown; available?: unknown } | null | undefined
    // A service that could not be loaded leaves the answer undefined, which also ends as false.
    return answer?.ok === true && answer.available === true
  } catch {
    return false
  }
}

/** For inspection. Installs do not pass through it: their caller tests the download switches itself. */
export const _sandbox = makePluginSandbox({
  name: 'mlkit-installer',
  importer: installer,
  tavrin: true,
})

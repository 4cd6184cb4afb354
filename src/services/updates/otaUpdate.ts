import { readonly, toRefs } from 'vue'
import { messageOf } from '@/core/errors'
import { isOnline } from '@/core/online'
import { loadService } from '@/plugins/platform'
import { recordOf, textOf } from './updateAnswers'
import { checkNow } from './checkNow'
import {
  hasDownloadedBundle,
  isInNativeShell,
  loadUpdaterPlugin,
  requireUpdater,
  type UpdaterModule,
} from './updater'
import { UPDATER_EVENTS } from './updaterEvents'
import { persistOtaState, restoreOtaState, updateAvailable, updateState } from './updateState'

const FIRST_CHECK_MS = 5_000
const CHECK_AFTER_RECONNECTION_MS = 2_000

type ApplyOutcome =
  { ok: true } | { ok: false; reason: 'not_native' | 'nothing_to_apply' } | { ok: false; error: string }

/** Restarts the application on the downloaded bundle, so in practice a success never returns. */
async function applyDownloadedNow(): Promise<ApplyOutcome> {
  if (!isInNativeShell()) return { ok: false, reason: 'not_native' }
  updateState.isApplying = true
  try {
    const updater = await requireUpdater()
    if (await hasDownloadedBundle(updater)) {
      await updater.CapacitorUpdater.reload()
      return { ok: true }
    }
    updateState.isDownloaded = false
    persistOtaState()
    return { ok: false, reason: 'nothing_to_apply' }
  } catch (failure) {
    const error = messageOf(failure)
    updateState.lastError = error || 'Reload failed'
    return { ok: false, error }
  } finally {
    updateState.isApplying = false
  }
}

/** One read may fail without keeping the next from its turn. */
async function attempt(what: string, read: () => Promise<void>): Promise<void> {
  try {
    await read()
  } catch (error) {
    console.debug(`[ota] ${what} failed:`, messageOf(error))
  }
}

async function readRunningBundle({ CapacitorUpdater }: UpdaterModule): Promise<void> {
  const { bundle } = recordOf(await CapacitorUpdater.current())
  if (!bundle) return
  const { version, status, downloaded } = recordOf(bundle)
  updateState.currentBundle = {
    version: textOf(version) ?? 'builtin',
    status: textOf(status) ?? 'success',
    downloaded: textOf(downloaded),
  }
  persistOtaState()
}

/** A bundle that waited at the last start and waits no more has been started since, or has gone. */
async function readWaitingBundle(updater: UpdaterModule): Promise<void> {
  updateState.isDownloaded = await hasDownloadedBundle(updater)
  if (!updateState.isDownloaded && updateState.lastResult === 'downloaded') {
    const version = updateState.currentBundle?.version
    updateState.lastResult = version && version !== 'builtin' ? 'applied' : null
  }
  persistOtaState()
}

async function readIdentity({ CapacitorUpdater }: UpdaterModule): Promise<void> {
  await attempt('reading the device id', async () => {
    updateState.deviceId = textOf(recordOf(await CapacitorUpdater.getDeviceId()).deviceId)
  })
  await attempt('reading the plugin version', async () => {
    updateState.pluginVersion = textOf(recordOf(await CapacitorUpdater.getPluginVersion()).version)
  })
  await attempt('reading the channel', async () => {
    updateState.channel = textOf(recordOf(await CapacitorUpdater.getChannel?.()).channel)
  })
}

const addUpdaterListener = (
  { CapacitorUpdater }: UpdaterModule,
  event: string,
  effect: (detail: unknown) => void,
): Promise<void> =>
  attempt(`listening to ${event}`, async () => {
    await CapacitorUpdater.addListener(event, (detail) => {
      try {
        effect(detail)
      } catch (error) {
        console.warn(`[ota] handling ${event} failed:`, messageOf(error))
      }
    })
  })

const isBusy = () => updateState.isChecking || updateState.isDownloading

/** Without a network there is nothing to learn, and a failed check would be shown as a failed update. */
function checkByItself(): void {
  if (isOnline()) void checkNow()
}

async function scheduleChecks(): Promise<void> {
  setTimeout(() => {
    if (!updateState.isChecking) checkByItself()
  }, FIRST_CHECK_MS)
  await attempt('following the connection', async () => {
    const service = await loadService('network')
    await service?.Network.addListener('networkStatusChange', ({ connected }) => {
      if (connected && !isBusy()) setTimeout(checkByItself, CHECK_AFTER_RECONNECTION_MS)
    })
  })
  await attempt('following the return to the application', async () => {
    const service = await loadService('app')
    await service?.App.addListener('resume', () => {
      if (!isBusy()) checkByItself()
    })
  })
}

async function initialise(): Promise<void> {
  updateState.isNative = isInNativeShell()
  const updater = await loadUpdaterPlugin()
  if (!updater) return
  await attempt('reading the running bundle', () => readRunningBundle(updater))
  await attempt('looking for a downloaded bundle', () => readWaitingBundle(updater))
  await readIdentity(updater)
  updateState.pluginReady = true
  for (const [event, effect] of Object.entries(UPDATER_EVENTS))
    await addUpdaterListener(updater, event, effect)
  await scheduleChecks()
}

let initialised: Promise<void> | undefined

/** Runs once; later calls get the first one's promise. */
const init = (): Promise<void> =>
  (initialised ??= initialise().catch((error: unknown) =>
    console.debug('[ota] initialisation failed:', messageOf(error)),
  ))

/** Called once by the start-up. */
export function startOtaUpdates(): void {
  restoreOtaState()
  void init()
}

/** Without this notice the updater goes back to the bundle before. */
export async function confirmBundleStarted(): Promise<void> {
  try {
    const updater = await loadUpdaterPlugin()
    await updater?.CapacitorUpdater.notifyAppReady()
  } catch (error) {
    console.debug('[ota] the start could not be confirmed:', messageOf(error))
  }
}

const { isDownloaded, ...shown } = toRefs(readonly(updateState))
const view = Object.freeze({
  ...shown,
  updateAvailable,
  downloaded: isDownloaded,
  init,
  checkNow,
  applyDownloadedNow,
})

/** The one update state of the process, read-only, with what can be done about it. */
export const useOtaUpdate = () => view

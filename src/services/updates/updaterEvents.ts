import { bundleOf, recordOf, textOf } from './updateAnswers'
import { persistOtaState, updateState, type KnownBundle } from './updateState'

/** Version, address and checksum of a bundle on the update server. */
export const announcedBundle = (value: unknown): KnownBundle => {
  const { version, url, checksum } = bundleOf(value)
  return {
    version: textOf(version) ?? undefined,
    url: textOf(url) ?? undefined,
    checksum: textOf(checksum) ?? undefined,
  }
}

/** Lays the changes over the state and keeps them for the next start. */
function note(changes: Partial<typeof updateState>): void {
  Object.assign(updateState, changes)
  persistOtaState()
}

function progress(event: unknown): void {
  const percent = Number(recordOf(event).percent)
  updateState.isDownloading = true
  updateState.downloadPct = Math.min(100, Math.max(0, percent || 0))
}

function downloaded(event: unknown): void {
  const version = textOf(bundleOf(event).version)
  note({
    isDownloading: false,
    downloadPct: 100,
    isDownloaded: true,
    lastResult: 'downloaded',
    latestKnown: version ? { ...updateState.latestKnown, version } : updateState.latestKnown,
  })
}

function downloadFailed(event: unknown): void {
  const version = textOf(bundleOf(event).version)
  Object.assign(updateState, { isDownloading: false, downloadPct: 0 })
  if (version && version === updateState.currentBundle?.version) {
    console.debug('[ota] download failure of the running version ignored:', version)
    return
  }
  note({ lastResult: 'failed', lastError: `Download failed for v${version ?? '?'}` })
}

function started(event: unknown): void {
  const { version: reported, downloaded: stamp } = bundleOf(event)
  const version = textOf(reported)
  if (!version) return
  note({
    currentBundle: { version, status: 'success', downloaded: textOf(stamp) },
    isDownloaded: false,
    lastResult: 'applied',
    lastError: null,
  })
}

const needsStore = (event: unknown) =>
  note({
    latestKnown: { version: textOf(bundleOf(event).version) ?? undefined, breaking: true },
    lastResult: 'breaking',
    lastError: 'A new version requires updating the native app from the store',
  })

/** What each event of the updater changes. */
export const UPDATER_EVENTS: Readonly<Record<string, (event: unknown) => void>> = Object.freeze({
  updateAvailable: (event) =>
    note({ latestKnown: announcedBundle(event), lastResult: 'available', lastError: null }),
  noNeedUpdate: () => note({ lastResult: 'no_new', lastError: null, lastCheckAt: new Date().toISOString() }),
  download: progress,
  downloadComplete: downloaded,
  downloadFailed,
  updateFailed: (event) =>
    note({
      isApplying: false,
      isDownloaded: false,
      lastResult: 'failed',
      lastError: `Apply failed for v${textOf(bundleOf(event).version) ?? '?'}`,
    }),
  appReady: started,
  breakingAvailable: needsStore,
  majorAvailable: needsStore,
})

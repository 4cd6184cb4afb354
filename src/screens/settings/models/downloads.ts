/*
 * Brings models to the device and keeps their state in step with what happens. Every start goes
 * through runDownload, which passes the switches, the network and the consent question before it
 * registers the download and awaits the installer. Success sets 'ready'; failure goes to
 * noteFailure, which gives up or sets a timer that calls runDownload again. The installer can't be
 * stopped from here, so pausing, cancelling and deleting mark the shared Download object, and its
 * outcome is ignored later.
 */
import { messageOf } from '@/core/errors'
import { isOnline } from '@/core/online'
import { CAPABILITY_KEYS, isEnabled } from '@/plugins/capabilities'
import { installModule, type InstallResult } from '@/plugins/mlkitInstaller'
import { MODEL_CATALOG, type Model } from './modelCatalogue'
import { confirmCellularDownload, needsConsent } from './cellularConsent'
import { modelState, noteUse, setMissing, setModelState } from './modelStates'

/**
 * Six attempts leave five waits between them, so this must stay one more than the number of delays
 * below.
 */
const MOST_ATTEMPTS = 6
const MINUTE = 60_000
/** After the first failure in a row, the second … */
const MODEL_RETRY_DELAYS = [MINUTE / 2, 2 * MINUTE, 10 * MINUTE, 30 * MINUTE, 120 * MINUTE]

const NON_RETRIABLE: readonly string[] = [
  'native-plugin-not-yet-built',
  'native-plugin-not-registered',
  'library-not-bundled',
  'module-not-bundled',
  'invalid-module-id',
  'malformed-plugin-response',
  'install-error',
  'install-timeout',
  'unsupported-language',
]
/**
 * Compared as prefixes, because a reason of this kind may carry details after the colon.
 */
const NON_RETRIABLE_KINDS = [
  'unknown-downloader:',
  'library-init-failed:',
  'module-install-client-unavailable',
]

const isNonRetriableReason = (reason: string): boolean =>
  NON_RETRIABLE.includes(reason) || NON_RETRIABLE_KINDS.some((kind) => reason.startsWith(kind))

interface Download {
  cancelled: boolean
}

const inFlight = new Map<string, Download>()
const retries = new Map<string, ReturnType<typeof setTimeout>>()

function dropRetry(id: string): void {
  clearTimeout(retries.get(id))
  retries.delete(id)
}

function cancelInFlight(id: string): void {
  const download = inFlight.get(id)
  if (download) download.cancelled = true
}

/**
 * The first failure reads index 0 and waits 30 seconds, the fifth reads index 4 and waits two
 * hours. noteFailure stops at the sixth, so the index stays within the list. Dropping the old
 * timer first keeps one retry per model.
 */
function scheduleRetry(id: string, failures: number): void {
  dropRetry(id)
  const timer = setTimeout(
    () => {
      // Once fired, the timer leaves the map, which thus holds only retries still to come.
      retries.delete(id)
      void runDownload(id)
    },
    MODEL_RETRY_DELAYS[failures - 1],
  )
  retries.set(id, timer)
}

/** Why no download may start now, whatever the model. */
function closedGate(): 'tavrin-master-off' | 'downloads-frozen' | null {
  if (!isEnabled(CAPABILITY_KEYS.TAVRIN_MASTER)) return 'tavrin-master-off'
  return isEnabled(CAPABILITY_KEYS.TAVRIN_FROZEN) ? 'downloads-frozen' : null
}

/**
 * Doesn't reject when the installer does: the error becomes 'install-error', which is on the list
 * of reasons not to retry.
 */
async function install(model: Model, download: Download): Promise<InstallResult> {
  try {
    return await installModule(model.id, {
      downloader: model.downloader,
      onProgress({ bytesSoFar, bytesTotal, progressPct }) {
        if (download.cancelled) return
        // A total of zero or none keeps the one already known, so a vague progress report doesn't
        // wipe it.
        const total = bytesTotal || modelState(model.id).bytesTotal
        setModelState(model.id, 'downloading', { bytesSoFar, bytesTotal: total, progressPct })
      },
    })
  } catch (error) {
    console.debug('[modelManager] installModule:', messageOf(error))
    return { ok: false, reason: 'install-error' }
  }
}

/**
 * Setting the count to the maximum marks the model as given up. With a retryCount of 4, a
 * retriable reason makes it 5 and waits two hours; the next failure makes it 6 and ends with
 * 'max-retries'.
 */
function noteFailure(id: string, reason: string): void {
  const failures = modelState(id).retryCount + 1
  if (isNonRetriableReason(reason))
    return setModelState(id, 'error', { retryCount: MOST_ATTEMPTS, lastError: reason })
  if (failures >= MOST_ATTEMPTS)
    return setModelState(id, 'error', { retryCount: MOST_ATTEMPTS, lastError: 'max-retries' })
  setModelState(id, 'error', { retryCount: failures, lastError: reason })
  scheduleRetry(id, failures)
}

/** Brings one model to the device, when the switches, the network and the officer allow it. */
export async function runDownload(id: string): Promise<void> {
  const model = MODEL_CATALOG.get(id)
  if (!model || inFlight.has(id)) return
  const gate = closedGate()
  if (gate) return setMissing(id, gate)
  if (!isOnline()) return setModelState(id, 'queued', { lastError: 'offline' })
  if (needsConsent(model)) {
    const answer = await confirmCellularDownload(model)
    if (answer !== 'cellular-ok') return setModelState(id, 'queued', { lastError: 'waiting-for-wifi' })
    // A second start may have had the same answer.
    if (inFlight.has(id)) return
  }

  // No await lies between the check for a running download and this registration, so two starts
  // can't both get through.
  const download: Download = { cancelled: false }
  inFlight.set(id, download)
  setModelState(id, 'downloading', {
    bytesSoFar: 0,
    progressPct: 0,
    lastAttemptAt: Date.now(),
    lastError: null,
  })
  const result = await install(model, download)
  // True when this download is still registered, or when disposeAll has emptied the map and
  // nothing has started since. It must be worked out before the entry is deleted; a newer download
  // under the same id makes it false, and its state is then left alone.
  const isLatest = inFlight.get(id) === download || !inFlight.has(id)
  if (inFlight.get(id) === download) inFlight.delete(id)
  if (download.cancelled) {
    // The screen may have been left and entered again, with a download of its own.
    if (isLatest) setMissing(id, 'cancelled')
    return
  }
  if (!result.ok) return noteFailure(id, result.reason || 'unknown-error')
  setModelState(id, 'ready', {
    bytesSoFar: modelState(id).bytesTotal,
    progressPct: 100,
    retryCount: 0,
    lastError: null,
    lastUsedAt: Date.now(),
  })
}

export type EnsureResult = { ok: true } | { ok: false; reason: string; progressPct?: number }

/** Whether a model can be used now; starts its download when that is all it takes. */
export async function ensureModel(id: string): Promise<EnsureResult> {
  const model = MODEL_CATALOG.get(id)
  if (!model) return { ok: false, reason: 'unknown-model' }
  const gate = closedGate()
  // Unlike runDownload, a closed gate is only reported here and the model's state stays as it was.
  if (gate) return { ok: false, reason: gate }
  if (model.bundled === false) return { ok: false, reason: 'module-not-bundled' }
  const { status, progressPct } = modelState(id)
  if (status === 'ready') {
    noteUse(id)
    return { ok: true }
  }
  if (status === 'downloading') return { ok: false, reason: status, progressPct }
  if (status === 'queued') return { ok: false, reason: status }
  // Not awaited, since it may wait for consent and then for the whole download; the caller gets
  // 'missing' at once and has to ask again later.
  void runDownload(id)
  return { ok: false, reason: 'missing', progressPct: 0 }
}

const isKnown = (id: string) => MODEL_CATALOG.has(id)

/** The installer goes on; what it brings is dropped when it comes. */
export function pauseDownload(id: string): void {
  if (!isKnown(id)) return
  cancelInFlight(id)
  setModelState(id, 'queued', { lastError: 'paused' })
}

export function cancelDownload(id: string): void {
  if (!isKnown(id)) return
  cancelInFlight(id)
  dropRetry(id)
  // A running download keeps its 'downloading' state for now; runDownload marks it missing once
  // the installer returns.
  const { status } = modelState(id)
  if (status === 'queued' || status === 'error') setMissing(id, 'cancelled')
}

export function resumeDownload(id: string): void {
  if (isKnown(id) && ['queued', 'error', 'missing', 'evicted'].includes(modelState(id).status))
    void runDownload(id)
}

/** From the first attempt again. */
export function retryModel(id: string): void {
  if (!isKnown(id)) return
  dropRetry(id)
  // Only the count changes, so the next failure counts as the first and waits 30 seconds again.
  setModelState(id, modelState(id).status, { retryCount: 0 })
  void runDownload(id)
}

/** Only the state changes: the device frees the room of its models itself. */
export function deleteModel(id: string): void {
  if (!isKnown(id)) return
  cancelInFlight(id)
  dropRetry(id)
  setModelState(id, 'evicted', {
    bytesSoFar: 0,
    progressPct: 0,
    retryCount: 0,
    lastError: 'deleted',
    lastUsedAt: 0,
  })
}

/** Downloads live as long as the screen that shows them. */
export function disposeAll(): void {
  for (const timer of retries.values()) clearTimeout(timer)
  retries.clear()
  // Marked before the map is emptied: each running runDownload holds its own object and finds the
  // mark there. Emptying the map lets the same model start anew without waiting for the old
  // installer call.
  for (const download of inFlight.values()) download.cancelled = true
  inFlight.clear()
}

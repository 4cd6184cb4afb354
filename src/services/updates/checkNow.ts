import { messageOf } from '@/core/errors'
import { withTimeout } from '@/core/timeLimit'
import { recordOf, textOf } from './updateAnswers'
import { isInNativeShell, requireUpdater } from './updater'
import { announcedBundle } from './updaterEvents'
import { persistOtaState, updateState, type UpdateResult } from './updateState'

export type CheckOutcome =
  | { ok: true; latest: unknown }
  | { ok: false; reason: 'transport'; error: string }
  | { ok: false; reason: 'unsupported' }

function settle(lastResult: UpdateResult, lastError: string | null = null): void {
  Object.assign(updateState, { lastResult, lastError })
  persistOtaState()
}

function readAnswer(latest: unknown): void {
  const { kind, error, message, url } = recordOf(latest)
  if (kind === 'up_to_date' || error === 'no_new_version_available') return settle('no_new')
  if (kind === 'blocked')
    return settle('blocked', textOf(error) ?? textOf(message) ?? 'Update blocked by server')
  if (url) {
    updateState.latestKnown = announcedBundle(latest)
    return settle('available')
  }
  settle(error ? 'failed' : 'no_new', textOf(message))
}

/** The updater gives the server 20 s to connect and 20 s to answer; on Android it may break off without a word. */
const LONGEST_CHECK_MS = 45_000

/** Some updaters report "nothing new" as a failure. */
const SAYS_NOTHING_NEW = /no_new_version|no new version|up_to_date|up to date/i

async function check(): Promise<CheckOutcome> {
  Object.assign(updateState, { isChecking: true, lastCheckAt: new Date().toISOString(), lastError: null })
  try {
    const { CapacitorUpdater } = await requireUpdater()
    const latest = await withTimeout(CapacitorUpdater.getLatest(), LONGEST_CHECK_MS, 'The update server')
    readAnswer(latest)
    return { ok: true, latest }
  } catch (failure) {
    const error = messageOf(failure)
    if (SAYS_NOTHING_NEW.test(error)) {
      settle('no_new')
      return { ok: true, latest: { kind: 'up_to_date' } }
    }
    settle('failed', error || 'Update check failed')
    return { ok: false, reason: 'transport', error }
  }
}

let checking: Promise<CheckOutcome> | null = null

/** Asks the update server for the newest bundle; calls during a check share it. It never rejects. */
export async function checkNow(): Promise<CheckOutcome> {
  if (!isInNativeShell()) {
    updateState.lastResult = 'unsupported'
    updateState.lastError = 'OTA updates require the native app (not available in web preview)'
    return { ok: false, reason: 'unsupported' }
  }
  checking ??= check().finally(() => {
    updateState.isChecking = false
    checking = null
  })
  return checking
}

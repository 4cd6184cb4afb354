import { APP_CONFIG } from '@/core/appConfig'
import { messageOf } from '@/core/errors'
import { isOnline } from '@/core/online'
import { flushAlertOutbox, startAlertOutbox } from './alerts/alertOutbox'
import { emitSyncEvent, syncLog } from './events'
import { requeueLeftBehind } from './leftBehind'
import { runPasses, type FlushStatistics } from './passes'
import { rearmAll } from './rearm'
import { sendWaitingReports } from './reportTransmission'
import { lookEverywhere, uploadsInFlight } from './storePass'
import { POLL_MS_HIDDEN, POLL_MS_VISIBLE, startTriggers } from './triggers'

export { getPendingCounts } from './pendingCounts'
export { resetStaleRecords } from './rearm'

declare global {
  /** For screens that want a prompt upload and do not import the engine; there once it has started. */
  var __SYNC_NOW__: ((reason?: string) => void) | undefined
  var __SYNC_FLUSH__: ((reason?: string) => Promise<FlushResult>) | undefined
}

export type FlushResult = { skipped: 'in-progress' | 'offline' } | FlushStatistics

const KICK_DELAY_MS = 350
/** By then the officer is at work. */
const SEARCH_DELAY_MS = 20_000

let started = false
let flushing = false
let bootRearmDone = false
let pendingKick: ReturnType<typeof setTimeout> | null = null

/** Carries to the server what waits, one record after another. */
export async function flushAll(reason = 'manual'): Promise<FlushResult> {
  if (flushing) return { skipped: 'in-progress' }
  if (!isOnline()) {
    emitSyncEvent('flush-skipped', { reason, why: 'offline' })
    return { skipped: 'offline' }
  }
  flushing = true
  emitSyncEvent('flush-start', { reason })
  // The heartbeat costs nothing while no record changed; whatever else asks for a flush has a reason.
  if (!reason.startsWith('heartbeat')) lookEverywhere()
  const begun = Date.now()
  const stats: FlushStatistics = {}
  try {
    if (!bootRearmDone) await rearmAll()
    bootRearmDone = true
    await runPasses(stats)
    return stats
  } finally {
    flushing = false
    emitSyncEvent('flush-end', { reason, dur: Date.now() - begun, stats })
  }
}

/** Asks for a flush soon; a burst of kicks becomes one. */
export function kick(reason = 'kick'): void {
  if (!isOnline() || pendingKick) return
  pendingKick = setTimeout(() => {
    pendingKick = null
    flushAll(reason).catch((error: unknown) => syncLog('error', 'flush threw', messageOf(error)))
  }, KICK_DELAY_MS)
}

export function startSyncEngine(): void {
  if (started) return
  started = true
  startAlertOutbox()
  startTriggers((reason) => {
    kick(reason)
    // Reports and changes to alerts go beside the engine. Both set their own pace, unless something has changed.
    const atOnce = !reason.startsWith('heartbeat')
    if (atOnce) void flushAlertOutbox()
    sendWaitingReports({ atOnce }).catch((error: unknown) =>
      syncLog('error', 'reports not sent', messageOf(error)),
    )
  })
  void requeueLeftBehind(SEARCH_DELAY_MS)
  globalThis.__SYNC_NOW__ = (reason = 'global-kick') => kick(reason)
  globalThis.__SYNC_FLUSH__ = (reason = 'global-flush') => flushAll(reason)
  syncLog('log', 'started', { POLL_MS_VISIBLE, POLL_MS_HIDDEN, HTTP_TIMEOUT_MS: APP_CONFIG.SYNC_TIMEOUT_MS })
}

export const syncEngineState = () => ({
  started,
  flushing,
  inFlight: uploadsInFlight(),
  pollMsVisible: POLL_MS_VISIBLE,
  pollMsHidden: POLL_MS_HIDDEN,
  bootRearmDone,
  online: isOnline(),
})

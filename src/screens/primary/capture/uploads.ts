import { ref } from 'vue'
import { readSignedInUser } from '@/access/session'
import { APP_CONFIG } from '@/core/appConfig'
import { messageOf } from '@/core/errors'
import { isOnline } from '@/core/online'
import { nowTimestamp } from '@/core/recordTime'
import { dbGet, dbGetByIndex } from '@/db/operations'
import type { PrimaryScreening } from '@/db/recordTypes'
import { nextVersion, versionOf } from '@/db/recordVersion'
import { STORES } from '@/db/schema'
import { transmitScreening } from '@/sync/primaryTransmission'
import { answered, isUpToDate, markAttempting, markFailed, markSynced, patchRecord } from '@/sync/recordState'
import { waitingRecords } from '@/sync/storePass'
import { inTurn, isUnderWay } from '@/sync/turns'
import { isLasting } from '@/sync/uploadOutcome'

const STORE = STORES.PRIMARY_SCREENINGS

export interface UploadNotices {
  /** Something that the officer should know. */
  problem: (message: string) => void
  /** The server has this screening and its referral now. */
  referralUploaded: (clientUuid: string) => void
}

/**
 * An accepted screening counts one change for the server's answer, and one more for its referral's id.
 * Gives the record as it is stored now; null when it is gone.
 */
async function countChange(clientUuid: string): Promise<PrimaryScreening | null> {
  const outcome = await patchRecord(STORE, clientUuid, null, (stored) =>
    isUpToDate(stored) ? answered(stored) : stored,
  )
  return outcome.ok ? outcome.record : null
}

/** What the server refuses stays put until somebody looks at it, unless it was changed or sent meanwhile. */
async function markRejected(sent: PrimaryScreening, message: string): Promise<void> {
  await patchRecord(STORE, sent.client_uuid, null, (stored) =>
    stored.sync_status === 'SYNCED' || versionOf(stored) !== versionOf(sent)
      ? stored
      : {
          ...stored,
          sync_status: 'FAILED',
          last_sync_error: message,
          record_version: nextVersion(stored),
          updated_at: nowTimestamp(),
        },
  )
}

/** How many screenings of the officer's point of entry the server refused: no upload here takes them up again. */
export async function countRejected(): Promise<number> {
  const { poe_code } = readSignedInUser()
  const rejected = await dbGetByIndex(STORE, 'sync_status', 'FAILED')
  return rejected.filter((screening) => screening.poe_code === poe_code).length
}

/** The capture screen's own uploads: at once after a save, and again until the server has everything. */
export function createUploads(notices: UploadNotices) {
  const isSyncing = ref(false)
  let retryTimer: ReturnType<typeof setTimeout> | undefined
  let isStopped = false

  /** Sends one screening that waits; tells whether the server has it now. */
  async function postPrimaryScreening(clientUuid: string): Promise<boolean> {
    const stored = await dbGet(STORE, clientUuid)
    if (!stored || stored.sync_status === 'SYNCED') return stored !== null
    const sent = await markAttempting(STORE, stored)
    if (!sent) {
      scheduleUploadRetry()
      return false
    }

    const outcome = await transmitScreening(sent)
    if (outcome.kind === 'stored') {
      await markSynced(STORE, sent, { id: outcome.id })
      const now = await countChange(clientUuid)
      // A void made meanwhile is still to be sent. Where only another uploader tried too, it settles the rest.
      return now?.record_status === sent.record_status || postPrimaryScreening(clientUuid)
    }

    if (isLasting(outcome)) {
      await markRejected(sent, outcome.why)
      notices.problem(`Server rejected record: ${outcome.message ?? outcome.status}`)
    } else {
      await markFailed(STORE, sent, outcome.why)
      scheduleUploadRetry()
    }
    return false
  }

  const upload = (clientUuid: string) => inTurn(clientUuid, () => postPrimaryScreening(clientUuid))

  async function uploadPrimaryNow(clientUuid: string): Promise<void> {
    try {
      await upload(clientUuid)
    } catch (error) {
      console.error('[PS] uploadPrimaryNow', error)
      scheduleUploadRetry()
    }
  }

  async function uploadReferralNow(clientUuid: string): Promise<void> {
    try {
      if (!(await upload(clientUuid))) return
      await countChange(clientUuid)
      notices.referralUploaded(clientUuid)
    } catch (error) {
      console.error('[PS] uploadReferralNow', error)
      scheduleUploadRetry()
    }
  }

  /** Sends what waits at the officer's point of entry, one after another. */
  async function manualSync(): Promise<void> {
    if (isSyncing.value) return
    isSyncing.value = true
    try {
      const { poe_code } = readSignedInUser()
      if (!poe_code) return
      for await (const screening of waitingRecords(STORE)) {
        if (isStopped) return
        // The sync engine works through the same queue.
        if (screening.poe_code === poe_code && !isUnderWay(screening.client_uuid))
          await upload(screening.client_uuid)
      }
    } catch (error) {
      console.error('[PS] manualSync', error)
      notices.problem(`Sync error: ${messageOf(error) || 'Unknown'}`)
    } finally {
      isSyncing.value = false
    }
  }

  function scheduleUploadRetry(): void {
    clearTimeout(retryTimer)
    if (isStopped) return
    retryTimer = setTimeout(() => {
      if (isOnline() && !isSyncing.value) void manualSync()
      else scheduleUploadRetry()
    }, APP_CONFIG.SYNC_RETRY_MS)
  }

  /** For good: the screen is gone, and the sync engine goes on alone. */
  function stop(): void {
    isStopped = true
    clearTimeout(retryTimer)
  }

  return { isSyncing, uploadPrimaryNow, uploadReferralNow, manualSync, scheduleUploadRetry, stop }
}

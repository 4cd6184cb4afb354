import { ref } from 'vue'
import { readSignedInUser } from '@/access/session'
import { APP_CONFIG } from '@/core/appConfig'
import { messageOf } from '@/core/errors'
import { isOnline } from '@/core/online'
import { dbGetByIndex } from '@/db/operations'
import { STORES } from '@/db/schema'
import { t, tWith } from '@/i18n/displayLanguage'
import { transmitScreening } from '@/sync/screeningTransmission'
import { waitingRecords } from '@/sync/storePass'
import { isUnderWay } from '@/sync/turns'
import { isLasting } from '@/sync/uploadOutcome'

const STORE = STORES.PRIMARY_SCREENINGS

export interface UploadNotices {
  /** Something that the officer should know. */
  problem: (message: string) => void
  /** The server has this screening and its referral now. */
  referralUploaded: (clientUuid: string) => void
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
  async function upload(clientUuid: string): Promise<boolean> {
    const outcome = await transmitScreening(clientUuid, { refusedAs: 'FAILED' })
    if (outcome.kind === 'stored') return true
    if (outcome.kind !== 'unsent' && isLasting(outcome))
      notices.problem(
        tWith('Server rejected record: {reason}', { reason: outcome.message ?? outcome.status ?? '' }),
      )
    else scheduleUploadRetry()
    return false
  }

  const uploadPrimaryNow = async (clientUuid: string): Promise<void> => void (await upload(clientUuid))

  async function uploadReferralNow(clientUuid: string): Promise<void> {
    if (await upload(clientUuid)) notices.referralUploaded(clientUuid)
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
      notices.problem(tWith('Sync error: {reason}', { reason: messageOf(error) || t('Unknown') }))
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

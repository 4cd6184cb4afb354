import { dbGet } from '@/db/operations'
import type { PrimaryScreening, ReferralNotification } from '@/db/recordTypes'
import { nextVersion } from '@/db/recordVersion'
import { STORES } from '@/db/schema'
import { serverIdOf } from '@/db/serverCopy'
import { isDamaged } from '../damaged'
import { patchRecord } from '../recordState'
import { serverNow } from '../serverTime'
import { notSendable, nothingToDo, type PushOutcome } from './pushOutcome'

const STORE = STORES.NOTIFICATIONS
const AWAITING_SERVER = 'awaiting server reconciliation by client_uuid'

/**
 * A referral is never uploaded: the server makes its own from the screening and names it in its answer.
 * Here the local one is brought to rest, or its screening is sent so that the answer comes.
 */
export async function reconcileNotification(referral: ReferralNotification): Promise<PushOutcome> {
  const passedOver = nothingToDo(referral)
  if (passedOver) return passedOver
  if (serverIdOf(referral)) {
    await bringToRest(referral.client_uuid)
    return { skipped: 'up-to-date' }
  }
  if (!referral.primary_screening_id)
    return notSendable(STORE, referral, 'no primary_screening_id to reconcile against')

  const screening = await dbGet(STORES.PRIMARY_SCREENINGS, referral.primary_screening_id).catch(() => null)
  if (screening && !serverIdOf(screening)) {
    await queueScreening(screening)
    return { ok: false, deferred: 'primary' }
  }
  // Sent once more, the screening brings the answer that was lost; after that only the queue can help.
  if (screening?.referral_created === 1 && referral.last_sync_error !== AWAITING_SERVER)
    await queueScreening(screening)
  return notSendable(STORE, referral, AWAITING_SERVER, 'server-reconcile')
}

/** Its status is the device's own affair: with a server id there is nothing left to send. */
const bringToRest = (clientUuid: string) =>
  patchRecord(STORE, clientUuid, null, (stored) => ({
    ...stored,
    sync_status: 'SYNCED',
    synced_at: serverNow(),
    last_sync_error: null,
    sync_retryable: undefined,
    last_synced_record_version: stored.record_version,
  }))

async function queueScreening(screening: PrimaryScreening) {
  const { client_uuid, sync_status } = screening
  if (sync_status === 'UNSYNCED' || isDamaged(screening)) return
  await patchRecord(STORES.PRIMARY_SCREENINGS, client_uuid, null, (stored) => ({
    ...stored,
    sync_status: 'UNSYNCED',
    last_sync_error: null,
    sync_retryable: true,
    record_version: nextVersion(stored),
    updated_at: serverNow(),
  }))
}

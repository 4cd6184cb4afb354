import { readSignedInUser } from '@/access/session'
import { messageOf } from '@/core/errors'
import { nowTimestamp } from '@/core/recordTime'
import { isFlagSet } from '@/core/text'
import { dbGet, inTransaction } from '@/db/operations'
import { nextVersion, versionOf } from '@/db/recordVersion'
import { STORES } from '@/db/schema'
import { serverIdOf } from '@/db/serverCopy'
import type { UploadOutcome } from '@/frames/register/useRecordUploads'
import { closeReferrals } from '@/records/primaryScreening'
import type { StoredScreening } from '@/records/screeningCopy'
import { requestVoid, transmitScreening } from '@/sync/primaryTransmission'
import { answered, isUpToDate, patchRecord } from '@/sync/recordState'
import { inTurn } from '@/sync/turns'
import { isLasting } from '@/sync/uploadOutcome'

/* What the register sends, and how the outcome is laid over the record as it is stored by then. */

const STORE = STORES.PRIMARY_SCREENINGS

const patchScreening = (clientUuid: string, change: (stored: StoredScreening) => StoredScreening) =>
  patchRecord(STORE, clientUuid, null, change)

/**
 * Marks a failed upload. Only what the server would refuse again leaves the queue. A record that was changed or
 * sent by someone else meanwhile stays as it is.
 */
export async function markSyncFailed(
  clientUuid: string,
  sent: StoredScreening,
  text: string,
  isRefused = false,
): Promise<StoredScreening | null> {
  const outcome = await patchScreening(clientUuid, (stored) =>
    stored.sync_status === 'SYNCED' || versionOf(stored) !== versionOf(sent)
      ? stored
      : {
          ...stored,
          sync_status: isRefused ? 'FAILED' : 'UNSYNCED',
          last_sync_error: text,
          sync_attempt_count: (stored.sync_attempt_count ?? 0) + 1,
          updated_at: nowTimestamp(),
        },
  )
  return outcome.ok ? outcome.record : null
}

async function markUploaded(sent: StoredScreening, serverId: number | string | null) {
  const outcome = await patchScreening(sent.client_uuid, (stored) => {
    const id = serverId ?? serverIdOf(stored)
    const known = { ...stored, id, server_id: id, last_sync_error: null }
    if (versionOf(stored) !== versionOf(sent))
      return { ...known, sync_status: stored.sync_status === 'SYNCED' ? 'SYNCED' : 'UNSYNCED' }
    return answered(known)
  })
  return outcome.ok ? outcome.record : null
}

const send = (sent: StoredScreening, userId: number) =>
  transmitScreening(sent, {
    referral_created: isFlagSet(sent.referral_created) ? 1 : 0,
    ...(!sent.created_by_user_id && !sent.captured_by_user_id && { captured_by_user_id: userId }),
  })

/** Sends one screening now, or the void of one that the server already has. */
export const uploadScreening = (clientUuid: string): Promise<UploadOutcome> =>
  inTurn(clientUuid, () => upload(clientUuid))

async function upload(clientUuid: string): Promise<UploadOutcome> {
  let sent: StoredScreening | null = null
  try {
    sent = await dbGet(STORE, clientUuid)
    if (!sent) throw new Error('The record was not found in the local database')
    const userId = readSignedInUser().id
    if (!userId) throw new Error('No auth')
    let serverId = serverIdOf(sent)
    if (!serverId || sent.record_status === 'VOIDED') {
      const outcome = await send(sent, userId)
      if (outcome.kind !== 'stored') {
        const record = await markSyncFailed(clientUuid, sent, outcome.why, isLasting(outcome))
        const isAnswered = outcome.kind === 'refused'
        return { record, failure: `Sync ${isAnswered ? 'failed' : 'error'}: ${outcome.why}`, isAnswered }
      }
      serverId = outcome.id
    }
    return { record: await markUploaded(sent, serverId), failure: null, isAnswered: true }
  } catch (error) {
    const text = messageOf(error) || 'Unknown'
    const record = sent && (await markSyncFailed(clientUuid, sent, text).catch(() => null))
    return { record, failure: `Sync error: ${text}`, isAnswered: true }
  }
}

/** Voids a screening on the server, then here together with its referral. Gives what went wrong, or null. */
export async function voidOnServer(
  clientUuid: string,
  serverId: number | string,
  reason: string,
): Promise<string | null> {
  const held = await dbGet(STORE, clientUuid)
  const screening = held ?? ({ client_uuid: clientUuid, id: serverId } as StoredScreening)
  const outcome = await requestVoid(screening, { user_id: readSignedInUser().id, void_reason: reason })
  if (outcome.kind === 'unheard' && outcome.failure) return 'Network error: the server did not answer'
  if (outcome.kind === 'refused') return outcome.message ?? `Void failed (${outcome.status})`
  if (outcome.kind === 'unheard') return outcome.why
  await inTransaction([STORE, STORES.NOTIFICATIONS], 'void aborted', async (transaction) => {
    const stored: StoredScreening | undefined = await transaction.get(STORE, clientUuid)
    if (!stored) return
    const record_version = nextVersion(stored)
    transaction.put(STORE, {
      ...stored,
      record_status: 'VOIDED',
      void_reason: reason,
      can_void: false,
      record_version,
      ...(isUpToDate(stored) && { last_synced_record_version: record_version }),
      updated_at: nowTimestamp(),
    })
    await closeReferrals(transaction, stored)
  })
  return null
}

import { readSignedInUser } from '@/access/session'
import { isFlagSet } from '@/core/text'
import { dbGet } from '@/db/operations'
import { STORES } from '@/db/schema'
import type { RecordUpload } from '@/frames/register/useRecordUploads'
import { transmitScreening, transmitVoid } from '@/sync/screeningTransmission'

/* What the register sends, and what it tells the officer of the outcome. */

const readScreening = (clientUuid: string) => dbGet(STORES.PRIMARY_SCREENINGS, clientUuid).catch(() => null)

/** Sends one screening now, or the void of one that the server already has. */
export async function uploadScreening(clientUuid: string): Promise<RecordUpload> {
  const stored = await readScreening(clientUuid)
  if (!readSignedInUser().id) return { record: stored, failure: 'Sync error: No auth', isAnswered: true }
  const outcome = await transmitScreening(clientUuid, {
    beside: { referral_created: isFlagSet(stored?.referral_created) ? 1 : 0 },
    refusedAs: 'FAILED',
  })
  const record = await readScreening(clientUuid)
  if (outcome.kind === 'stored') return { record, failure: null, isAnswered: true }
  const failure = `Sync ${outcome.kind === 'refused' ? 'failed' : 'error'}: ${outcome.why}`
  return { record, failure, isAnswered: outcome.kind !== 'unheard' }
}

/** Voids a screening on the server, then here together with its referral. Gives what went wrong, or null. */
export async function voidOnServer(
  client_uuid: string,
  id: number | string,
  reason: string,
): Promise<string | null> {
  const outcome = await transmitVoid({ client_uuid, id }, reason)
  if (outcome.kind === 'stored') return null
  if (outcome.kind === 'refused') return outcome.message ?? `Void failed (${outcome.status})`
  return outcome.failure ? 'Network error: the server did not answer' : outcome.why
}

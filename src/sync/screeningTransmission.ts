import { readSignedInUser } from '@/access/session'
import { APP_CONFIG } from '@/core/appConfig'
import { messageOf } from '@/core/errors'
import { nowTimestamp } from '@/core/recordTime'
import { dbGet, dbGetByIndex, inTransaction, type WriteTransaction } from '@/db/operations'
import type { PrimaryScreening, SyncStatus } from '@/db/recordTypes'
import { nextVersion } from '@/db/recordVersion'
import { STORES } from '@/db/schema'
import { hasUnsentWork, serverIdOf } from '@/db/serverCopy'
import { buildPrimaryScreeningPayload } from '@/records/primaryPayload'
import { closeReferrals } from '@/records/primaryScreening'
import { emitSyncEvent, syncLog } from './events'
import { answered, inBackoff, isUpToDate, patchRecord, startedAfresh } from './recordState'
import { FIELDS_MISSING, transmitRecord, type TransmissionOutcome } from './recordTransmission'
import { reportedRequest, type StoredAnswer, type Unheard } from './reportedRequest'
import { confirmNumber, lookByNumber, type ServerNumber } from './serverNumber'
import { inTurn } from './turns'
import { isLasting, uploadOutcome, type UploadOutcome } from './uploadOutcome'

const STORE = STORES.PRIMARY_SCREENINGS

export interface ScreeningSender {
  /** Members that an uploader adds to the upload's body. */
  beside?: Record<string, unknown>
  /** What a screening becomes that the server refuses; the engine goes on trying either way. */
  refusedAs?: SyncStatus
  /** The screening, for whoever has just read it. */
  read?: PrimaryScreening
}

interface ScreeningAnswer extends StoredAnswer {
  notification?: { id?: number | null } | null
}

const isComplete = ({ gender, captured_at, poe_code }: PrimaryScreening) =>
  Boolean(gender && captured_at && poe_code)

/**
 * A screening on its way to the server, and its void when it is void, with what becomes of its referral: for the
 * capture screen, the register, the sync centre and the sync engine alike.
 */
export async function transmitScreening(
  clientUuid: string,
  sender: ScreeningSender = {},
): Promise<TransmissionOutcome> {
  let sentStatus: PrimaryScreening['record_status'] | null = null
  const outcome = await transmitRecord(STORE, clientUuid, {
    objection: (screening) => (isComplete(screening) ? null : FIELDS_MISSING),
    send(screening) {
      sentStatus = screening.record_status
      return sentStatus === 'VOIDED'
        ? requestVoid(screening, screening.void_reason, sender)
        : upload(screening, sender)
    },
    refusedAs: sender.refusedAs,
    read: sender.read,
  })
  if (outcome.kind !== 'stored' || !sentStatus) return outcome
  emitSyncEvent('primary-synced', { client_uuid: clientUuid, server_id: outcome.id })
  // A void made meanwhile goes at once. Where only another tab tried too, that one settles the rest.
  const now = outcome.record
  return now && now.record_status !== sentStatus
    ? transmitScreening(clientUuid, { ...sender, read: now })
    : outcome
}

/**
 * Sees to it that the server has a screening before what hangs on it goes out; says why where it hasn't yet.
 * What another device captured is that one's to send.
 */
export async function sendScreeningFirst(
  clientUuid: string | null,
): Promise<{ kind: 'unsent'; why: string } | Unheard | null> {
  const stored = clientUuid ? await dbGet(STORE, clientUuid).catch(() => null) : null
  if (!stored || isCopy(stored) || serverIdOf(stored)) return null
  const isRefused = (stored._4xx_streak ?? 0) >= 1 && inBackoff(stored)
  if (isRefused) return { kind: 'unsent', why: 'The screening waits' }
  const refusedAs = stored.sync_status === 'FAILED' ? 'FAILED' : undefined
  const outcome = await transmitScreening(stored.client_uuid, { refusedAs })
  if (outcome.kind === 'stored') return null
  const { why } = outcome
  const isJudged = outcome.kind === 'unsent' || isLasting(outcome)
  return isJudged ? { kind: 'unsent', why } : { kind: 'unheard', why, failure: null }
}

/**
 * Sends a screening that the server does not know, though it may have had it before. Null when this device did not
 * make it: only the one that did has all of it.
 */
export async function sendScreeningAgain(clientUuid: string | null): Promise<TransmissionOutcome | null> {
  const stored = clientUuid ? await dbGet(STORE, clientUuid).catch(() => null) : null
  if (!stored || isCopy(stored)) return null
  if (!hasUnsentWork(stored))
    await patchRecord(STORE, stored.client_uuid, null, (now) => ({
      ...startedAfresh(now),
      sync_status: 'UNSYNCED',
    }))
  return transmitScreening(stored.client_uuid)
}

async function upload(screening: PrimaryScreening, { beside }: ScreeningSender): Promise<UploadOutcome> {
  const payload = buildPrimaryScreeningPayload(screening)
  const result = await reportedRequest<ScreeningAnswer>('/primary-screenings', {
    body: {
      ...payload,
      captured_by_user_id: payload.captured_by_user_id || readSignedInUser().id,
      ...beside,
    },
    timeoutMs: APP_CONFIG.SYNC_TIMEOUT_MS,
  })
  const outcome = uploadOutcome(result, screening)
  // Should this fail, or the page end here, the screening is sent again and heals both.
  if (outcome.kind === 'stored')
    await linkServerReferral(screening, result.body?.data?.notification?.id).catch((error: unknown) =>
      syncLog('warn', 'primary→notification id propagation failed', messageOf(error)),
    )
  return outcome
}

/** Writes the server's referral id into the referral that this device made for a screening. */
async function linkServerReferral(
  screening: Pick<PrimaryScreening, 'client_uuid' | 'referral_created'>,
  referralId: ServerNumber | null | undefined,
): Promise<void> {
  if (!referralId || screening.referral_created !== 1) return
  const referrals = await dbGetByIndex(STORES.NOTIFICATIONS, 'primary_screening_id', screening.client_uuid)
  for (const referral of referrals) {
    if (referral.id === referralId && isUpToDate(referral)) continue
    await patchRecord(STORES.NOTIFICATIONS, referral.client_uuid, null, (stored) => ({
      ...answered(stored),
      id: referralId,
      server_id: referralId,
    }))
  }
}

/** The register's copies of other devices' screenings lack what only the capture form knows. */
const isCopy = (screening: PrimaryScreening): boolean => screening.created_by_user_id == null

/**
 * Has the server void a screening, under the number that it has there today. One that was captured here is sent
 * along whole: the server may have lost it, or its answer got lost.
 */
async function requestVoid(
  screening: PrimaryScreening,
  void_reason: string | null,
  sender: ScreeningSender = {},
): Promise<UploadOutcome> {
  const confirmed = isCopy(screening) ? await confirmNumber(STORE, screening) : null
  const uploaded = confirmed ?? (await upload(screening, sender))
  // A server may refuse what it has already: then its number will do, where it shows this very record there.
  const known = isLasting(uploaded) ? serverIdOf(screening) : null
  const isShown = known && (await lookByNumber(STORE, screening)).kind === 'there'
  const there = isShown ? { kind: 'stored' as const, id: known } : uploaded
  if (there.kind !== 'stored') return there
  const { id } = there
  // Should the void fail, the device still knows that the server has the record.
  if (id !== serverIdOf(screening))
    await patchRecord(STORE, screening.client_uuid, null, (stored) => ({ ...stored, id, server_id: id }))
  const user_id = screening.voided_by_user_id ?? readSignedInUser().id ?? screening.created_by_user_id
  const result = await reportedRequest<StoredAnswer>(
    `/primary-records/${encodeURIComponent(String(id))}/void`,
    {
      method: 'PATCH',
      body: { user_id, void_reason },
      timeoutMs: APP_CONFIG.SYNC_TIMEOUT_MS,
    },
  )
  return uploadOutcome(result, screening, { addressedId: id })
}

/**
 * Voids a screening on the server first, and only when that is done here together with its referral. The device
 * may hold no more of it than its names.
 */
export const transmitVoid = (
  named: Pick<PrimaryScreening, 'client_uuid' | 'id'>,
  reason: string,
): Promise<UploadOutcome> =>
  inTurn(named.client_uuid, async () => {
    const screening = (await dbGet(STORE, named.client_uuid)) ?? (named as PrimaryScreening)
    const outcome = await requestVoid(screening, reason)
    if (outcome.kind === 'stored') await markVoided(named.client_uuid, reason)
    return outcome
  })

async function markVoided(clientUuid: string, void_reason: string): Promise<void> {
  const mark = async (transaction: WriteTransaction) => {
    const stored = await transaction.get(STORE, clientUuid)
    if (!stored) return
    const record_version = nextVersion(stored)
    transaction.put(STORE, {
      ...stored,
      record_status: 'VOIDED',
      void_reason,
      can_void: false,
      record_version,
      ...(isUpToDate(stored) && { last_synced_record_version: record_version }),
      updated_at: nowTimestamp(),
    })
    await closeReferrals(transaction, stored)
  }
  await inTransaction([STORE, STORES.NOTIFICATIONS], 'void aborted', mark)
}

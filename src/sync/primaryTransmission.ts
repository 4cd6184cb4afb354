import { readSignedInUser } from '@/access/session'
import { APP_CONFIG } from '@/core/appConfig'
import { messageOf } from '@/core/errors'
import { requestJson } from '@/core/http'
import { dbGetByIndex } from '@/db/operations'
import type { PrimaryScreening } from '@/db/recordTypes'
import { STORES } from '@/db/schema'
import { serverIdOf } from '@/db/serverCopy'
import { buildPrimaryScreeningPayload } from '@/records/primaryPayload'
import { syncLog } from './events'
import { answered, isUpToDate, patchRecord } from './recordState'
import { uploadOutcome, type StoredAnswer, type UploadOutcome } from './uploadOutcome'

type Send = typeof requestJson

interface ScreeningAnswer extends StoredAnswer {
  notification?: { id?: number | null } | null
}

/**
 * Carries one screening to the server, and its void when it is void: the upload's body can't say so. The
 * server's referral is noted on this device's own; the outcome is marked on the screening by the caller.
 * `beside` adds members to the body.
 */
export async function transmitScreening(
  screening: PrimaryScreening,
  beside: Record<string, unknown> = {},
  send: Send = requestJson,
): Promise<UploadOutcome> {
  if (screening.record_status !== 'VOIDED') return upload(screening, beside, send)
  const user_id = readSignedInUser().id ?? screening.created_by_user_id
  return requestVoid(screening, { user_id, void_reason: screening.void_reason }, beside, send)
}

async function upload(
  screening: PrimaryScreening,
  beside: Record<string, unknown>,
  send: Send,
): Promise<UploadOutcome> {
  const result = await send<ScreeningAnswer>('/primary-screenings', {
    body: { ...buildPrimaryScreeningPayload(screening), ...beside },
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

/** The register's copies of other devices' screenings lack what only the capture form knows. */
const isCopy = (screening: PrimaryScreening): boolean => screening.created_by_user_id == null

/**
 * The server's number of a screening as it is today: after a restore from a backup numbers are given out
 * anew, and the one that this device remembers may be a stranger's.
 */
async function confirmServerId(
  screening: PrimaryScreening,
  beside: Record<string, unknown>,
  send: Send,
): Promise<UploadOutcome> {
  const known = serverIdOf(screening)
  if (known && isCopy(screening)) {
    const result = await send<ScreeningAnswer>(`/primary-records/${encodeURIComponent(String(known))}`, {
      query: { user_id: readSignedInUser().id },
      timeoutMs: APP_CONFIG.SYNC_TIMEOUT_MS,
    })
    const outcome = uploadOutcome(result, screening)
    if (outcome.kind === 'stored' || !result.body) return outcome
  }
  return upload(screening, beside, send)
}

/** Has the server void a screening. */
export async function requestVoid(
  screening: PrimaryScreening,
  body: { user_id: number | null | undefined; void_reason: string | null },
  beside: Record<string, unknown> = {},
  send: Send = requestJson,
): Promise<UploadOutcome> {
  const confirmed = await confirmServerId(screening, beside, send)
  if (confirmed.kind !== 'stored') return confirmed
  const { id } = confirmed
  // Should the void fail, the device still knows that the server has the record.
  if (id !== serverIdOf(screening))
    await patchRecord(STORES.PRIMARY_SCREENINGS, screening.client_uuid, null, (stored) => ({
      ...stored,
      id,
      server_id: id,
    }))
  const result = await send<StoredAnswer>(`/primary-records/${encodeURIComponent(String(id))}/void`, {
    method: 'PATCH',
    body,
    timeoutMs: APP_CONFIG.SYNC_TIMEOUT_MS,
  })
  return uploadOutcome(result, screening, { addressedId: id })
}

/** Writes the server's referral id into the referral that this device made for a screening. */
async function linkServerReferral(
  screening: Pick<PrimaryScreening, 'client_uuid' | 'referral_created'>,
  referralId: number | string | null | undefined,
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

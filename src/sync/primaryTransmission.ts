import { readSignedInUser } from '@/access/session'
import { APP_CONFIG } from '@/core/appConfig'
import { refusal, requestJson, type RequestOptions, type RequestResult } from '@/core/http'
import { dbGetByIndex } from '@/db/operations'
import type { PrimaryScreening } from '@/db/recordTypes'
import { STORES } from '@/db/schema'
import { serverIdOf } from '@/db/serverCopy'
import { buildPrimaryScreeningPayload } from '@/records/primaryPayload'
import { answered, isUpToDate, patchRecord } from './recordState'

export interface ScreeningAnswer {
  id?: number | null
  notification?: { id?: number | null } | null
}

export interface ScreeningTransmission {
  /** The answer that decides: the upload's, or the void's when that was the last step. */
  result: RequestResult<ScreeningAnswer>
  /** The server's id of the screening as far as known now. */
  serverId: number | string | null
}

const accepted = (result: RequestResult) => result.ok && refusal(result) === null

const underWay = new Map<string, Promise<ScreeningTransmission>>()

/**
 * Carries one screening to the server, and its void when it is void: the upload's body can't say so.
 * What the server answered is judged, and marked on the record, by the caller. `beside` adds members
 * to the body. Uploaders that come upon the same screening at the same time share one answer.
 */
export function transmitScreening(
  screening: PrimaryScreening,
  beside: Record<string, unknown> = {},
  send: typeof requestJson = requestJson,
): Promise<ScreeningTransmission> {
  // An attempt raises the version; only another content makes another upload.
  const { record_version: _attempt, ...content } = buildPrimaryScreeningPayload(screening)
  const key = JSON.stringify([screening.record_status, screening.void_reason, content])
  const transmission =
    underWay.get(key) ?? transmit(screening, beside, send).finally(() => underWay.delete(key))
  underWay.set(key, transmission)
  return transmission
}

async function transmit(
  screening: PrimaryScreening,
  beside: Record<string, unknown>,
  send: typeof requestJson,
): Promise<ScreeningTransmission> {
  const voided = screening.record_status === 'VOIDED'
  let serverId = serverIdOf(screening)
  if (!voided || !serverId || (await awaitsReferral(screening))) {
    const result = await send<ScreeningAnswer>('/primary-screenings', {
      body: { ...buildPrimaryScreeningPayload(screening), ...beside },
      timeoutMs: APP_CONFIG.SYNC_TIMEOUT_MS,
    })
    serverId = result.body?.data?.id ?? serverId
    if (!voided || !accepted(result)) return { result, serverId }
    if (!serverId) {
      const body = { success: false, message: 'The server did not say which record to void' }
      return { result: { ...result, body }, serverId }
    }
    await keepServerId(screening.client_uuid, serverId)
    await linkServerReferral(screening, result.body?.data?.notification?.id)
  }
  const result = await requestVoid(
    serverId,
    {
      user_id: readSignedInUser().id ?? screening.created_by_user_id,
      void_reason: screening.void_reason,
    },
    { timeoutMs: APP_CONFIG.SYNC_TIMEOUT_MS },
    send,
  )
  if (result.status !== 404) return { result, serverId }
  // The server lost the record: the next attempt brings it there again, and then voids it.
  await keepServerId(screening.client_uuid, null)
  return { result, serverId: null }
}

/** Asks the server to void a screening that it holds. */
export const requestVoid = (
  serverId: number | string,
  body: { user_id: number | null | undefined; void_reason: string | null },
  options: Pick<RequestOptions, 'timeoutMs'> = {},
  send: typeof requestJson = requestJson,
): Promise<RequestResult<ScreeningAnswer>> =>
  send(`/primary-records/${encodeURIComponent(String(serverId))}/void`, { method: 'PATCH', body, ...options })

/** Only the answer to an upload names the server's referral; a page that was closed may have missed it. */
async function awaitsReferral({ client_uuid, referral_created }: PrimaryScreening): Promise<boolean> {
  if (referral_created !== 1) return false
  const referrals = await dbGetByIndex(STORES.NOTIFICATIONS, 'primary_screening_id', client_uuid)
  return referrals.some((referral) => !serverIdOf(referral))
}

// A void that fails after the upload must not forget that the server knows the record.
const keepServerId = (clientUuid: string, id: number | string | null) =>
  patchRecord(STORES.PRIMARY_SCREENINGS, clientUuid, null, (stored) => ({ ...stored, id, server_id: id }))

/** Writes the server's referral id into the referral that this device made for a screening. */
export async function linkServerReferral(
  screening: Pick<PrimaryScreening, 'client_uuid' | 'referral_created'>,
  referralId: number | string | null | undefined,
): Promise<void> {
  if (!referralId || screening.referral_created !== 1) return
  const referrals = await dbGetByIndex(STORES.NOTIFICATIONS, 'primary_screening_id', screening.client_uuid)
  for (const referral of referrals) {
    if (referral.id && isUpToDate(referral)) continue
    await patchRecord(STORES.NOTIFICATIONS, referral.client_uuid, null, (stored) => ({
      ...answered(stored),
      id: referralId,
      server_id: referralId,
    }))
  }
}

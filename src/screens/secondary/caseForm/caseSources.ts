import { requestJson } from '@/core/http'
import { dbGet, safeDbPut } from '@/db/operations'
import type { PrimaryScreening, ReferralNotification, SecondaryCase } from '@/db/recordTypes'
import { STORES } from '@/db/schema'
import { asServerCopy } from '@/db/serverCopy'
import { isUpToDate } from '@/sync/recordState'
import { isOnline } from '@/sync/triggers'
import { storeCaseCopy, type ServerCaseCopy } from '@/records/caseCopy'
import { isFinished } from '@/records/caseOutcome'
import { casesOfReferral } from '@/records/casesOfReferral'

/** Where the form finds a referral, its screening and its case: on this device, else on the server. */

const TIMEOUT_MS = 8000
const CASE_TIMEOUT_MS = 5000

async function ask<T>(
  path: string,
  query: Record<string, unknown>,
  timeoutMs = TIMEOUT_MS,
): Promise<T | null> {
  if (!isOnline()) return null
  const { ok, body, status } = await requestJson<T>(path, {
    query: query as Record<string, string | number>,
    timeoutMs,
  })
  if (ok && body?.success !== false && body?.data) return body.data
  console.warn('[SecondaryScreening] no answer that helps', path.split('/')[1], status)
  return null
}

/** Kept for the next time; the form works without that too. */
const keepScreening = (record: PrimaryScreening) =>
  safeDbPut(STORES.PRIMARY_SCREENINGS, asServerCopy(record)).catch(() => {})

export async function findReferral(uuid: string, user_id: number): Promise<ReferralNotification | null> {
  const stored = await dbGet(STORES.NOTIFICATIONS, uuid)
  if (stored) return stored
  const answer = await ask<{
    notification?: ReferralNotification | null
    primary_screening?: PrimaryScreening | null
  }>(`/notifications/by-uuid/${encodeURIComponent(uuid)}`, { user_id })
  if (!answer?.notification?.client_uuid) return null
  const referral = asServerCopy(answer.notification)
  await safeDbPut(STORES.NOTIFICATIONS, referral).catch(() => {})
  if (answer.primary_screening?.client_uuid) await keepScreening(answer.primary_screening)
  return referral
}

export async function findScreening(
  { client_uuid, server_uuid, primary_screening_id, primary_uuid }: ReferralNotification,
  user_id: number,
): Promise<PrimaryScreening | null> {
  // A mirrored referral names its screening by the server's number, and the uuid beside it.
  for (const name of [primary_screening_id, primary_uuid]) {
    const stored = name ? await dbGet(STORES.PRIMARY_SCREENINGS, name) : null
    if (stored) return stored
  }
  if (!primary_screening_id) return null
  const answer = await ask<PrimaryScreening[] | { items?: PrimaryScreening[] }>('/primary-screenings', {
    notification_id: server_uuid ?? client_uuid,
    user_id,
    per_page: 1,
  })
  const [found] = Array.isArray(answer) ? answer : (answer?.items ?? [])
  if (!found?.client_uuid) return null
  await keepScreening(found)
  return found
}

const findStoredCase = async (referral: ReferralNotification, uuid: string) => {
  const found = await casesOfReferral({ ...referral, client_uuid: uuid })
  return found.find(({ deleted_at }) => !deleted_at) ?? found[0] ?? null
}

/** The referral's case, as the server has it where that is newer. */
export async function findCase(
  referral: ReferralNotification,
  uuid: string,
  user_id: number,
): Promise<SecondaryCase | null> {
  const stored = await findStoredCase(referral, uuid)
  // What is finished, or has not been sent yet, would not be replaced: nobody waits for the server then.
  if (stored && (isFinished(stored) || !isUpToDate(stored))) return stored
  const copy = await ask<ServerCaseCopy>(
    `/secondary-screenings/by-notification/${encodeURIComponent(referral.server_uuid ?? uuid)}`,
    { user_id },
    CASE_TIMEOUT_MS,
  )
  if (!copy?.client_uuid) return stored
  const isTaken = await storeCaseCopy(copy, uuid).catch(() => false)
  return isTaken ? findStoredCase(referral, uuid) : stored
}

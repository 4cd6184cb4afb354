import { requestJson, type RequestOptions } from '@/core/http'
import { isOnline } from '@/core/online'
import { getDeviceId } from '@/db/device'
import { dbGet, safeDbPut } from '@/db/operations'
import type { PrimaryScreening, ReferralNotification, SecondaryCase } from '@/db/recordTypes'
import { STORES } from '@/db/schema'
import { asServerCopy, serverIdOf } from '@/db/serverCopy'
import { isUpToDate } from '@/sync/recordState'
import { storeCaseCopy, type ServerCaseCopy } from '@/records/caseCopy'
import { isFinished } from '@/records/caseOutcome'
import { casesOfReferral, isName } from '@/records/casesOfReferral'
import { storeScreeningItems } from '@/records/screeningCopy'

/** Where the form finds a referral, its screening and its case: on this device, else on the server. */

const TIMEOUT_MS = 8000
const CASE_TIMEOUT_MS = 5000

interface Answer<T> {
  data: T | null
  /** The server looked, and has none. */
  isMissing: boolean
}

async function ask<T>(
  path: string,
  query: RequestOptions['query'],
  timeoutMs = TIMEOUT_MS,
): Promise<Answer<T>> {
  if (!isOnline()) return { data: null, isMissing: false }
  const { ok, body, status } = await requestJson<T>(path, { query, timeoutMs })
  const data = ok && body?.success !== false ? (body?.data ?? null) : null
  const isMissing = status === 404 || (ok && body?.success === true && !data)
  if (!data && !isMissing)
    console.warn('[SecondaryScreening] no answer that helps', path.split('/')[1], status)
  return { data, isMissing }
}

export async function findReferral(uuid: string, user_id: number): Promise<ReferralNotification | null> {
  const stored = await dbGet(STORES.NOTIFICATIONS, uuid)
  if (stored) return stored
  const { data: answer } = await ask<{
    notification?: ReferralNotification | null
    primary_screening?: PrimaryScreening | null
  }>(`/notifications/by-uuid/${encodeURIComponent(uuid)}`, { user_id })
  if (!answer?.notification?.client_uuid) return null
  const referral = asServerCopy(answer.notification)
  await safeDbPut(STORES.NOTIFICATIONS, referral).catch(() => {})
  if (answer.primary_screening?.client_uuid) await storeScreeningItems([answer.primary_screening])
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
  const { data: answer } = await ask<PrimaryScreening[] | { items?: PrimaryScreening[] }>(
    '/primary-screenings',
    {
      notification_id: server_uuid ?? client_uuid,
      user_id,
      per_page: 1,
    },
  )
  const [found] = Array.isArray(answer) ? answer : (answer?.items ?? [])
  if (!found?.client_uuid) return null
  await storeScreeningItems([found])
  return found
}

const findStoredCase = async (referral: ReferralNotification, uuid: string) => {
  const found = await casesOfReferral({ ...referral, client_uuid: uuid })
  return found.find(({ deleted_at }) => !deleted_at) ?? found[0] ?? null
}

/**
 * The server's copy of a referral's case. It knows the uuid of a referral that this device made only where
 * the case was opened by that name, its own uuid and number always.
 */
async function askForCase(referral: ReferralNotification, uuid: string, user_id: number) {
  const isMadeHere = referral.device_id === getDeviceId() && !referral.server_uuid
  const names = [referral.server_uuid || uuid, isMadeHere && serverIdOf(referral)].filter(Boolean)
  for (const name of names) {
    const path = `/secondary-screenings/by-notification/${encodeURIComponent(String(name))}`
    const { data, isMissing } = await ask<ServerCaseCopy>(path, { user_id }, CASE_TIMEOUT_MS)
    const traveller = data?.primary_screening_id
    // The number may be another traveller's by now.
    if (!isMissing) return isName(traveller) && traveller !== referral.primary_screening_id ? null : data
  }
  return null
}

/** The referral's case, as the server has it where that is newer. */
export async function findCase(
  referral: ReferralNotification,
  uuid: string,
  user_id: number,
): Promise<SecondaryCase | null> {
  const stored = await findStoredCase(referral, uuid)
  // What is finished, or has not been sent yet, would not be replaced: nobody waits for the server then.
  const isSettled = stored && (isFinished(stored) || !isUpToDate(stored))
  if (isSettled && !stored.is_partial) return stored
  const copy = await askForCase(referral, uuid, user_id)
  if (!copy?.client_uuid) return stored
  const isTaken = await storeCaseCopy(copy, uuid).catch(() => false)
  return isTaken ? findStoredCase(referral, uuid) : stored
}

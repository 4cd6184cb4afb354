import { requestJson, type RequestOptions } from '@/core/http'
import { isOnline } from '@/core/online'
import { withTimeout } from '@/core/timeLimit'
import { dbGet, safeDbPut } from '@/db/operations'
import type { PrimaryScreening, ReferralNotification, SecondaryCase } from '@/db/recordTypes'
import { STORES } from '@/db/schema'
import { asServerCopy } from '@/db/serverCopy'
import { takeCaseCopy } from '@/sync/caseNotices'
import { findCaseThere } from '@/sync/caseOnServer'
import { storedCaseOf, transmitCase } from '@/sync/caseTransmission'
import { isUpToDate } from '@/sync/recordState'
import { isFinished } from '@/records/caseOutcome'
import { storeScreeningItems } from '@/records/screeningCopy'

/** Where the form finds a referral, its screening and its case: on this device, else on the server. */

const TIMEOUT_MS = 8000
const CASE_TIMEOUT_MS = 5000

interface Answer<T> {
  data: T | null
  /** The server looked, and has none. */
  isMissing: boolean
}

async function ask<T>(path: string, query: RequestOptions['query']): Promise<Answer<T>> {
  if (!isOnline()) return { data: null, isMissing: false }
  const { ok, body, status } = await requestJson<T>(path, { query, timeoutMs: TIMEOUT_MS })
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

/** The referral's case, with what others have done to it where the server tells it soon. */
export async function findCase(
  referral: ReferralNotification,
  uuid: string,
  userId: number,
): Promise<SecondaryCase | null> {
  const named = { ...referral, client_uuid: uuid }
  const stored = await storedCaseOf(named)
  if (!isOnline() || (stored && isFinished(stored) && !stored.is_partial)) return stored
  const soon = <T>(work: Promise<T>) => withTimeout(work, CASE_TIMEOUT_MS).catch(() => null)
  // Its upload brings both sides together.
  if (stored && !isUpToDate(stored))
    await soon(transmitCase(stored.client_uuid, { userId, codes: 'checked' }))
  else {
    const there = await soon(findCaseThere(named))
    if (there?.kind !== 'there') return stored
    await takeCaseCopy(there.data, uuid).catch(() => {})
  }
  return storedCaseOf(named)
}

import { readSignedInUser } from '@/access/session'
import { listedIn, requestJson } from '@/core/http'
import { isOnline } from '@/core/online'
import { withTimeout } from '@/core/timeLimit'
import { dbGet, safeDbPut } from '@/db/operations'
import type { PrimaryScreening, ReferralNotification, SecondaryCase } from '@/db/recordTypes'
import { STORES } from '@/db/schema'
import { asServerCopy } from '@/db/serverCopy'
import type { ServerCaseCopy } from '@/records/caseCopy'
import { isFinished } from '@/records/caseOutcome'
import { storeScreeningItems } from '@/records/screeningCopy'
import { findCaseThere, findReferralThere } from '@/sync/caseOnServer'
import { transmitCase } from '@/sync/caseTransmission'
import { isUpToDate } from '@/sync/recordState'
import { joinCasesOf, takeCaseCopy } from '@/sync/sharedCase'

/* Where queue and form find a referral, its screening and its case: on this device, else on the server. */

/** The traveller stands at the desk: a slow server does not keep the officer waiting. */
const TIMEOUT_MS = 5000
const soon = <T>(work: Promise<T>): Promise<T | null> => withTimeout(work, TIMEOUT_MS).catch(() => null)

export async function findReferral(uuid: string): Promise<ReferralNotification | null> {
  const stored = await dbGet(STORES.NOTIFICATIONS, uuid)
  if (stored || !isOnline()) return stored
  const seen = await findReferralThere(uuid)
  const { notification, primary_screening } = seen.kind === 'there' ? seen.data : {}
  if (!notification?.client_uuid) return null
  const referral = asServerCopy(notification)
  await safeDbPut(STORES.NOTIFICATIONS, referral).catch(() => {})
  if (primary_screening?.client_uuid) await storeScreeningItems([primary_screening])
  return referral
}

export async function findScreening({
  client_uuid,
  server_uuid,
  primary_screening_id,
  primary_uuid,
}: ReferralNotification): Promise<PrimaryScreening | null> {
  // A mirrored referral names its screening by the server's number, and the uuid beside it.
  for (const name of [primary_screening_id, primary_uuid]) {
    const stored = name ? await dbGet(STORES.PRIMARY_SCREENINGS, name) : null
    if (stored) return stored
  }
  if (!primary_screening_id || !isOnline()) return null
  const answer = await requestJson('/primary-screenings', {
    query: { notification_id: server_uuid ?? client_uuid, user_id: readSignedInUser().id, per_page: 1 },
    timeoutMs: TIMEOUT_MS,
  })
  const found = listedIn<PrimaryScreening>(answer)?.items[0]
  if (!found?.client_uuid) return null
  await storeScreeningItems([found])
  return found
}

/** Asks for the referral's case, and keeps here what the server tells of it. Null where nobody has answered. */
async function lookForCase(referral: ReferralNotification): Promise<Partial<ServerCaseCopy> | null> {
  const seen = await soon(findCaseThere(referral))
  if (seen?.kind === 'nothing' && seen.status === 404) return {}
  if (seen?.kind !== 'there') return null
  if (seen.data.client_uuid) await takeCaseCopy(seen.data, referral.client_uuid).catch(() => {})
  return seen.data
}

/** The referral of whose case the queue has just heard: the form, which opens next, need not ask again. */
let lastLook: { uuid: string; at: number } | null = null
const LOOK_HOLDS_MS = 3000

/** Forgets that look, which holds for one opening, and says whether it still held for this referral. */
function spendLook(uuid: string): boolean {
  const holds = lastLook?.uuid === uuid && performance.now() - lastLook.at < LOOK_HOLDS_MS
  lastLook = null
  return holds
}

/** Asks at once for all that the form needs of a traveller. Gives what the server tells of his case. */
export async function fetchTraveller(
  referral: ReferralNotification,
): Promise<Partial<ServerCaseCopy> | null> {
  const [told] = await Promise.all([lookForCase(referral), findScreening(referral).catch(() => null)])
  lastLook = told && { uuid: referral.client_uuid, at: performance.now() }
  return told
}

/**
 * Brings the referral's case together with what others have done to it, where the server tells it soon: what waits
 * here goes there first.
 */
export async function syncCaseOf(
  referral: ReferralNotification,
  userId: number,
): Promise<SecondaryCase | null> {
  const stored = await joinCasesOf(referral)
  if (!isOnline() || (stored && isFinished(stored) && !stored.is_partial)) return stored
  // Its upload brings both sides together.
  if (stored && !isUpToDate(stored))
    await soon(transmitCase(stored.client_uuid, { userId, codes: 'checked' }))
  else if (!spendLook(referral.client_uuid)) await lookForCase(referral)
  return joinCasesOf(referral)
}

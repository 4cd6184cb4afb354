import { readSignedInUser } from '@/access/session'
import { APP_CONFIG } from '@/core/appConfig'
import { refusal, type RequestOptions } from '@/core/http'
import { dbGet } from '@/db/operations'
import type { ReferralNotification, SecondaryCase } from '@/db/recordTypes'
import { STORES } from '@/db/schema'
import { serverIdOf } from '@/db/serverCopy'
import type { ServerCaseCopy } from '@/records/caseCopy'
import { isName } from '@/records/casesOfReferral'
import { reportedRequest, type Unheard } from './reportedRequest'
import { isSomebodyElses, noteNumber } from './serverNumber'

/* How the server holds a case now. */

export type CaseThere =
  | { kind: 'there'; copy: ServerCaseCopy }
  /** The server has no such case, or somebody else's under its number. */
  | { kind: 'none' }
  | Unheard

/** `meant` is the case under the address, for a server that tells a state without its name. */
async function ask(path: string, query?: RequestOptions['query'], meant?: string): Promise<CaseThere> {
  const result = await reportedRequest<ServerCaseCopy>(path, {
    query,
    timeoutMs: APP_CONFIG.SYNC_TIMEOUT_MS,
  })
  const { body, status, failure } = result
  const copy = body?.success === false ? null : body?.data
  const client_uuid = copy?.client_uuid ?? (copy?.id ? meant : null)
  if (copy && client_uuid) {
    if (copy.id) noteNumber(client_uuid, copy.id)
    return { kind: 'there', copy: { ...copy, client_uuid } }
  }
  // A reader who may not see it learns no more than that.
  if ([403, 404].includes(status) || (body?.success === true && !copy)) return { kind: 'none' }
  return { kind: 'unheard', why: refusal(result) ?? `HTTP ${status}`, failure }
}

/** Whoever opened a case may not be the one who can see it now. */
const askAsReader = (path: string, meant?: string) => ask(path, { user_id: readSignedInUser().id }, meant)

/** A case that the server has had, with its lists where it tells them to this reader. */
export async function readCaseThere(record: SecondaryCase): Promise<CaseThere> {
  const path = encodeURIComponent(String(serverIdOf(record)))
  const { client_uuid } = record
  const whole = await askAsReader(`/screening-records/${path}`, client_uuid)
  // Without a reader the server tells the state alone, whoever may see the case.
  const found =
    whole.kind === 'none' ? await ask(`/secondary-screenings/${path}`, undefined, client_uuid) : whole
  if (found.kind !== 'there') return found
  return isSomebodyElses(found.copy, client_uuid) ? { kind: 'none' } : found
}

interface CopyWithTraveller extends ServerCaseCopy {
  primary_screening?: { client_uuid?: string | null } | null
}

/**
 * The case that the server holds on a referral, whoever opened it. It knows its own name of the referral always,
 * that of this device only where a case was opened by it. Its number may have gone to another traveller, so the
 * answer must name the same one.
 */
export async function findCaseThere(referral: ReferralNotification): Promise<CaseThere> {
  const { server_uuid, client_uuid, primary_screening_id, primary_uuid } = referral
  const travellers = [primary_screening_id, primary_uuid].filter(isName)
  let last: CaseThere = { kind: 'none' }
  for (const name of new Set([server_uuid, client_uuid, serverIdOf(referral)])) {
    if (!name) continue
    last = await askAsReader(`/secondary-screenings/by-notification/${encodeURIComponent(String(name))}`)
    if (last.kind === 'unheard') return last
    if (last.kind === 'none') continue
    const { primary_screening, primary_screening_id: named } = last.copy as CopyWithTraveller
    const traveller = primary_screening?.client_uuid ?? named
    if (!isName(traveller) || !travellers.length || travellers.includes(traveller)) return last
    last = { kind: 'none' }
  }
  return last
}

/** The same for the referral of a case as this device stores it. */
export async function findFirstCase(record: SecondaryCase): Promise<CaseThere> {
  const { notification_id, primary_screening_id } = record
  const referral = notification_id
    ? await dbGet(STORES.NOTIFICATIONS, notification_id).catch(() => null)
    : null
  if (referral) return findCaseThere(referral)
  if (!notification_id) return { kind: 'none' }
  return findCaseThere({ client_uuid: notification_id, primary_screening_id } as ReferralNotification)
}

import { dbGet } from '@/db/operations'
import { STORES } from '@/db/schema'
import { serverIdOf } from '@/db/serverCopy'
import { findReferralThere, learnReferralName } from '@/sync/caseOnServer'
import { isTrusted, noteNumber, type ServerNumber } from '@/sync/serverNumber'

/**
 * The server's number of a referral as it is today: a restored server gives numbers out anew, and the one that is
 * remembered may be a stranger's. Null when the server has none, undefined when it did not answer.
 */
export async function currentReferralNumber(uuid: string): Promise<ServerNumber | null | undefined> {
  const stored = await dbGet(STORES.NOTIFICATIONS, uuid)
  const known = serverIdOf(stored)
  if (!stored || !known) return null
  if (isTrusted(uuid, known)) return known
  const seen = await findReferralThere(stored.server_uuid ?? (await learnReferralName(stored)) ?? uuid)
  if (seen.kind === 'unheard') return undefined
  const id = seen.kind === 'there' && serverIdOf(seen.data.notification)
  if (id) noteNumber(uuid, id)
  // One that can't tell is asked by the number that it gave last.
  return id || (seen.kind === 'nothing' && seen.status === 404 ? null : known)
}

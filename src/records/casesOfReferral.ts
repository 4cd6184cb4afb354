import { dbGetByIndex, type WriteTransaction } from '@/db/operations'
import type { ReferralNotification, SecondaryCase } from '@/db/recordTypes'
import { STORES } from '@/db/schema'
import { serverIdOf } from '@/db/serverCopy'
import { isFinished } from './caseOutcome'

/*
 * Records know each other by the uuids that their devices gave them. A number of the server's is no name: one that
 * was restored from a backup gives it to a stranger.
 */

const CASES = STORES.SECONDARY_SCREENINGS

export const isName = (link: unknown): link is string => Boolean(link) && !/^\d+$/.test(String(link))

export type NamedReferral = Pick<ReferralNotification, 'client_uuid' | 'primary_screening_id'>

/** A case names its referral, and whoever made it the traveller's screening: of each there is one. */
const linksTo = ({ client_uuid, primary_screening_id }: NamedReferral) =>
  (
    [
      ['notification_id', client_uuid],
      ['primary_screening_id', primary_screening_id],
    ] as const
  ).filter(([, name]) => isName(name))

/** Each once. Should there be two, the one that counts comes first: what is finished, then what the server has. */
function inOrder(found: SecondaryCase[]): SecondaryCase[] {
  const weight = (each: SecondaryCase) =>
    (each.deleted_at ? 0 : 4) + (isFinished(each) ? 2 : 0) + (serverIdOf(each) ? 1 : 0)
  const cases = [...new Map(found.map((each) => [each.client_uuid, each])).values()]
  return cases.sort((one, other) => weight(other) - weight(one))
}

/** The cases opened on a referral, deleted ones too. What can't be read counts as none. */
export async function casesOfReferral(referral: NamedReferral): Promise<SecondaryCase[]> {
  const found = linksTo(referral).map(([index, name]) => dbGetByIndex(CASES, index, name).catch(() => []))
  return inOrder((await Promise.all(found)).flat())
}

/** The same within a transaction, without the deleted ones. */
export async function casesNow(
  transaction: WriteTransaction,
  referral: NamedReferral,
): Promise<SecondaryCase[]> {
  const found: SecondaryCase[] = []
  for (const [index, name] of linksTo(referral))
    for (const key of await transaction.keysByIndex(CASES, index, name)) {
      const stored = await transaction.get(CASES, key)
      if (stored && !stored.deleted_at) found.push(stored)
    }
  return inOrder(found)
}

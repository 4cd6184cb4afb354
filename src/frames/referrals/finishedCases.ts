import { readSignedInUser } from '@/access/session'
import { messageOf } from '@/core/errors'
import { onStoreWrites } from '@/db/changes'
import { dbGetMany, inTransaction } from '@/db/operations'
import type { SecondaryCase } from '@/db/recordTypes'
import { STORES } from '@/db/schema'
import { casesOfReferral } from '@/records/casesOfReferral'
import { serverNow } from '@/sync/serverTime'
import { isFinished } from '@/records/caseOutcome'
import { findReferrals, type ReferralSummary } from './storedReferrals'

const CASES = STORES.SECONDARY_SCREENINGS

export const closingTimeOf = (stored: Pick<SecondaryCase, 'dispositioned_at' | 'closed_at'>): string =>
  stored.dispositioned_at || stored.closed_at || serverNow()

/** Closes a referral because its case is finished. Nothing of it is left to send, so its version stays. */
export const closeReferral = (clientUuid: string, closed_at: string): Promise<void> =>
  inTransaction([STORES.NOTIFICATIONS], 'closing aborted', async (transaction) => {
    const stored = await transaction.get(STORES.NOTIFICATIONS, clientUuid)
    if (!stored || stored.status === 'CLOSED') return
    transaction.put(STORES.NOTIFICATIONS, {
      ...stored,
      status: 'CLOSED',
      closed_at,
      updated_at: serverNow(),
    })
  })

const isDone = (stored: SecondaryCase | undefined): stored is SecondaryCase =>
  Boolean(stored) && !stored!.deleted_at && isFinished(stored!)

/**
 * Closes the referrals whose case is finished, sent or not. All that wait are looked at once;
 * after that only the cases that were written to since.
 */
export function followFinishedCases() {
  const written = new Set<IDBValidKey>()
  let isLookedThrough = false
  const stop = onStoreWrites((writes) => {
    for (const key of writes.get(CASES) ?? []) written.add(key)
  })

  async function caseOf({ uuid, traveller }: ReferralSummary): Promise<SecondaryCase | undefined> {
    const cases = await casesOfReferral({ client_uuid: uuid, primary_screening_id: traveller })
    return cases.find(({ deleted_at }) => !deleted_at)
  }

  async function reconcileStaleNotifications(): Promise<void> {
    const { poe_code } = readSignedInUser()
    if (!poe_code || (isLookedThrough && !written.size)) return
    const keys = [...written]
    written.clear()
    try {
      const waiting = await findReferrals(
        (each) =>
          !each.isDeleted && each.status !== 'CLOSED' && each.serverId > 0 && each.poe_code === poe_code,
      )
      const changed = isLookedThrough ? (await dbGetMany(CASES, keys)).filter(isDone) : []
      const names = new Set(
        changed.flatMap((stored) => [stored.notification_id, stored.primary_screening_id]),
      )
      const concerned = isLookedThrough
        ? waiting.filter(({ uuid, traveller }) => names.has(uuid) || names.has(traveller))
        : waiting
      for (const each of concerned) {
        const stored = await caseOf(each)
        if (isDone(stored)) await closeReferral(each.uuid, closingTimeOf(stored))
      }
      isLookedThrough = true
    } catch (error) {
      for (const key of keys) written.add(key)
      console.warn('[NQ] reconcileStaleNotifications', messageOf(error))
    }
  }

  return { reconcileStaleNotifications, stop }
}

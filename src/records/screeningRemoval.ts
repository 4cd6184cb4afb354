import { inTransaction } from '@/db/operations'
import { nextVersion } from '@/db/recordVersion'
import { STORES } from '@/db/schema'
import { AS_EDITED } from './caseSave'
import { casesNow } from './casesOfReferral'

const { PRIMARY_SCREENINGS, NOTIFICATIONS, SECONDARY_SCREENINGS } = STORES

/**
 * Deletes a screening that the server does not take, and with it the referral: nobody shall wait for a traveller
 * who is on no record. While a case hangs on it nothing is deleted: the screening is sent again, or the case could
 * never follow. Tells whether it is gone.
 */
export const removeScreening = (clientUuid: string): Promise<boolean> =>
  inTransaction(
    [PRIMARY_SCREENINGS, NOTIFICATIONS, SECONDARY_SCREENINGS],
    'The screening was not deleted',
    async (transaction) => {
      const referrals = await transaction.keysByIndex(NOTIFICATIONS, 'primary_screening_id', clientUuid)
      const named = { client_uuid: '', primary_screening_id: clientUuid }
      if ((await casesNow(transaction, named)).length) {
        const stored = await transaction.get(PRIMARY_SCREENINGS, clientUuid)
        if (stored)
          transaction.put(PRIMARY_SCREENINGS, {
            ...stored,
            ...AS_EDITED,
            record_version: nextVersion(stored),
          })
        return false
      }
      for (const key of referrals) transaction.delete(NOTIFICATIONS, key)
      transaction.delete(PRIMARY_SCREENINGS, clientUuid)
      return true
    },
  )

import { looksAfterArea } from '@/access/roles'
import { readSignedInUser } from '@/access/session'
import { messageOf } from '@/core/errors'
import { noteInTransaction } from '@/db/noteInTransaction'
import { STORES } from '@/db/schema'
import { findReferralThere } from '@/sync/caseOnServer'
import { inTurn } from '@/sync/turns'
import { comparePlaces } from './queueRow'
import { queueScope } from './queueScope'
import { findReferrals } from './storedReferrals'

const STORE = STORES.NOTIFICATIONS

/**
 * At a busy place hundreds may wait for a new phone. Who arrives meanwhile, and may be more urgent, is not the last, and
 * little is lost where the page ends.
 */
const MOST_LOOKED_AT = 20

/** The queue does not tell what the desk saw of a traveller, and whoever opens him may have no network by then. */
async function keepSigns(): Promise<void> {
  const user = readSignedInUser()
  // Who looks after several points of entry seldom examines anybody.
  if (looksAfterArea(user)) return
  const isSeen = queueScope(user)
  const waiting = await findReferrals((each) => each.lacksSigns && isSeen(each))
  const signs = new Map<string, string | null>()
  for (const { uuid } of waiting.sort(comparePlaces).slice(0, MOST_LOOKED_AT)) {
    const seen = await findReferralThere(uuid)
    // The next list asks again, for whoever is signed in then.
    if (seen.kind === 'unheard' || readSignedInUser().id !== user.id) break
    const { quick_symptoms_json = null } = (seen.kind === 'there' && seen.data.primary_screening) || {}
    signs.set(uuid, quick_symptoms_json)
  }
  if (!signs.size) return
  // Together: whatever follows the referrals reads them anew after each write, while somebody is capturing.
  await noteInTransaction([STORE], 'The signs were not kept', async (transaction) => {
    for (const [uuid, quick_symptoms_json] of signs) {
      const stored = await transaction.get(STORE, uuid)
      if (stored) transaction.put(STORE, { ...stored, quick_symptoms_json })
    }
  })
}

/** With each list that comes, also one without news: the last question may have come to nothing. */
export const askForSigns = (): void =>
  void inTurn('signs', keepSigns).catch((error: unknown) => console.warn('[NQ] keepSigns', messageOf(error)))

import { dbGet } from '@/db/operations'
import type { ReferralNotification } from '@/db/recordTypes'
import { STORES } from '@/db/schema'
import { writeToIdb, type ReferralItem } from '@/frames/referrals/serverReferrals'
import { useOnline } from '@/frames/useOnline'
import { storeScreeningItems, type StoredScreening } from '@/records/screeningCopy'
import { toRegisterEntry, type PrimaryRegisterEntry } from './registerEntry'
import { fetchServerDetail, type DetailAnswer, type ReferralChain } from './serverRegister'

export type RecordDetail = PrimaryRegisterEntry & ReferralChain

const NO_CHAIN: ReferralChain = { notification: null, secondary_case: null, alert: null }

export const detailOf = (entry: PrimaryRegisterEntry): RecordDetail => ({ ...entry, ...NO_CHAIN })

/** The referral as far as this device knows it. */
async function readLocalReferral(entry: PrimaryRegisterEntry): Promise<ReferralNotification | null> {
  const uuid =
    entry.notification_uuid ??
    ((await dbGet(STORES.PRIMARY_SCREENINGS, entry.client_uuid)) as StoredScreening | null)?.notification_uuid
  return uuid ? dbGet(STORES.NOTIFICATIONS, uuid) : null
}

/** Where this device holds the referral, it is taken over as from the queue: its officer may have yet to finish. */
async function takeReferral(primary_uuid: string, received: ReferralChain['notification']): Promise<void> {
  if (!received?.client_uuid || !(await dbGet(STORES.NOTIFICATIONS, received.client_uuid))) return
  const { client_uuid: notification_uuid, status: notification_status, ...said } = received
  await writeToIdb([{ ...said, notification_uuid, notification_status, primary_uuid } as ReferralItem])
}

/**
 * Stores what the answer says of the screening, and of its referral where this device holds it. Gives what the sheet
 * shows then.
 */
export async function takeAnswer(clientUuid: string, answer: DetailAnswer): Promise<Partial<RecordDetail>> {
  const { notification = null, secondary_case = null, alert = null } = answer
  const [stored] = await storeScreeningItems([{ ...answer, client_uuid: clientUuid }])
  await takeReferral(clientUuid, notification).catch(() => {})
  return { ...(stored && toRegisterEntry(stored)), notification, secondary_case, alert }
}

/** The referral as the device knows it at once, then what the server says, without being waited for. */
export async function loadDetail(
  entry: PrimaryRegisterEntry,
  update: (change: (detail: RecordDetail) => RecordDetail) => void,
): Promise<void> {
  const notification = await readLocalReferral(entry).catch(() => null)
  update((detail) => ({ ...detail, notification }))
  if (!entry.id || !useOnline().value) return
  void fetchServerDetail(entry.id).then(async (answer) => {
    // A server restored from a backup may have given the number to a stranger.
    if (!answer || (answer.client_uuid && answer.client_uuid !== entry.client_uuid)) return
    const taken = await takeAnswer(entry.client_uuid, answer)
    update((detail) => ({ ...detail, ...taken }))
  })
}

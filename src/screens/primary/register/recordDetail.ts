import { dbGet } from '@/db/operations'
import type { ReferralNotification, ReferralStatus } from '@/db/recordTypes'
import { STORES } from '@/db/schema'
import { useOnline } from '@/frames/useOnline'
import { patchRecord } from '@/sync/recordState'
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

const REFERRAL_STEPS: readonly (string | undefined)[] = [
  'OPEN',
  'IN_PROGRESS',
  'CLOSED',
] satisfies ReferralStatus[]

/** A referral never goes back: this device may know of a case that the server has yet to receive. */
function progressedReferral(
  stored: ReferralNotification,
  received: NonNullable<ReferralChain['notification']>,
): ReferralNotification {
  if (REFERRAL_STEPS.indexOf(received.status) <= REFERRAL_STEPS.indexOf(stored.status)) return stored
  return {
    ...stored,
    status: received.status as ReferralStatus,
    priority: (received.priority as ReferralNotification['priority']) || stored.priority,
    opened_at: received.opened_at ?? stored.opened_at,
    closed_at: received.closed_at ?? stored.closed_at,
  }
}

/**
 * Stores what the answer says of the screening, and of its referral where this device holds it. Gives what the sheet
 * shows then.
 */
export async function takeAnswer(clientUuid: string, answer: DetailAnswer): Promise<Partial<RecordDetail>> {
  const { notification = null, secondary_case = null, alert = null } = answer
  const [stored] = await storeScreeningItems([{ ...answer, client_uuid: clientUuid }])
  if (notification?.client_uuid)
    await patchRecord(STORES.NOTIFICATIONS, notification.client_uuid, null, (referral) =>
      progressedReferral(referral, notification),
    ).catch(() => {})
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

import { ref } from 'vue'
import { readSignedInUser } from '@/access/session'
import { messageOf } from '@/core/errors'
import { requestJson } from '@/core/http'
import { dbGet, dbPut, inTransaction } from '@/db/operations'
import type { ReferralNotification, SecondaryCase } from '@/db/recordTypes'
import { nextVersion } from '@/db/recordVersion'
import { STORES } from '@/db/schema'
import { asServerCopy } from '@/db/serverCopy'
import { t } from '@/i18n/displayLanguage'
import { casesOfReferral } from '@/records/casesOfReferral'
import { serverNow } from '@/sync/serverTime'
import { isFinished } from '@/records/caseOutcome'
import type { ToastColour } from '@/ui/toast'
import { currentReferralNumber } from '@/frames/referrals/referralNumber'
import { closeReferral, closingTimeOf } from '@/frames/referrals/finishedCases'
import type { QueueRow } from '@/frames/referrals/queueRow'
import type { ReferralQueue } from '@/frames/referrals/referralQueue'
import { fetchTraveller } from '@/frames/referrals/referralSources'
import { mirrorRow } from '@/frames/referrals/serverReferrals'
import type { DamagedReferral } from '@/frames/referrals/storedReferrals'

const STORE = STORES.NOTIFICATIONS

const caseFormOf = (uuid: string) => `/secondary-screening/${encodeURIComponent(uuid)}`

/** Changes one referral as it is stored now. Gives false when it is gone. */
const changeReferral = (
  clientUuid: string,
  change: (stored: ReferralNotification) => ReferralNotification,
): Promise<boolean> =>
  inTransaction([STORE], 'referral change aborted', async (transaction) => {
    const stored = await transaction.get(STORE, clientUuid)
    if (stored) transaction.put(STORE, { ...change(stored), updated_at: serverNow() })
    return Boolean(stored)
  })

export interface ActionParts {
  isOnline: () => boolean
  tell: (message: string, colour: ToastColour) => unknown
  openPage: (path: string) => unknown
}

/** What the officer can do with a referral. Every outcome is told; nothing opens after a refusal. */
export function createReferralActions(queue: ReferralQueue, { isOnline, tell, openPage }: ActionParts) {
  /** The referral that is being opened. */
  const opening = ref<string | null>(null)
  const cancelling = ref<string | null>(null)
  const retrying = ref<string | null>(null)

  /** Whether the referral's case is finished already, here or elsewhere. Then the referral is closed. */
  async function isSettled(row: QueueRow): Promise<boolean> {
    const uuid = row.notification_uuid
    const stored = (await dbGet(STORE, uuid).catch(() => null)) ?? mirrorRow(row)
    const cases = await casesOfReferral(stored)
    const own = cases.find(({ deleted_at }) => !deleted_at)
    if (own && isFinished(own)) {
      await closeReferral(uuid, closingTimeOf(own)).catch(() => {})
      tell(t(`This case is already ${own.case_status.toLowerCase()}. Referral closed.`), 'warning')
      return true
    }
    if (!isOnline()) return false
    const found = (await fetchTraveller(stored)) as SecondaryCase | null
    if (!found?.case_status || !isFinished(found)) return false
    await changeReferral(uuid, (referral) =>
      referral.status === 'CLOSED'
        ? referral
        : asServerCopy({
            ...referral,
            status: 'CLOSED' as const,
            closed_at: referral.closed_at || closingTimeOf(found),
            record_version: nextVersion(referral),
          }),
    ).catch(() => {})
    tell(
      t(`This case was already ${found.case_status.toLowerCase()} on another device. Cannot resume.`),
      'warning',
    )
    return true
  }

  /** The case form finds its referral in the device's own store. */
  async function isStaged(row: QueueRow): Promise<boolean> {
    const isHere = () =>
      dbGet(STORE, row.notification_uuid).then(
        (stored) => stored !== null,
        () => false,
      )
    if (await isHere()) return true
    await dbPut(STORE, mirrorRow(row))
    return isHere()
  }

  async function openReferralCase(row: QueueRow): Promise<void> {
    const uuid = row.notification_uuid
    if (!uuid) return void tell(t('Referral ID missing — please refresh.'), 'warning')
    if (opening.value === uuid) return
    opening.value = uuid
    // The officer has tapped another traveller meanwhile, or gone to another page.
    const isOvertaken = () => opening.value !== uuid
    try {
      if ((await isSettled(row)) || isOvertaken()) return
      const isThere = await isStaged(row)
      if (isOvertaken()) return
      if (!isThere) tell(t('Could not stage this case offline. Please retry or check storage.'), 'danger')
      else await openPage(caseFormOf(uuid))
    } catch (error) {
      console.error('[NQ] openReferralCase', messageOf(error))
      tell(t('Failed to open this case — IDB write error. Try again.'), 'danger')
    } finally {
      if (!isOvertaken()) opening.value = null
    }
  }

  /** To be called when the queue is left: a slow answer must not pull the officer back. */
  function stopOpening(): void {
    opening.value = null
  }

  function openDamagedCase({ client_uuid }: DamagedReferral): void {
    if (client_uuid) void openPage(caseFormOf(client_uuid))
    else tell(t('No UUID on this record.'), 'warning')
  }

  /** Whether a referral may be cancelled here; tells why not. */
  function mayCancel({ notification_status }: QueueRow): boolean {
    if (notification_status === 'IN_PROGRESS')
      tell(t('Case is in progress — secondary officer must close it from their screening view.'), 'warning')
    if (notification_status === 'CLOSED') tell(t('This referral is already closed.'), 'warning')
    return notification_status !== 'IN_PROGRESS' && notification_status !== 'CLOSED'
  }

  /** Cancels on the server, which decides. The row is off the list at once and comes back after a refusal. */
  async function cancelReferral(row: QueueRow): Promise<void> {
    const uuid = row.notification_uuid
    const taken = queue.takeOff(row)
    if (!isOnline()) {
      taken.leaveOut()
      tell(
        t('Offline — referral hidden locally. Reappears on reconnection if not cancelled server-side.'),
        'warning',
      )
      return
    }
    cancelling.value = uuid
    const id = await currentReferralNumber(uuid).catch(() => undefined)
    if (!id) {
      cancelling.value = null
      if (id === null) {
        taken.leaveOut()
        tell(t('Referral not yet synced — no server record to cancel.'), 'warning')
      } else {
        taken.putBack()
        tell(t('Network error — referral not cancelled.'), 'danger')
      }
      return
    }
    const answer = await requestJson(`/referral-queue/${id}/cancel`, {
      method: 'PATCH',
      body: {
        user_id: readSignedInUser().id,
        cancel_reason: 'Cancelled by officer from referral queue.',
      },
    })
    cancelling.value = null
    // An answer without a body is one; the log-in page of a hot spot is none.
    const isPage = answer.header('Content-Type')?.includes('html')
    if (answer.failure || isPage) {
      taken.putBack()
      tell(t('Network error — referral not cancelled.'), 'danger')
    } else if (!answer.ok || answer.body?.success === false) {
      taken.putBack()
      tell(answer.body?.message || t('Could not cancel referral.'), 'danger')
    } else {
      await changeReferral(uuid, (stored) =>
        asServerCopy({
          ...stored,
          status: 'CLOSED' as const,
          closed_at: serverNow(),
          record_version: nextVersion(stored),
        }),
      ).catch(() => {})
      taken.leaveOut()
      await queue.refreshIdbStats()
      tell(t('Referral cancelled. Primary record preserved.'), 'success')
    }
  }

  async function afterDamaged(): Promise<void> {
    await queue.loadDamaged()
    await queue.refreshIdbStats()
  }

  async function retryDamaged({ client_uuid }: DamagedReferral): Promise<void> {
    retrying.value = client_uuid
    try {
      const isThere = await changeReferral(client_uuid, (stored) => ({
        ...stored,
        sync_status: 'UNSYNCED',
        sync_attempt_count: 0,
        last_sync_error: null,
        record_version: nextVersion(stored),
      }))
      if (!isThere) return void tell(t('Record not found in local cache.'), 'warning')
      await afterDamaged()
      tell(t('Record reset — queued for retry sync.'), 'success')
      queue.backgroundSync(0)
    } catch (error) {
      tell(`${t('Retry failed')}: ${messageOf(error) || t('Unknown error')}`, 'danger')
    } finally {
      retrying.value = null
    }
  }

  async function dismissDamaged({ client_uuid }: DamagedReferral): Promise<void> {
    try {
      await changeReferral(client_uuid, (stored) => ({
        ...stored,
        deleted_at: serverNow(),
        deleted_reason: 'DISMISSED',
        record_version: nextVersion(stored),
      }))
      await afterDamaged()
      tell(t('Damaged record dismissed and removed from queue.'), 'warning')
    } catch (error) {
      tell(`${t('Dismiss failed')}: ${messageOf(error)}`, 'danger')
    }
  }

  return {
    opening,
    cancelling,
    retrying,
    openReferralCase,
    stopOpening,
    openDamagedCase,
    mayCancel,
    cancelReferral,
    retryDamaged,
    dismissDamaged,
  }
}

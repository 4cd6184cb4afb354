import type { ApiResponse } from '@/core/http'
import type { AlertFollowup } from '@/db/alertTypes'
import { t } from '@/i18n/displayLanguage'
import { enqueueAlertWrite, noRoom, sendAlertWrite } from '@/sync/alerts/alertOutbox'
import type { AlertWrite } from '@/sync/alerts/alertQueue'
import { blocksClosure, speaksOfClosed, type AlertAnswer } from '@/sync/alerts/alertRequest'
import { ALERT_LOST } from '@/sync/alerts/beforeSending'
import { tavrinToast } from '@/ui/toast'

/** What became of a write. It never throws. */
export interface AlertWriteResult {
  /** Done, or kept to be sent as soon as the server can be reached. */
  ok: boolean
  queued?: boolean
  body?: ApiResponse | null
  /** The alert can't be closed yet; `blockers` hold it open. Nothing was said to the officer. */
  blocked?: boolean
  blockers?: AlertFollowup[]
  /** Somebody else has changed the alert meanwhile. */
  conflict?: boolean
  /** There was nothing left to do. */
  alreadyClosed?: boolean
}

export interface WriteTexts {
  /** Said when it is done. */
  done?: string
  /** Said when the server gives no reason for a refusal. */
  failed?: string
  /** Another write follows at once, and says that both wait. */
  isWithNext?: boolean
}

/** What a write needs of the alert that it belongs to. */
export interface WrittenAlert {
  isOnline: () => boolean
  reload: () => Promise<unknown>
  noteError: (answer: Pick<AlertAnswer, 'status' | 'body'>, fallback: string) => string
}

/** The one way of every change to an alert: seen at once, then sent, or kept until it can be. */
export async function performAlertWrite(
  alert: WrittenAlert,
  write: AlertWrite,
  { done, failed, isWithNext }: WriteTexts,
): Promise<AlertWriteResult> {
  if (!alert.isOnline()) {
    if (!enqueueAlertWrite(write)) {
      void tavrinToast(alert.noteError({ status: 0, body: null }, noRoom()), 'danger')
      return { ok: false }
    }
    if (!isWithNext) void tavrinToast(t('Offline — queued. Will sync when network returns.'), 'warning')
    return { ok: true, queued: true }
  }

  const answer = await sendAlertWrite(write)
  const { ok, status, body, isWaiting } = answer
  if (ok) {
    if (done) void tavrinToast(done, 'success')
    void alert.reload()
    return { ok: true, body }
  }
  if (blocksClosure(answer)) {
    alert.noteError(answer, failed ?? t('Cannot close — blockers open.'))
    const blockers = (body?.error?.blockers ?? []) as AlertWriteResult['blockers']
    return { ok: false, blocked: true, blockers, body }
  }
  if (isWaiting) {
    const text = t('Server unavailable — queued. Retrying in background.')
    if (!isWithNext) void tavrinToast(body?.error?.code === ALERT_LOST ? body.message : text, 'warning')
    return { ok: true, queued: true }
  }

  if (write.shows) await alert.reload()
  // A closed alert needs no more decisions; a reopening, an outcome or a comment has failed.
  if (speaksOfClosed(answer) && write.shows && !['reopen', 'outcome.record'].includes(write.kind)) {
    void tavrinToast(t('Alert was already closed — your device is now in sync.'), 'success')
    return { ok: true, alreadyClosed: true, body }
  }
  if (status === 409) {
    const text = t('Conflict — another officer may have modified this alert. Please refresh.')
    void tavrinToast(body?.message || text, 'warning')
    return { ok: false, conflict: true, body }
  }
  void tavrinToast(alert.noteError(answer, failed ?? t('Action failed.')), 'danger')
  return { ok: false, body }
}

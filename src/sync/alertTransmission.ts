import { dbGet, dbGetByIndex } from '@/db/operations'
import type { CaseAlert, SecondaryCase } from '@/db/recordTypes'
import { nextVersion } from '@/db/recordVersion'
import { STORES } from '@/db/schema'
import { hasUnsentWork, serverIdOf } from '@/db/serverCopy'
import { buildAlertBody } from '@/records/alertBody'
import { isFinished } from '@/records/caseOutcome'
import { emitSyncEvent } from './events'
import { patchRecord } from './recordState'
import { transmitRecord, type TransmissionOutcome } from './recordTransmission'
import { postSyncJson, type StoredAnswer } from './reportedRequest'
import { confirmCase, reopenIfLost, type ServerNumber } from './serverNumber'
import { serverNow } from './serverTime'
import { isLasting, uploadOutcome } from './uploadOutcome'

export interface AlertSender {
  /** Who stands in where the alert does not say who raised it. */
  userId?: number | null
  /** What is noted on an alert whose case the server does not know yet. */
  waitsAs?: string
}

const PATIENT_TRIES = 5

/**
 * Somebody else may have ended the case first, and told of the same. But no danger goes unheard for long because its
 * case can't get through.
 */
function awaitsEnding(record: SecondaryCase): boolean {
  if (!isFinished(record) || !hasUnsentWork(record)) return false
  return !record._4xx_streak && (record.sync_attempt_count ?? 0) < PATIENT_TRIES
}

/** An alert on its way to the server, for the case form, the sync centre and the sync engine alike. */
export async function transmitAlert(
  clientUuid: string,
  { userId, waitsAs = 'alert deferred — secondary phase 1 not done' }: AlertSender = {},
): Promise<TransmissionOutcome> {
  const creatorOf = (alert: CaseAlert) => Number(alert.created_by_user_id || userId)
  const outcome = await transmitRecord(STORES.ALERTS, clientUuid, {
    async objection(alert) {
      if (!alert.alert_code) return { noted: 'alert missing client_uuid/alert_code' }
      if (!creatorOf(alert)) return { noted: 'alert missing created_by_user_id' }
      // The server takes an alert only on a case that it knows.
      const caseUuid = alert.secondary_screening_id
      const stored = caseUuid ? await dbGet(STORES.SECONDARY_SCREENINGS, caseUuid).catch(() => null) : null
      if (!stored || !serverIdOf(stored))
        return { noted: waitsAs, why: 'Awaiting secondary case', isWaiting: true }
      if (!awaitsEnding(stored)) return null
      return {
        noted: 'alert deferred — its case goes first',
        why: 'Awaiting secondary case',
        isWaiting: true,
      }
    },
    async send(alert) {
      const there = await confirmCase(alert.secondary_screening_id)
      if (there?.kind === 'unheard') return there
      if (!there) return { kind: 'unheard', why: waitsAs, failure: null }
      const body = buildAlertBody(alert, { createdBy: creatorOf(alert), caseId: there.id })
      const result = await postSyncJson<StoredAnswer>('/alerts', body)
      const outcome = uploadOutcome(result, alert, { step: 'alert ' })
      const isCaseLost = isLasting(outcome) && (await reopenIfLost(alert.secondary_screening_id!))
      return isCaseLost ? { kind: 'unheard', why: waitsAs, failure: null } : outcome
    },
  })
  if (outcome.kind === 'stored') {
    emitSyncEvent('alert-synced', { client_uuid: clientUuid, server_id: outcome.id })
    await releaseFollowups(clientUuid, outcome.id).catch(() => {})
  }
  return outcome
}

/** Follow-ups that waited for their alert learn its number and can go. */
async function releaseFollowups(alertUuid: string, alertId: ServerNumber): Promise<void> {
  const waiting = await dbGetByIndex(STORES.ALERT_FOLLOWUPS, 'alert_client_uuid', alertUuid)
  for (const { client_uuid } of waiting)
    await patchRecord(STORES.ALERT_FOLLOWUPS, client_uuid, null, (stored) =>
      stored.alert_id || stored.sync_status === 'SYNCED'
        ? stored
        : {
            ...stored,
            alert_id: alertId,
            sync_status: 'UNSYNCED',
            sync_retryable: undefined,
            last_sync_error: null,
            record_version: nextVersion(stored),
            updated_at: serverNow(),
          },
    )
}

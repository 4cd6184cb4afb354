import { messageOf } from '@/core/errors'
import { dbGet, dbGetByIndex } from '@/db/operations'
import { nextVersion } from '@/db/recordVersion'
import { STORES } from '@/db/schema'
import { hasUnsentWork, serverIdOf } from '@/db/serverCopy'
import { buildAlertBody } from '@/records/alertBody'
import { emitSyncEvent } from './events'
import { markAttempting, markFailed, patchRecord } from './recordState'
import { postSyncJson } from './reportedRequest'
import { serverIdOfCase, type ServerNumber } from './serverNumber'
import { serverNow } from './serverTime'
import { settle } from './stores/outcome'
import { inTurn } from './turns'
import { uploadOutcome, type StoredAnswer, type UploadOutcome } from './uploadOutcome'

const STORE = STORES.ALERTS

export interface AlertSender {
  /** Who stands in where the alert does not say who raised it. */
  userId?: number | null
  /** What is noted on an alert whose case the server does not know yet. */
  waitsAs?: string
}

export type AlertOutcome =
  | UploadOutcome
  /** It can't be sent as it is, or somebody was writing to it. */
  | { kind: 'unsent'; why: string }
  /** The server takes an alert only on a case that it knows. */
  | { kind: 'awaits-case'; why: string }

/**
 * Carries an alert to the server and marks on it what became of that, for the case form, the sync centre and the
 * sync engine alike. It never rejects.
 */
export const transmitAlert = (clientUuid: string, sender: AlertSender = {}): Promise<AlertOutcome> =>
  inTurn(clientUuid, () => transmit(clientUuid, sender)).catch(async (error: unknown) => {
    const why = messageOf(error) || 'push exception'
    const stored = await dbGet(STORE, clientUuid).catch(() => null)
    if (stored) await markFailed(STORE, stored, why).catch(() => {})
    return { kind: 'unheard', why, failure: null }
  })

async function transmit(
  clientUuid: string,
  { userId, waitsAs = 'alert deferred — secondary phase 1 not done' }: AlertSender,
): Promise<AlertOutcome> {
  const stored = await dbGet(STORE, clientUuid)
  // An alert goes with the ending that raised it, when another one stands.
  if (!stored || stored.deleted_at) return { kind: 'unsent', why: 'The record is no longer on this device' }
  const known = serverIdOf(stored)
  if (known && !hasUnsentWork(stored)) return { kind: 'stored', id: known }
  const unsent = async (why: string): Promise<AlertOutcome> => {
    await markFailed(STORE, stored, why)
    return { kind: 'unsent', why }
  }
  if (!stored.alert_code) return unsent('alert missing client_uuid/alert_code')
  const createdBy = Number(stored.created_by_user_id || userId)
  if (!createdBy) return unsent('alert missing created_by_user_id')
  const caseId = await serverIdOfCase(stored.secondary_screening_id)
  if (!caseId) {
    await markFailed(STORE, stored, waitsAs)
    return { kind: 'awaits-case', why: 'Awaiting secondary case' }
  }
  const sent = await markAttempting(STORE, stored)
  if (!sent) return { kind: 'unsent', why: 'The record was edited meanwhile' }

  const result = await postSyncJson<StoredAnswer>('/alerts', buildAlertBody(sent, { createdBy, caseId }))
  const outcome = uploadOutcome(result, sent, { step: 'alert ' })
  const server_id = await settle(STORE, sent, outcome)
  if (!server_id) return outcome
  emitSyncEvent('alert-synced', { client_uuid: clientUuid, server_id })
  await releaseFollowups(clientUuid, server_id).catch(() => {})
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

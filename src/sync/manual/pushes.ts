import { readSignedInUser, type SessionRecord } from '@/access/session'
import { APP_CONFIG } from '@/core/appConfig'
import { messageOf } from '@/core/errors'
import { requestJson } from '@/core/http'
import { dbGet } from '@/db/operations'
import type { StoredFollowup } from '@/db/alertTypes'
import type { LooseRecord, SyncFields } from '@/db/recordTypes'
import { nextVersion } from '@/db/recordVersion'
import { STORES, type StoreRecord } from '@/db/schema'
import { serverIdOf } from '@/db/serverCopy'
import { buildAlertFollowupBody } from '@/records/alertFollowupBody'
import { buildPoeContactBody } from '@/records/poeContact'
import { transmitAlert } from '../alertTransmission'
import { transmitCase } from '../caseTransmission'
import { confirmNumber } from '../serverNumber'
import { markFailed, markSynced, patchRecord, type SyncedStore } from '../recordState'
import { transmitReport } from '../reportTransmission'
import { transmitScreening } from '../screeningTransmission'
import { serverNow } from '../serverTime'
import { inTurn } from '../turns'
import { uploadOutcome, type StoredAnswer, type UploadOutcome } from '../uploadOutcome'

/* Uploads that an officer asks for, one record at a time. The sync engine works beside them. */

export type Sender = Partial<SessionRecord>
/** Uploaded, left to the record's own screen, or why not. */
export type PushResult = true | 'skipped' | { error: string }
/** Sends the record as it is stored now, and never rejects. */
export type Push = (record: Pick<SyncFields, 'client_uuid'>, user?: Sender) => Promise<PushResult>

/** Counts the attempt. The engine's own waits are not prolonged by it. */
async function markAttemptLocal<S extends SyncedStore>(
  store: S,
  clientUuid: string,
): Promise<StoreRecord<S> | null> {
  const outcome = await patchRecord(store, clientUuid, null, (stored) => ({
    ...stored,
    sync_attempt_count: (stored.sync_attempt_count ?? 0) + 1,
    record_version: nextVersion(stored),
    updated_at: serverNow(),
  }))
  return outcome.ok ? outcome.record : null
}

async function refused<S extends SyncedStore>(
  store: S,
  record: StoreRecord<S>,
  noted: string,
  error = noted,
): Promise<PushResult> {
  await markFailed(store, record, noted)
  return { error }
}

/** `required`: fields that must not be empty; of a list of them, one. */
function pushOf<S extends SyncedStore>(
  store: S,
  required: readonly (string | readonly string[])[],
  send: (sent: StoreRecord<S>, user: Sender) => Promise<PushResult>,
): Push {
  const isComplete = (record: StoreRecord<S>) =>
    required.every((names) => [names].flat().some((name) => (record as unknown as LooseRecord)[name]))

  async function push(client_uuid: string, user: Sender): Promise<PushResult> {
    let stored: StoreRecord<S> | null = null
    try {
      stored = await dbGet(store, client_uuid)
      // The engine may have been faster.
      if (stored?.sync_status === 'SYNCED') return true
      if (stored && !isComplete(stored))
        return await refused(
          store,
          stored,
          'Pre-flight: required fields missing',
          'Pre-flight validation failed',
        )
      const sent = await markAttemptLocal(store, client_uuid)
      return sent ? await send(sent, user) : { error: 'The record is no longer on this device' }
    } catch (error) {
      const message = messageOf(error)
      if (stored) await markFailed(store, stored, message || 'Exception during sync').catch(() => {})
      return { error: message || 'Exception' }
    }
  }
  return ({ client_uuid }, user = readSignedInUser()) => inTurn(client_uuid, () => push(client_uuid, user))
}

async function post(sent: { client_uuid: string }, path: string, body: Record<string, unknown>) {
  const result = await requestJson<StoredAnswer>(path, { body, timeoutMs: APP_CONFIG.SYNC_TIMEOUT_MS })
  return uploadOutcome(result, sent)
}

/** Lays the outcome over the record as it is stored by now. */
async function settle<S extends SyncedStore>(
  store: S,
  sent: StoreRecord<S>,
  outcome: UploadOutcome,
): Promise<PushResult> {
  if (outcome.kind !== 'stored') return refused(store, sent, outcome.why)
  await markSynced(store, sent, { id: outcome.id, server_id: outcome.id } as Partial<StoreRecord<S>>)
  return true
}

export const syncPrimary: Push = async ({ client_uuid }) => {
  const outcome = await transmitScreening(client_uuid)
  return outcome.kind === 'stored' || { error: outcome.why }
}

/** A case is sent with all that is known of it, finished or not. */
export const syncSecondary: Push = async ({ client_uuid }, user = readSignedInUser()) => {
  try {
    const { outcome } = await transmitCase(client_uuid, { userId: Number(user.id), codes: 'mapped' })
    if (outcome.kind === 'refused' || outcome.kind === 'unheard') return { error: outcome.why }
    return ['stored', 'current', 'followed'].includes(outcome.kind) || 'skipped'
  } catch (error) {
    return { error: messageOf(error) || 'Exception' }
  }
}

export const syncAlert: Push = async ({ client_uuid }, user = readSignedInUser()) => {
  const outcome = await transmitAlert(client_uuid, {
    userId: user.id,
    waitsAs: 'Waiting for linked secondary case to sync first',
  })
  return outcome.kind === 'stored' || { error: outcome.why }
}

/** The number of a follow-up's alert as it is today; null while the server does not know the alert. */
async function serverIdOfAlert({ alert_id, alert_client_uuid }: StoredFollowup) {
  const alert = alert_client_uuid ? await dbGet(STORES.ALERTS, alert_client_uuid).catch(() => null) : null
  if (!serverIdOf(alert)) return alert_id || null
  const confirmed = await confirmNumber(STORES.ALERTS, alert!)
  if (confirmed.kind === 'unheard') throw new Error(confirmed.why)
  return confirmed.kind === 'stored' ? confirmed.id : null
}

export const syncFollowup = pushOf(
  STORES.ALERT_FOLLOWUPS,
  ['action_code', 'action_label', ['alert_id', 'alert_client_uuid']],
  async (sent, user) => {
    const alertId = await serverIdOfAlert(sent)
    if (!alertId)
      return refused(
        STORES.ALERT_FOLLOWUPS,
        sent,
        'Waiting for parent alert to sync first',
        'Awaiting parent alert',
      )
    if (alertId !== sent.alert_id)
      await patchRecord(STORES.ALERT_FOLLOWUPS, sent.client_uuid, null, (stored) => ({
        ...stored,
        alert_id: alertId,
      }))
    const path = `/alerts/${encodeURIComponent(String(alertId))}/followups`
    return settle(STORES.ALERT_FOLLOWUPS, sent, await post(sent, path, buildAlertFollowupBody(sent, user.id)))
  },
)

export const syncAggregated: Push = async ({ client_uuid }, user) => {
  const outcome = await transmitReport(client_uuid, user?.id)
  return outcome.kind === 'stored' || { error: outcome.why }
}

export const syncContact = pushOf(
  STORES.POE_NOTIFICATION_CONTACTS,
  ['full_name', 'level', 'poe_code', ['email', 'phone']],
  async (sent, user) =>
    settle(
      STORES.POE_NOTIFICATION_CONTACTS,
      sent,
      await post(sent, '/poe-contacts', buildPoeContactBody(sent, user.id)),
    ),
)

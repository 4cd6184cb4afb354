import { readSignedInUser, type SessionRecord } from '@/access/session'
import { messageOf } from '@/core/errors'
import { dbGet } from '@/db/operations'
import type { StoredFollowup } from '@/db/alertTypes'
import type { SyncFields } from '@/db/recordTypes'
import { STORES } from '@/db/schema'
import { serverIdOf } from '@/db/serverCopy'
import { buildAlertFollowupBody } from '@/records/alertFollowupBody'
import { buildPoeContactBody } from '@/records/poeContact'
import { transmitAlert } from '../alertTransmission'
import { transmitCase } from '../caseTransmission'
import { confirmNumber } from '../serverNumber'
import { patchRecord } from '../recordState'
import {
  FIELDS_MISSING,
  transmitRecord,
  type Objection,
  type TransmissionOutcome,
} from '../recordTransmission'
import { postSyncJson, type StoredAnswer } from '../reportedRequest'
import { transmitReport } from '../reportTransmission'
import { transmitScreening } from '../screeningTransmission'
import { openerOf } from '../stores/pushCase'
import { uploadOutcome } from '../uploadOutcome'

/* Uploads that an officer asks for, one record at a time. The sync engine works beside them. */

export type Sender = Partial<SessionRecord>
/** Uploaded, left to the record's own screen, or why not. */
export type PushResult = true | 'skipped' | { error: string }
/** Sends the record as it is stored now, and never rejects. */
export type Push = (record: Pick<SyncFields, 'client_uuid'>, user?: Sender) => Promise<PushResult>

const resultOf = (outcome: TransmissionOutcome): PushResult =>
  outcome.kind === 'stored' || { error: outcome.why }

export const syncPrimary: Push = async ({ client_uuid }) => resultOf(await transmitScreening(client_uuid))

/** A case is sent with all that is known of it, finished or not. */
export const syncSecondary: Push = async ({ client_uuid }, user = readSignedInUser()) => {
  try {
    const stored = await dbGet(STORES.SECONDARY_SCREENINGS, client_uuid)
    const send = (userId: number) => transmitCase(client_uuid, { userId, codes: 'mapped' })
    const own = Number(user.id)
    const opener = (stored && openerOf(stored)) || own
    let { outcome } = await send(opener)
    // The opener's account may be switched off by now: then it arrives in the name of whoever pressed the button.
    if (outcome.kind === 'refused' && opener !== own) ({ outcome } = await send(own))
    if (outcome.kind === 'refused' || outcome.kind === 'unheard') return { error: outcome.why }
    return ['stored', 'current', 'followed'].includes(outcome.kind) || 'skipped'
  } catch (error) {
    return { error: messageOf(error) || 'Exception' }
  }
}

export const syncAlert: Push = async ({ client_uuid }, user = readSignedInUser()) =>
  resultOf(
    await transmitAlert(client_uuid, {
      userId: user.id,
      waitsAs: 'Waiting for linked secondary case to sync first',
    }),
  )

/** The number of a follow-up's alert as it is today; null while the server does not know the alert. */
async function serverIdOfAlert({ alert_id, alert_client_uuid }: StoredFollowup) {
  const alert = alert_client_uuid ? await dbGet(STORES.ALERTS, alert_client_uuid).catch(() => null) : null
  if (!serverIdOf(alert)) return alert_id || null
  const confirmed = await confirmNumber(STORES.ALERTS, alert!)
  if (confirmed?.kind === 'unheard') throw new Error(confirmed.why)
  return confirmed && confirmed.id
}

const WAITS_FOR_ALERT: Objection = {
  noted: 'Waiting for parent alert to sync first',
  why: 'Awaiting parent alert',
  isWaiting: true,
}

export const syncFollowup: Push = async ({ client_uuid }, user = readSignedInUser()) =>
  resultOf(
    await transmitRecord(STORES.ALERT_FOLLOWUPS, client_uuid, {
      async objection(followup) {
        const { action_code, action_label, alert_id, alert_client_uuid } = followup
        if (!action_code || !action_label || !(alert_id || alert_client_uuid)) return FIELDS_MISSING
        return (await serverIdOfAlert(followup)) ? null : WAITS_FOR_ALERT
      },
      async send(followup) {
        const alert_id = (await serverIdOfAlert(followup))!
        await patchRecord(STORES.ALERT_FOLLOWUPS, client_uuid, null, (stored) =>
          stored.alert_id === alert_id ? stored : { ...stored, alert_id },
        )
        const path = `/alerts/${encodeURIComponent(String(alert_id))}/followups`
        const body = buildAlertFollowupBody(followup, user.id)
        return uploadOutcome(await postSyncJson<StoredAnswer>(path, body), followup)
      },
    }),
  )

export const syncAggregated: Push = async ({ client_uuid }, user) =>
  resultOf(await transmitReport(client_uuid, user?.id))

export const syncContact: Push = async ({ client_uuid }, user = readSignedInUser()) =>
  resultOf(
    await transmitRecord(STORES.POE_NOTIFICATION_CONTACTS, client_uuid, {
      objection: ({ full_name, level, poe_code, email, phone }) =>
        full_name && level && poe_code && (email || phone) ? null : FIELDS_MISSING,
      async send(contact) {
        const body = buildPoeContactBody(contact, user.id)
        return uploadOutcome(await postSyncJson<StoredAnswer>('/poe-contacts', body), contact)
      },
    }),
  )

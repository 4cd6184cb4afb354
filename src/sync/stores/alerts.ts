import type { CaseAlert } from '@/db/recordTypes'
import { STORES } from '@/db/schema'
import { buildAlertBody } from '@/records/alertBody'
import { serverIdOfCase } from '../serverNumber'
import { emitSyncEvent } from '../events'
import { markAttempting } from '../recordState'
import { postSyncJson } from '../reportedRequest'
import { inTurn } from '../turns'
import { uploadOutcome, type StoredAnswer } from '../uploadOutcome'
import { EDITED_MEANWHILE, notSendable, nothingToDo, settle, type PushOutcome } from './outcome'

const STORE = STORES.ALERTS

export const pushAlert = (selected: CaseAlert): Promise<PushOutcome> =>
  inTurn(selected.client_uuid, () => push(selected))

async function push(selected: CaseAlert): Promise<PushOutcome> {
  const passedOver = nothingToDo(selected)
  if (passedOver) return passedOver
  if (!selected.client_uuid || !selected.alert_code)
    return notSendable(STORE, selected, 'alert missing client_uuid/alert_code')
  const caseId = await serverIdOfCase(selected.secondary_screening_id)
  if (!caseId) return notSendable(STORE, selected, 'alert deferred — secondary phase 1 not done', 'secondary')
  const createdBy = Number(selected.created_by_user_id)
  if (!createdBy) return notSendable(STORE, selected, 'alert missing created_by_user_id')
  const sent = await markAttempting(STORE, selected)
  if (!sent) return EDITED_MEANWHILE

  const result = await postSyncJson<StoredAnswer>('/alerts', buildAlertBody(sent, { createdBy, caseId }))
  const server_id = await settle(STORE, sent, uploadOutcome(result, sent, { step: 'alert ' }))
  if (!server_id) return { ok: false }
  emitSyncEvent('alert-synced', { client_uuid: sent.client_uuid, server_id })
  return { ok: true }
}

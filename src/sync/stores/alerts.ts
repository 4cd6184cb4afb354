import type { CaseAlert } from '@/db/recordTypes'
import { STORES } from '@/db/schema'
import { serverIdOf } from '@/db/serverCopy'
import { buildAlertBody } from '@/records/alertBody'
import { emitSyncEvent } from '../events'
import { markAttempting, markSynced } from '../recordState'
import { postSyncJson } from '../reportedRequest'
import { serverIdOfCase } from './caseState'
import { EDITED_MEANWHILE, failed, isAccepted, notSendable, nothingToDo, type PushOutcome } from './outcome'

const STORE = STORES.ALERTS

export async function pushAlert(selected: CaseAlert): Promise<PushOutcome> {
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

  const result = await postSyncJson<{ id?: number }>('/alerts', buildAlertBody(sent, { createdBy, caseId }))
  if (!isAccepted(result)) return failed(STORE, sent, result, 'alert ')
  const server_id = result.body?.data?.id ?? serverIdOf(sent)
  await markSynced(STORE, sent, { id: server_id, server_id })
  emitSyncEvent('alert-synced', { client_uuid: sent.client_uuid, server_id })
  return { ok: true }
}

import type { TracedContact } from '@/db/recordTypes'
import { STORES } from '@/db/schema'
import { buildTracedContactBody } from '@/records/tracedContactBody'
import { emitSyncEvent } from '../events'
import { markAttempting } from '../recordState'
import { postSyncJson } from '../reportedRequest'
import { uploadOutcome, type StoredAnswer } from '../uploadOutcome'
import { serverIdOfCase } from './caseState'
import { EDITED_MEANWHILE, notSendable, nothingToDo, settle, type PushOutcome } from './outcome'

const STORE = STORES.TRACED_CONTACTS

/** A contact names its case by the server's number, which a page address holds as text, or by its local key. */
const caseIdOf = async (reference: string | null): Promise<number | string | null> =>
  /^\d+$/.test(String(reference)) ? Number(reference) : serverIdOfCase(reference)

/** A contact does not wait for its case: whoever follows it up needs the person, not the file. */
export async function pushTracedContact(selected: TracedContact): Promise<PushOutcome> {
  const passedOver = nothingToDo(selected)
  if (passedOver) return passedOver
  if (!selected.client_uuid) return notSendable(STORE, selected, 'traced-contact missing client_uuid')
  if (!Number(selected.created_by_user_id))
    return notSendable(STORE, selected, 'traced-contact missing created_by_user_id')
  const caseId = await caseIdOf(selected.secondary_screening_id)
  const sent = await markAttempting(STORE, selected)
  if (!sent) return EDITED_MEANWHILE

  const result = await postSyncJson<StoredAnswer>('/traced-contacts', buildTracedContactBody(sent, caseId))
  const server_id = await settle(STORE, sent, uploadOutcome(result, sent, { step: 'traced-contact ' }))
  if (!server_id) return { ok: false }
  emitSyncEvent('traced-contact-synced', { client_uuid: sent.client_uuid, server_id })
  return { ok: true }
}

import { dbGet } from '@/db/operations'
import type { TracedContact } from '@/db/recordTypes'
import { versionOf } from '@/db/recordVersion'
import { STORES } from '@/db/schema'
import { serverIdOf } from '@/db/serverCopy'
import { buildTracedContactBody } from '@/records/tracedContactBody'
import { confirmCase } from '../serverNumber'
import { emitSyncEvent } from '../events'
import { markAttempting, markFailed } from '../recordState'
import { settle } from '../recordTransmission'
import { postSyncJson, type StoredAnswer } from '../reportedRequest'
import { inTurn } from '../turns'
import { uploadOutcome } from '../uploadOutcome'
import { EDITED_MEANWHILE, notSendable, nothingToDo, pushed, type PushOutcome } from './pushOutcome'

const STORE = STORES.TRACED_CONTACTS

const isNumber = (reference: string | null) => /^\d+$/.test(String(reference))

/** Whether a contact names a case of this device that the server has not opened yet. */
const awaitsCase = async ({ secondary_screening_id: reference }: TracedContact): Promise<boolean> =>
  reference !== null &&
  !isNumber(reference) &&
  (await dbGet(STORES.SECONDARY_SCREENINGS, reference).catch(() => null)) !== null

/** Sent once without its case, a contact is one version behind. */
const isSentWithoutCase = (contact: TracedContact): boolean =>
  serverIdOf(contact) !== null &&
  !contact.last_sync_error &&
  contact.last_synced_record_version === versionOf(contact) - 1

export const pushTracedContact = (selected: TracedContact): Promise<PushOutcome> =>
  inTurn(selected.client_uuid, () => push(selected))

/** A contact does not wait for its case: whoever follows it up needs the person, not the file. */
async function push(selected: TracedContact): Promise<PushOutcome> {
  const passedOver = nothingToDo(selected)
  if (passedOver) return passedOver
  if (!selected.client_uuid) return notSendable(STORE, selected, 'traced-contact missing client_uuid')
  if (!Number(selected.created_by_user_id))
    return notSendable(STORE, selected, 'traced-contact missing created_by_user_id')
  const reference = selected.secondary_screening_id
  const there = isNumber(reference) ? { id: Number(reference) } : await confirmCase(reference)
  if (there && 'why' in there) {
    await markFailed(STORE, selected, there.why)
    return { ok: false, isUnheard: true }
  }
  const caseId = there?.id ?? null
  const isComplete = caseId !== null || !(await awaitsCase(selected))
  if (!isComplete && isSentWithoutCase(selected)) return { skipped: 'awaiting-case' }
  const sent = await markAttempting(STORE, selected)
  if (!sent) return EDITED_MEANWHILE

  const result = await postSyncJson<StoredAnswer>('/traced-contacts', buildTracedContactBody(sent, caseId))
  // Without its case it stays in the queue, as if it had been edited meanwhile.
  const marked = isComplete ? sent : { ...sent, record_version: versionOf(sent) - 1 }
  const outcome = uploadOutcome(result, sent, { step: 'traced-contact ' })
  await settle(STORE, marked, outcome)
  if (outcome.kind === 'stored')
    emitSyncEvent('traced-contact-synced', { client_uuid: sent.client_uuid, server_id: outcome.id })
  return pushed(outcome)
}

import type { PrimaryScreening } from '@/db/recordTypes'
import { STORES } from '@/db/schema'
import { emitSyncEvent } from '../events'
import { transmitScreening } from '../primaryTransmission'
import { markAttempting } from '../recordState'
import { reportedRequest } from '../reportedRequest'
import { inTurn } from '../turns'
import { EDITED_MEANWHILE, notSendable, nothingToDo, settle, type PushOutcome } from './outcome'

const STORE = STORES.PRIMARY_SCREENINGS

export const pushPrimary = (selected: PrimaryScreening): Promise<PushOutcome> =>
  inTurn(selected.client_uuid, () => push(selected))

async function push(selected: PrimaryScreening): Promise<PushOutcome> {
  const passedOver = nothingToDo(selected)
  if (passedOver) return passedOver
  if (!selected.client_uuid || !selected.captured_at || !selected.poe_code)
    return notSendable(STORE, selected, 'pre-flight: client_uuid/captured_at/poe_code missing')
  const sent = await markAttempting(STORE, selected)
  if (!sent) return EDITED_MEANWHILE

  const server_id = await settle(STORE, sent, await transmitScreening(sent, {}, reportedRequest))
  if (!server_id) return { ok: false }
  emitSyncEvent('primary-synced', { client_uuid: sent.client_uuid, server_id })
  return { ok: true }
}

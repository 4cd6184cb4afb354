import { messageOf } from '@/core/errors'
import type { PrimaryScreening } from '@/db/recordTypes'
import { STORES } from '@/db/schema'
import { emitSyncEvent, syncLog } from '../events'
import { linkServerReferral, transmitScreening } from '../primaryTransmission'
import { markAttempting, markSynced } from '../recordState'
import { reportedRequest } from '../reportedRequest'
import { EDITED_MEANWHILE, failed, isAccepted, notSendable, nothingToDo, type PushOutcome } from './outcome'

const STORE = STORES.PRIMARY_SCREENINGS

export async function pushPrimary(selected: PrimaryScreening): Promise<PushOutcome> {
  const passedOver = nothingToDo(selected)
  if (passedOver) return passedOver
  if (!selected.client_uuid || !selected.captured_at || !selected.poe_code)
    return notSendable(STORE, selected, 'pre-flight: client_uuid/captured_at/poe_code missing')
  const sent = await markAttempting(STORE, selected)
  if (!sent) return EDITED_MEANWHILE

  const { result, serverId } = await transmitScreening(sent, {}, reportedRequest)
  if (!isAccepted(result)) return failed(STORE, sent, result)
  // First the referral: should the page end between the two, the screening is sent again and heals both.
  await linkServerReferral(sent, result.body?.data?.notification?.id).catch((error: unknown) =>
    syncLog('warn', 'primary→notification id propagation failed', messageOf(error)),
  )
  await markSynced(STORE, sent, { id: serverId, server_id: serverId })
  emitSyncEvent('primary-synced', { client_uuid: sent.client_uuid, server_id: serverId })
  return { ok: true }
}

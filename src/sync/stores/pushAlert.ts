import type { CaseAlert } from '@/db/recordTypes'
import { transmitAlert } from '../alertTransmission'
import { nothingToDo, pushed, type PushOutcome } from './pushOutcome'

export async function pushAlert(selected: CaseAlert): Promise<PushOutcome> {
  const passedOver = nothingToDo(selected)
  if (passedOver) return passedOver
  const outcome = await transmitAlert(selected.client_uuid)
  if (outcome.kind !== 'unsent') return pushed(outcome)
  return { ok: false, ...(outcome.isWaiting && { deferred: 'secondary' }) }
}

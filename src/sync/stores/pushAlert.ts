import type { CaseAlert } from '@/db/recordTypes'
import { transmitAlert } from '../alertTransmission'
import { nothingToDo, type PushOutcome } from './pushOutcome'

export async function pushAlert(selected: CaseAlert): Promise<PushOutcome> {
  const passedOver = nothingToDo(selected)
  if (passedOver) return passedOver
  const outcome = await transmitAlert(selected.client_uuid)
  if (outcome.kind === 'unsent' && outcome.isWaiting) return { ok: false, deferred: 'secondary' }
  return { ok: outcome.kind === 'stored' }
}

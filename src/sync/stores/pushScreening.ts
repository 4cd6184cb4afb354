import type { PrimaryScreening } from '@/db/recordTypes'
import { STORES } from '@/db/schema'
import { transmitScreening } from '../screeningTransmission'
import { notSendable, nothingToDo, pushed, type PushOutcome } from './pushOutcome'

export async function pushPrimary(selected: PrimaryScreening): Promise<PushOutcome> {
  const passedOver = nothingToDo(selected)
  if (passedOver) return passedOver
  if (!selected.client_uuid || !selected.captured_at || !selected.poe_code)
    return notSendable(
      STORES.PRIMARY_SCREENINGS,
      selected,
      'pre-flight: client_uuid/captured_at/poe_code missing',
    )
  const outcome = await transmitScreening(selected.client_uuid, { read: selected })
  return outcome.kind === 'unsent' ? { skipped: outcome.why } : pushed(outcome)
}

import { canAccess } from '@/access/permissions'
import { readSignedInUser } from '@/access/session'
import type { LocalUserRecord } from '@/db/accountRecord'
import { isForSignedInAdministrator } from '@/records/accounts'
import { awaitsPassword, transmitAccount } from '../accountTransmission'
import type { PushOutcome } from './pushOutcome'

/** A phone goes from hand to hand: only who may manage an account sends what was changed of it. */
export async function pushAccount(selected: LocalUserRecord): Promise<PushOutcome> {
  if (!canAccess('admin.users', readSignedInUser()) || !isForSignedInAdministrator(selected))
    return { skipped: 'out-of-scope' }
  if (awaitsPassword(selected)) return { skipped: 'awaiting-password' }
  const outcome = await transmitAccount(selected.client_uuid)
  return { ok: outcome.kind === 'stored' }
}

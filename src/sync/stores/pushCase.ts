import { APP_CONFIG } from '@/core/appConfig'
import type { SecondaryCase } from '@/db/recordTypes'
import { STORES } from '@/db/schema'
import { hasUnsentWork, serverIdOf } from '@/db/serverCopy'
import { transmitCase } from '../caseTransmission'
import { notSendable, outOfScope, type PushOutcome } from './pushOutcome'

const STORE = STORES.SECONDARY_SCREENINGS

/** In whose name a case goes out, whoever presses the button, as long as the server takes it from him. */
export const openerOf = (record: SecondaryCase): number =>
  Number(record.opened_by_user_id || record.created_by_user_id) || 0

async function push(selected: SecondaryCase): Promise<PushOutcome> {
  const { outcome, serverId, requests } = await transmitCase(selected.client_uuid, {
    userId: openerOf(selected),
    codes: 'mapped',
    timeoutMs: APP_CONFIG.SYNC_TIMEOUT_MS + 4000,
  })
  switch (outcome.kind) {
    case 'stored':
      return serverId ? { ok: true, serverId } : { ok: true }
    case 'followed':
      return { ok: true, idempotent: true, reason: 'server-ahead' }
    case 'current':
    case 'unsent':
      return { skipped: outcome.kind === 'current' ? 'up-to-date' : outcome.why }
    default: {
      const last = (requests.case ?? requests.header)?.result
      return { ok: false, isUnheard: outcome.kind === 'unheard', status: last?.status, body: last?.body }
    }
  }
}

/** Opens a case on the server, which gives it an id, and sends all that is known of it. */
export async function pushCaseHeader(selected: SecondaryCase): Promise<PushOutcome> {
  if (serverIdOf(selected)) return { skipped: 'has-server-id' }
  const outside = outOfScope(selected)
  if (outside) return outside
  const missing = (['client_uuid', 'notification_id', 'primary_screening_id'] as const).find(
    (field) => !selected[field],
  )
  if (missing) return notSendable(STORE, selected, `phase1 missing ${missing}`)
  if (!openerOf(selected)) return notSendable(STORE, selected, 'phase1 missing opened_by_user_id')
  return push(selected)
}

/** Sends a case that the server has an older state of. */
export async function pushCaseSync(selected: SecondaryCase): Promise<PushOutcome> {
  if (!hasUnsentWork(selected)) return { skipped: 'phase2-not-required' }
  const outside = outOfScope(selected)
  if (outside) return outside
  if (!serverIdOf(selected)) return { skipped: 'awaiting-phase1' }
  if (!openerOf(selected)) return notSendable(STORE, selected, 'phase2 missing opened_by_user_id')
  return push(selected)
}

export const pushCase = (selected: SecondaryCase): Promise<PushOutcome> =>
  serverIdOf(selected) ? pushCaseSync(selected) : pushCaseHeader(selected)

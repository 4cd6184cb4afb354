import type { RequestResult } from '@/core/http'
import type { SyncFields } from '@/db/recordTypes'
import type { StoreRecord } from '@/db/schema'
import { inTenantScope, isUpToDate, markFailed, type SyncedStore } from '../recordState'
import { isLasting, type UploadOutcome } from '../uploadOutcome'

/** What became of a record that a pass handed over. */
export type PushOutcome =
  | { ok: true; serverId?: number | string; idempotent?: true; reason?: string }
  | { ok?: undefined; skipped: string }
  /** `isUnheard`: the server has not judged it. */
  | { ok: false; isUnheard?: boolean; status?: number; body?: RequestResult['body']; deferred?: string }

export const pushed = (outcome: UploadOutcome): PushOutcome =>
  outcome.kind === 'stored' ? { ok: true } : { ok: false, isUnheard: !isLasting(outcome) }

export const EDITED_MEANWHILE: PushOutcome = { skipped: 'concurrent-edit-during-attempt' }

/** A record of another country stays where it is until one of its own users signs in. */
export const outOfScope = (record: { country_code?: unknown }): PushOutcome | null =>
  inTenantScope(record) ? null : { skipped: 'out-of-scope (cross-tenant)' }

export const nothingToDo = (record: SyncFields & { country_code?: unknown }): PushOutcome | null =>
  isUpToDate(record) && record.id ? { skipped: 'up-to-date' } : outOfScope(record)

/** A record that can't be sent as it is. No attempt is counted, so nothing delays it once it can. */
export async function notSendable<S extends SyncedStore>(
  store: S,
  record: StoreRecord<S>,
  why: string,
  deferred?: string,
): Promise<PushOutcome> {
  await markFailed(store, record, why)
  return { ok: false, ...(deferred ? { deferred } : {}) }
}

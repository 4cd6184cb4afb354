import { APP_CONFIG } from '@/core/appConfig'
import type { RequestResult } from '@/core/http'
import { dbGet } from '@/db/operations'
import type { SecondaryCase } from '@/db/recordTypes'
import { STORES } from '@/db/schema'
import { serverIdOf } from '@/db/serverCopy'
import { buildCaseSyncPayload } from '@/records/caseBody'
import { buildCaseHeaderBody } from '@/records/caseHeaderBody'
import { isFinished } from '@/records/caseOutcome'
import { emitSyncEvent } from '../events'
import {
  isUpToDate,
  markAttempting,
  markFailed,
  markSynced,
  patchRecord,
  startedAfresh,
} from '../recordState'
import { postSyncJson } from '../reportedRequest'
import { caseRowsRevision, hasChildRows, needsPhase2 } from './caseState'
import {
  EDITED_MEANWHILE,
  failed,
  isAccepted,
  isClientError,
  notSendable,
  outOfScope,
  type PushOutcome,
} from './outcome'

const STORE = STORES.SECONDARY_SCREENINGS
const FULL_CASE_TIMEOUT_MS = APP_CONFIG.SYNC_TIMEOUT_MS + 4000

const openerOf = (record: SecondaryCase): number =>
  Number(record.opened_by_user_id || record.created_by_user_id) || 0

interface CaseAnswer {
  id?: number | null
  record_version?: number | null
}

/** Phase 1: opens the case on the server, which gives it an id. */
export async function pushCaseHeader(selected: SecondaryCase): Promise<PushOutcome> {
  if (serverIdOf(selected)) return { skipped: 'has-server-id' }
  const outside = outOfScope(selected)
  if (outside) return outside
  const missing = (['client_uuid', 'notification_id', 'primary_screening_id'] as const).find(
    (field) => !selected[field],
  )
  if (missing) return notSendable(STORE, selected, `phase1 missing ${missing}`)
  if (!openerOf(selected)) return notSendable(STORE, selected, 'phase1 missing opened_by_user_id')
  const sent = await markAttempting(STORE, selected)
  if (!sent) return EDITED_MEANWHILE

  const referral = await dbGet(STORES.NOTIFICATIONS, sent.notification_id!)
  const screening = await dbGet(STORES.PRIMARY_SCREENINGS, sent.primary_screening_id!)
  const body = buildCaseHeaderBody(sent, { openedBy: openerOf(sent), referral, screening })
  const result = await postSyncJson<CaseAnswer>('/secondary-screenings', body)
  const serverId = result.body?.data?.id
  if (!isAccepted(result) || !serverId) {
    // The server can't place a case whose screening is still on its way. That is no reason to wait long.
    const isEarly = screening !== null && !serverIdOf(screening)
    return failed(STORE, sent, result, 'phase1 ', isClientError(result) && !isEarly)
  }
  const opened = await patchRecord(STORE, sent.client_uuid, null, (stored) =>
    // The case form may have sent the whole case meanwhile.
    serverIdOf(stored) && isUpToDate(stored)
      ? stored
      : { ...startedAfresh(stored), id: serverId, server_id: serverId, sync_status: 'UNSYNCED' },
  )
  emitSyncEvent('secondary-phase1', { client_uuid: sent.client_uuid, server_id: serverId })
  // A failure here is marked on the case, and the next pass takes it up.
  if (opened.ok && (await hasChildRows(sent.client_uuid))) await pushCaseSync(opened.record).catch(() => {})
  return { ok: true, serverId }
}

/** Phase 2: sends the whole case. */
export async function pushCaseSync(selected: SecondaryCase): Promise<PushOutcome> {
  if (!(await needsPhase2(selected))) return { skipped: 'phase2-not-required' }
  const outside = outOfScope(selected)
  if (outside) return outside
  const serverId = serverIdOf(selected)
  if (!serverId) return { skipped: 'awaiting-phase1' }
  if (!openerOf(selected)) return notSendable(STORE, selected, 'phase2 missing opened_by_user_id')
  const sent = await markAttempting(STORE, selected)
  if (!sent) return EDITED_MEANWHILE

  const path = `/secondary-screenings/${encodeURIComponent(String(serverId))}/sync`
  const userId = openerOf(sent)
  // The server opens a case as OPEN and allows no step to be left out.
  if (isFinished(sent))
    await postSyncJson(path, { user_id: userId, case_status: 'IN_PROGRESS', record_version: 0 })
  const rowsAsSent = caseRowsRevision()
  const body = await buildCaseSyncPayload(sent, { userId, codes: 'mapped' })
  const result = await postSyncJson<CaseAnswer>(path, body, FULL_CASE_TIMEOUT_MS)
  // Rows have no version. Written to meanwhile, they make their case an edited one, to be sent again.
  if (caseRowsRevision() !== rowsAsSent)
    await patchRecord(STORE, sent.client_uuid, null, (stored) => ({
      ...stored,
      record_version: stored.record_version + 1,
    }))
  return settle(sent, serverId, result)
}

async function settle(
  sent: SecondaryCase,
  serverId: number | string,
  result: RequestResult<CaseAnswer>,
): Promise<PushOutcome> {
  const { client_uuid } = sent
  const ids = { id: serverId, server_id: serverId }
  const message = result.body?.message

  if (isAccepted(result)) {
    if (result.body?.meta?.stale_write === true) return sendAgainAbove(sent, result)
    await markSynced(STORE, sent, ids)
    emitSyncEvent('secondary-phase2', { client_uuid, server_id: serverId })
    return { ok: true }
  }
  // What a proxy or a log-in page answers says nothing about the case.
  if (!result.body) return failed(STORE, sent, result, 'phase2 ', result.status >= 400)
  if (result.status === 404) {
    // The server lost the case. Without an id it is opened there anew.
    await markFailed(STORE, sent, message || 'phase2 HTTP 404', { is4xx: true, id: null, server_id: null })
    emitSyncEvent('phase2-stale-id-reaped', { client_uuid, dead_server_id: serverId })
    return { ok: false, status: 404, body: result.body }
  }
  const statusWasRefused = /transition/i.test(String(message)) && isFinished(sent)
  if (result.status === 409 && !statusWasRefused) {
    await markSynced(STORE, sent, ids)
    emitSyncEvent('phase2-409-server-ahead', { client_uuid, server_id: serverId, msg: message })
    return { ok: true, idempotent: true, reason: 'server-ahead' }
  }
  return failed(STORE, sent, result, 'phase2 ', result.status >= 400)
}

/** The server holds a higher version and kept it: this device's case has to go above that. */
async function sendAgainAbove(sent: SecondaryCase, result: RequestResult<CaseAnswer>): Promise<PushOutcome> {
  const held = Number(result.body?.meta?.stored_version ?? result.body?.data?.record_version) || 0
  await patchRecord(STORE, sent.client_uuid, null, (stored) => ({
    ...stored,
    sync_status: 'UNSYNCED',
    sync_retryable: true,
    record_version: Math.max(stored.record_version, held + 1),
  }))
  return { ok: false, status: result.status, body: result.body }
}

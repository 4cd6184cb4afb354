import { APP_CONFIG } from '@/core/appConfig'
import type { RequestResult } from '@/core/http'
import { dbGet } from '@/db/operations'
import type { CaseStatus, SecondaryCase } from '@/db/recordTypes'
import { nextVersion, versionOf } from '@/db/recordVersion'
import { STORES } from '@/db/schema'
import { serverIdOf } from '@/db/serverCopy'
import { buildCaseSyncPayload, type CaseBodyOptions } from '@/records/caseBody'
import { buildCaseHeaderBody } from '@/records/caseHeaderBody'
import { isFinished } from '@/records/caseOutcome'
import { confirmCaseNumber, noteCaseNumber } from './caseNumber'
import { emitSyncEvent } from './events'
import { answered, isUpToDate, markAttempting, markFailed, markSynced, patchRecord } from './recordState'
import { postSyncJson, reportedRequest } from './reportedRequest'
import { serverNow } from './serverTime'
import { isClientError } from './stores/outcome'
import { inTurn } from './turns'
import { isLasting, uploadOutcome, type StoredAnswer, type UploadOutcome } from './uploadOutcome'

const STORE = STORES.SECONDARY_SCREENINGS

/** "header" opens the case on the server, "case" sends everything that is known of it. */
export type CaseStep = 'header' | 'case'

export interface CaseSender extends CaseBodyOptions {
  /** Members that an uploader adds to the bodies. */
  beside?: Partial<Record<CaseStep, Record<string, unknown>>>
  /** Sends the case though the server has it as it is. */
  force?: boolean
  /** How long the whole case may take. */
  timeoutMs?: number
  /** What a case becomes whose state the server refuses; the engine goes on trying either way. */
  refusedAs?: 'UNSYNCED' | 'FAILED'
  onStep?: (step: CaseStep) => void
}

export interface CaseAnswer extends StoredAnswer {
  case_status?: CaseStatus | null
  record_version?: number | null
}

export type CaseOutcome =
  /** The server has the case as it was sent. */
  | { kind: 'stored' }
  /** It had it already. */
  | { kind: 'current' }
  /** The server holds a higher version and kept it; the case goes out again above that. */
  | { kind: 'stale'; version: number }
  /** The server's case had been finished before: this one follows it. */
  | { kind: 'followed'; status: CaseStatus }
  | { kind: 'refused' | 'unheard'; step: CaseStep; why: string }
  /** It can't be sent as it is, or somebody is writing to it all the time. */
  | { kind: 'unsent'; why: string }

export interface CaseTransmission {
  outcome: CaseOutcome
  serverId: number | string | null
  /** What went to the server, and what came back, by step. */
  requests: Partial<Record<CaseStep, { body: unknown; result: RequestResult<CaseAnswer> }>>
  /** The case as it is stored now. */
  record: SecondaryCase | null
}

/**
 * Carries a case to the server and marks on it what became of that, for the case form, the register and the
 * sync engine alike.
 */
export const transmitCase = (caseUuid: string, sender: CaseSender): Promise<CaseTransmission> =>
  inTurn(caseUuid, () => transmit(caseUuid, sender))

const MARK_TRIES = 3

/** The case with its attempt marked, as stored at this moment; null when it is gone or never at rest. */
async function takeUp(caseUuid: string): Promise<SecondaryCase | null> {
  for (let tries = 0; tries < MARK_TRIES; tries += 1) {
    const stored = await dbGet(STORE, caseUuid)
    const sent = stored && (await markAttempting(STORE, stored))
    if (sent || !stored) return sent
  }
  return null
}

async function transmit(caseUuid: string, sender: CaseSender): Promise<CaseTransmission> {
  const requests: CaseTransmission['requests'] = {}
  const ended = async (outcome: CaseOutcome): Promise<CaseTransmission> => {
    const record = await dbGet(STORE, caseUuid)
    return { outcome, serverId: serverIdOf(record), requests, record }
  }
  const stored = await dbGet(STORE, caseUuid)
  if (stored && !sender.force && serverIdOf(stored) && isUpToDate(stored)) return ended({ kind: 'current' })
  const taken = await takeUp(caseUuid)
  if (!taken) return ended({ kind: 'unsent', why: stored ? 'edited meanwhile' : 'not stored' })

  const confirmed = await confirmCaseNumber(taken)
  if (confirmed.kind === 'unheard') {
    await markFailed(STORE, taken, reasonOf(confirmed))
    return ended({ kind: 'unheard', step: 'case', why: confirmed.why })
  }
  const opened = confirmed.kind === 'stored' ? taken : await openOnServer(taken, sender, requests)
  if ('kind' in opened) return ended(opened)
  return ended(await sendWhole(opened, sender, requests))
}

/** The case can do without what it refers to. */
const referenced = async <S extends 'notifications' | 'primary_screenings'>(store: S, key: string | null) =>
  key ? dbGet(store, key).catch(() => null) : null

async function openOnServer(
  sent: SecondaryCase,
  { userId, beside, onStep }: CaseSender,
  requests: CaseTransmission['requests'],
): Promise<SecondaryCase | CaseOutcome> {
  onStep?.('header')
  const referral = await referenced(STORES.NOTIFICATIONS, sent.notification_id)
  const screening = await referenced(STORES.PRIMARY_SCREENINGS, sent.primary_screening_id)
  const body = {
    ...buildCaseHeaderBody(sent, { openedBy: userId, referral, screening }),
    ...beside?.header,
  }
  const result = await postSyncJson<CaseAnswer>('/secondary-screenings', body)
  requests.header = { body, result }
  const outcome = uploadOutcome(result, sent, { step: 'phase1 ' })
  if (outcome.kind !== 'stored') {
    // The server can't place a case whose screening is still on its way. That is no reason to wait long.
    const isEarly = screening !== null && !serverIdOf(screening)
    await markFailed(STORE, sent, reasonOf(outcome), {
      is4xx: !isEarly && isLasting(outcome, isClientError),
    })
    return { kind: outcome.kind, step: 'header', why: outcome.why }
  }
  const ids = { id: outcome.id, server_id: outcome.id }
  noteCaseNumber(sent.client_uuid, outcome.id)
  // Should the page end now, the case is not opened a second time.
  await patchRecord(STORE, sent.client_uuid, null, (stored) => ({ ...stored, ...ids }))
  emitSyncEvent('secondary-phase1', { client_uuid: sent.client_uuid, server_id: outcome.id })
  return { ...sent, ...ids }
}

const reasonOf = (outcome: Exclude<UploadOutcome, { kind: 'stored' }>): string =>
  (outcome.kind === 'unheard' && outcome.failure) || outcome.why

async function sendWhole(
  sent: SecondaryCase,
  { userId, codes, beside, onStep, timeoutMs, refusedAs }: CaseSender,
  requests: CaseTransmission['requests'],
): Promise<CaseOutcome> {
  const { client_uuid } = sent
  const serverId = serverIdOf(sent)!
  const path = `/secondary-screenings/${encodeURIComponent(String(serverId))}`
  onStep?.('case')
  // The server opens a case as OPEN and allows no step to be left out.
  if (isFinished(sent))
    await postSyncJson(`${path}/sync`, { user_id: userId, case_status: 'IN_PROGRESS', record_version: 0 })
  const body = { ...(await buildCaseSyncPayload(sent, { userId, codes })), ...beside?.case }
  const result = await postSyncJson<CaseAnswer>(`${path}/sync`, body, timeoutMs)
  requests.case = { body, result }
  const outcome = uploadOutcome(result, sent, { step: 'phase2 ', addressedId: serverId })

  if (outcome.kind === 'stored') {
    if (result.body?.meta?.stale_write === true) return goAbove(sent, result)
    const ids = { id: outcome.id, server_id: outcome.id }
    await markSynced(STORE, sent, { ...ids, sync_attempt_count: 0 })
    emitSyncEvent('secondary-phase2', { client_uuid, server_id: outcome.id })
    return { kind: 'stored' }
  }
  const failure = { kind: outcome.kind, step: 'case' as const, why: outcome.why }
  if (outcome.kind === 'unheard') {
    await markFailed(STORE, sent, reasonOf(outcome))
    return failure
  }
  if (outcome.status === 404) {
    // The server lost the case. Without an id it is opened there anew.
    await markFailed(STORE, sent, outcome.why, { is4xx: true, id: null, server_id: null })
    emitSyncEvent('phase2-stale-id-reaped', { client_uuid, dead_server_id: serverId })
    return failure
  }
  const status = outcome.status === 409 ? await followServer(sent, path, outcome.message ?? '') : null
  if (status) {
    emitSyncEvent('phase2-409-server-ahead', { client_uuid, server_id: serverId, msg: outcome.message })
    return { kind: 'followed', status }
  }
  await markFailed(STORE, sent, outcome.why, { is4xx: true })
  // A server that is a step behind does not refuse the case: it is led on before the next upload.
  if (refusedAs === 'FAILED' && !isStepRefused(result))
    await patchRecord(STORE, client_uuid, null, (stored) =>
      isUpToDate(stored) ? stored : { ...stored, sync_status: 'FAILED' },
    )
  return failure
}

/** The server holds a higher version and kept it: this device's case has to go above that. */
async function goAbove(sent: SecondaryCase, { body }: RequestResult<CaseAnswer>): Promise<CaseOutcome> {
  const held = Number(body?.meta?.stored_version ?? body?.data?.record_version) || 0
  const version = Math.max(versionOf(sent), held + 1)
  await patchRecord(STORE, sent.client_uuid, null, (stored) => ({
    ...stored,
    sync_status: 'UNSYNCED',
    sync_retryable: true,
    record_version: Math.max(versionOf(stored), version),
    updated_at: serverNow(),
  }))
  return { kind: 'stale', version }
}

/** Whether the server took no offence at the case, only at the step that its status would make there. */
export const isStepRefused = ({ status, body }: RequestResult): boolean =>
  status === 409 && /transition/i.test(body?.message ?? '')

const STATUS_ORDER: readonly CaseStatus[] = ['OPEN', 'IN_PROGRESS', 'DISPOSITIONED', 'CLOSED']

/**
 * Takes over the status that the server's case has reached without this device. Null when there is none to
 * take over: the server's may also be behind, and a disposition is never taken back.
 */
async function followServer(sent: SecondaryCase, path: string, reason: string): Promise<CaseStatus | null> {
  if (/closed/i.test(reason)) {
    await follow(sent, { case_status: 'CLOSED' })
    await closeReferral(sent)
    return 'CLOSED'
  }
  if (!/transition/i.test(reason)) return null
  const { body } = await reportedRequest<SecondaryCase>(path, { timeoutMs: APP_CONFIG.SYNC_TIMEOUT_MS })
  const there = body?.success === false ? null : body?.data
  if (!there || STATUS_ORDER.indexOf(there.case_status) < STATUS_ORDER.indexOf(sent.case_status)) return null
  await follow(sent, there)
  return there.case_status
}

const follow = (sent: SecondaryCase, there: Partial<SecondaryCase>) =>
  patchRecord(STORE, sent.client_uuid, null, (stored) => {
    const case_status = there.case_status!
    return {
      ...answered(stored),
      case_status,
      final_disposition: there.final_disposition ?? stored.final_disposition,
      dispositioned_at: there.dispositioned_at ?? stored.dispositioned_at,
      closed_at: there.closed_at ?? stored.closed_at ?? (case_status === 'CLOSED' ? serverNow() : null),
    }
  })

async function closeReferral({ notification_id }: SecondaryCase): Promise<void> {
  if (!notification_id) return
  await patchRecord(STORES.NOTIFICATIONS, notification_id, null, (stored) =>
    stored.status === 'CLOSED'
      ? stored
      : {
          ...stored,
          status: 'CLOSED',
          closed_at: serverNow(),
          record_version: nextVersion(stored),
          updated_at: serverNow(),
        },
  )
}

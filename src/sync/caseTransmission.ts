import { APP_CONFIG } from '@/core/appConfig'
import type { RequestResult } from '@/core/http'
import { dbGet } from '@/db/operations'
import type { CaseStatus, SecondaryCase } from '@/db/recordTypes'
import { versionOf } from '@/db/recordVersion'
import { STORES } from '@/db/schema'
import { serverIdOf } from '@/db/serverCopy'
import { buildCaseSyncPayload, type CaseBodyOptions } from '@/records/caseBody'
import type { ServerCaseCopy } from '@/records/caseCopy'
import { buildCaseHeaderBody } from '@/records/caseHeaderBody'
import { isFinished } from '@/records/caseOutcome'
import { followEnding, isOwnEnding } from '@/records/followedCase'
import { emitSyncEvent } from './events'
import { noteForOfficer, officerOf } from './caseNotices'
import { answered, isUpToDate, markAttempting, markFailed, markSynced, patchRecord } from './recordState'
import { postSyncJson, reportedRequest } from './reportedRequest'
import { serverNow } from './serverTime'
import { sendScreeningAgain } from './screeningTransmission'
import { confirmNumber, reopenLostCase } from './serverNumber'
import { inTurn } from './turns'
import { isLasting, uploadOutcome, type StoredAnswer, type UploadOutcome } from './uploadOutcome'

const STORE = STORES.SECONDARY_SCREENINGS

/** "header" opens the case on the server, "case" sends everything that is known of it. */
type CaseStep = 'header' | 'case'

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

interface CaseAnswer extends StoredAnswer {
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
  /**
   * The server's case had been finished before: this one follows it. `isOvertaken` when that was somebody else's
   * doing, so that what this device had to say was not taken.
   */
  | { kind: 'followed'; status: CaseStatus; isOvertaken: boolean }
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

  const confirmed = await confirmNumber(STORE, taken)
  if (confirmed.kind === 'unheard') return ended(await unheard(taken, 'case', confirmed))
  const lost = confirmed.kind === 'lost' && serverIdOf(taken)
  if (lost) await reopenLostCase(taken, lost)
  const opened = confirmed.kind === 'stored' ? taken : await openOnServer(taken, sender, requests)
  if ('kind' in opened) return ended(opened)
  return ended(await sendWhole(opened, sender, requests))
}

/** Nothing was judged: the case goes out again soon. */
async function unheard(
  sent: SecondaryCase,
  step: CaseStep,
  outcome: Exclude<UploadOutcome, { kind: 'stored' }>,
): Promise<CaseOutcome> {
  await markFailed(STORE, sent, reasonOf(outcome))
  return { kind: 'unheard', step, why: outcome.why }
}

async function openOnServer(
  sent: SecondaryCase,
  { userId, beside, onStep }: CaseSender,
  requests: CaseTransmission['requests'],
): Promise<SecondaryCase | CaseOutcome> {
  onStep?.('header')
  const body = { ...buildCaseHeaderBody(sent, userId), ...beside?.header }
  const post = async () => {
    const result = await postSyncJson<CaseAnswer>('/secondary-screenings', body)
    requests.header = { body, result }
    return uploadOutcome(result, sent, { step: 'phase1 ' })
  }
  let outcome = await post()
  // The server can't place a case whose screening it does not have, yet or any more: that one goes first.
  const screening = isLasting(outcome) ? await sendScreeningAgain(sent.primary_screening_id) : null
  if (screening?.kind === 'stored') outcome = await post()
  if (outcome.kind !== 'stored') {
    const isEarly = screening && screening.kind !== 'stored'
    await markFailed(STORE, sent, reasonOf(outcome), { is4xx: !isEarly && isLasting(outcome) })
    return { kind: outcome.kind, step: 'header', why: outcome.why }
  }
  const ids = { id: outcome.id, server_id: outcome.id }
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
  const stopped = isFinished(sent) ? await leadOn(sent, path, userId) : null
  if (stopped) return stopped
  const body = { ...(await buildCaseSyncPayload(sent, { userId, codes })), ...beside?.case }
  const result = await postSyncJson<CaseAnswer>(`${path}/sync`, body, timeoutMs)
  requests.case = { body, result }
  const outcome = uploadOutcome(result, sent, { step: 'phase2 ', addressedId: serverId })

  if (outcome.kind === 'stored') {
    if (result.body?.meta?.stale_write === true) {
      const isEnded = isFinished({ case_status: result.body.data?.case_status ?? 'OPEN' })
      return (isEnded && (await followServer(sent, userId))) || goAbove(sent, result)
    }
    const ids = { id: outcome.id, server_id: outcome.id }
    await markSynced(STORE, sent, { ...ids, sync_attempt_count: 0 })
    emitSyncEvent('secondary-phase2', { client_uuid, server_id: outcome.id })
    return { kind: 'stored' }
  }
  const failure = { kind: outcome.kind, step: 'case' as const, why: outcome.why }
  if (!isLasting(outcome)) {
    await markFailed(STORE, sent, reasonOf(outcome))
    return failure
  }
  if (outcome.status === 404) {
    // The server lost the case. Without an id it is opened there anew.
    await markFailed(STORE, sent, outcome.why, { is4xx: true, id: null, server_id: null })
    emitSyncEvent('phase2-stale-id-reaped', { client_uuid, dead_server_id: serverId })
    return failure
  }
  const followed = outcome.status === 409 ? await followServer(sent, userId, outcome.message) : null
  if (followed) {
    emitSyncEvent('phase2-409-server-ahead', { client_uuid, server_id: serverId, msg: outcome.message })
    return followed
  }
  // A server that is a step behind does not refuse the case: it is led on before the next upload.
  const leftAs = isStepRefused(result) ? undefined : refusedAs
  await markFailed(STORE, sent, outcome.why, { is4xx: true, leftAs })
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

/**
 * The server opens a case as OPEN and allows no step to be left out. Where it refuses the step, the case is
 * finished there already: by this device, whose answer got lost, or by somebody else. Null when the way is free.
 */
async function leadOn(sent: SecondaryCase, path: string, userId: number): Promise<CaseOutcome | null> {
  const result = await postSyncJson<CaseAnswer>(`${path}/sync`, {
    user_id: userId,
    case_status: 'IN_PROGRESS',
    record_version: 0,
  })
  const outcome = uploadOutcome(result, sent, { step: 'phase1.5 ', addressedId: serverIdOf(sent) })
  if (outcome.kind === 'stored') return null
  if (!isLasting(outcome)) return unheard(sent, 'case', outcome)
  return outcome.status === 409 ? followServer(sent, userId, outcome.message) : null
}

/** The case as the server holds it, with its lists where it tells them to this reader; null without an answer. */
async function askForCase(sent: SecondaryCase, userId: number): Promise<ServerCaseCopy | null> {
  const id = encodeURIComponent(String(serverIdOf(sent)))
  const options = { timeoutMs: APP_CONFIG.SYNC_TIMEOUT_MS }
  const whole = await reportedRequest<ServerCaseCopy>(`/screening-records/${id}`, {
    ...options,
    query: { user_id: userId },
  })
  const { body } =
    whole.body?.success || whole.failure
      ? whole
      : await reportedRequest<ServerCaseCopy>(`/secondary-screenings/${id}`, options)
  const there = body?.success === false ? null : body?.data
  return there && (there.client_uuid ?? sent.client_uuid) === sent.client_uuid
    ? { ...there, client_uuid: sent.client_uuid }
    : null
}

/**
 * Takes over a case that was finished on the server without this device. Null when there is nothing to take
 * over: the server's may also be behind, and the ending may be this device's own.
 */
async function followServer(
  sent: SecondaryCase,
  userId: number,
  reason: string | null = null,
): Promise<CaseOutcome | null> {
  const saysClosed = /closed/i.test(reason ?? '')
  const there = await askForCase(sent, userId)
  if (!there)
    return unheard(sent, 'case', { kind: 'unheard', why: 'The finished case did not come', failure: null })
  // Another tab may have finished it since this state was taken up, and sent it.
  const held = (await dbGet(STORE, sent.client_uuid)) ?? sent
  const isEnded = isFinished({ case_status: there.case_status ?? 'OPEN' })
  const status = isEnded ? there.case_status! : 'CLOSED'
  if (!isEnded && !saysClosed) return null
  if (isEnded && !isOwnEnding(held, there)) {
    await followEnding(sent.client_uuid, there)
    noteForOfficer({ kind: 'overtaken', caseUuid: sent.client_uuid, userId: officerOf(sent) })
    return { kind: 'followed', status, isOvertaken: true }
  }
  if (status === held.case_status) return null
  // Closed by somebody since: the answers are this device's.
  await patchRecord(STORE, sent.client_uuid, null, (stored) => ({
    ...answered(stored),
    case_status: status,
    closed_at: there.closed_at ?? stored.closed_at ?? serverNow(),
  }))
  return { kind: 'followed', status, isOvertaken: false }
}

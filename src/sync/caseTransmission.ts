import { seenBy } from '@/access/scope'
import { readSignedInUser } from '@/access/session'
import { serverSaid, type RequestResult } from '@/core/http'
import { isFlagSet } from '@/core/text'
import { changedFields, merge } from '@/db/merge'
import { dbGet } from '@/db/operations'
import type { CaseStatus, SecondaryCase } from '@/db/recordTypes'
import { versionOf } from '@/db/recordVersion'
import { STORES } from '@/db/schema'
import { serverIdOf } from '@/db/serverCopy'
import { buildCaseSyncPayload, type CaseBodyOptions, type CasePayload } from '@/records/caseBody'
import type { ServerCaseCopy } from '@/records/caseCopy'
import { buildCaseHeaderBody } from '@/records/caseHeaderBody'
import { isWrittenOver, rebaseCase } from '@/records/caseMerge'
import { isFinished } from '@/records/caseOutcome'
import { isOwnEnding } from '@/records/followedCase'
import { SENT_LIST_NAMES, stateOf, UNTOUCHED, type CaseState } from '@/records/caseState'
import { findFirstCase, learnReferralName, readCaseThere, readStateThere } from './caseOnServer'
import { emitSyncEvent } from './events'
import { isUpToDate, markAttempting, markFailed, markSynced, patchRecord } from './recordState'
import { postSyncJson, type StoredAnswer } from './reportedRequest'
import { sendScreeningAgain, sendScreeningFirst } from './screeningTransmission'
import { reopenLostCase, type Look, type ServerNumber } from './serverNumber'
import { followFinished, joinServerCase, tellOfColleague, type Followed } from './sharedCase'
import { inTurn } from './turns'
import { isLasting, leftAfter, uploadOutcome, type UploadOutcome } from './uploadOutcome'

const STORE = STORES.SECONDARY_SCREENINGS

/** "header" opens the case on the server, "case" sends everything that is known of it. */
type CaseStep = 'header' | 'case'

export interface CaseSender extends CaseBodyOptions {
  /** Members that an uploader adds to the bodies. */
  beside?: Partial<Record<CaseStep, Record<string, unknown>>>
  /** Sends the case though the server has it as it is. */
  force?: boolean
  /** How long the request may take that carries the whole case. */
  timeoutMs?: number
  /** What a case becomes whose state the server refuses. */
  refusedAs?: 'UNSYNCED' | 'FAILED'
  onStep?: (step: CaseStep) => void
}

interface CaseAnswer extends StoredAnswer {
  case_status?: CaseStatus | null
  record_version?: number | null
}

export type CaseUploadOutcome =
  /** The server has the case as it was sent. */
  | { kind: 'stored' }
  /** It had it already. */
  | { kind: 'current' }
  /** Others write to it all the time; the case goes out again soon. */
  | { kind: 'stale'; version: number }
  /** The server's case had been finished before: this one follows it. */
  | Followed
  | { kind: 'refused' | 'unheard'; step: CaseStep; why: string }
  /** It can't be sent as it is, or somebody is writing to it all the time. */
  | { kind: 'unsent'; why: string }

export interface CaseTransmission {
  outcome: CaseUploadOutcome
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

/** How often a case is read and written anew while others write to it. */
const MOST_TRIES = 3

async function transmit(caseUuid: string, sender: CaseSender): Promise<CaseTransmission> {
  const requests: CaseTransmission['requests'] = {}
  const ended = async (outcome: CaseUploadOutcome): Promise<CaseTransmission> => {
    const record = await dbGet(STORE, caseUuid)
    return { outcome, serverId: serverIdOf(record), requests, record }
  }
  let last: CaseUploadOutcome = { kind: 'unsent', why: 'edited meanwhile' }
  for (let tries = 0; tries < MOST_TRIES; tries += 1) {
    const stored = await dbGet(STORE, caseUuid)
    if (!stored) return ended({ kind: 'unsent', why: 'not stored' })
    if (!sender.force && serverIdOf(stored) && isUpToDate(stored)) return ended({ kind: 'current' })
    const sent = await markAttempting(STORE, stored)
    if (!sent) continue
    const outcome = await send(sent, sender, requests, tries === 0)
    if (outcome.kind === 'joined') return transmitCase(outcome.first, sender)
    if (outcome.kind !== 'retry') return ended(outcome)
    last = outcome.outcome
  }
  return ended(last)
}

/** On the server the case is no longer as it was read: all begins again. `outcome` is told after the last try. */
interface Retry {
  kind: 'retry'
  outcome: CaseUploadOutcome
}

const reasonOf = (outcome: Exclude<UploadOutcome, { kind: 'stored' }>): string =>
  (outcome.kind === 'unheard' && outcome.failure) || outcome.why

/** Nothing was judged: the case goes out again soon. */
async function unheard(
  sent: SecondaryCase,
  step: CaseStep,
  outcome: Exclude<UploadOutcome, { kind: 'stored' }>,
): Promise<CaseUploadOutcome> {
  await markFailed(STORE, sent, reasonOf(outcome))
  return { kind: 'unheard', step, why: outcome.why }
}

/** It waits for something else. */
async function unsent(sent: SecondaryCase, why: string): Promise<CaseUploadOutcome> {
  await markFailed(STORE, sent, why)
  return { kind: 'unsent', why }
}

/** The traveller had a case already, and this one has become part of it. */
interface Joined {
  kind: 'joined'
  first: string
}

/** Reads the case, lays this device's changes over it and writes it back. */
async function send(
  sent: SecondaryCase,
  sender: CaseSender,
  requests: CaseTransmission['requests'],
  isFirstTry: boolean,
): Promise<CaseUploadOutcome | Joined | Retry> {
  const seen = await findOrOpenCase(sent, sender, requests)
  if (seen.kind !== 'there') return seen
  const there = seen.data
  if (there.client_uuid !== sent.client_uuid) {
    await joinServerCase(sent, there)
    return { kind: 'joined', first: there.client_uuid }
  }
  if (isFinished(there) && !isIncomplete(sent, there)) return followFinished(sent, there)
  const laid = await rebaseCase(sent, there)
  if (!laid) return { kind: 'retry', outcome: { kind: 'unsent', why: 'sent meanwhile' } }
  // Whatever becomes of the upload: the next one finds nothing new any more.
  tellOfColleague(laid)
  return sendWhole(laid.record, there, sender, requests, isFirstTry)
}

/** A server in trouble will soon show the case again. One that never does must not hold it back for good. */
const PATIENT_LOOKS = 5
const troubles = new Map<string, number>()

/** Counts how often in a row the server was in trouble when it was asked for a case. */
function countTroubles(caseUuid: string, seen: Look<unknown>): number {
  const count = seen.kind === 'nothing' && seen.status >= 500 ? (troubles.get(caseUuid) ?? 0) + 1 : 0
  troubles.set(caseUuid, count)
  return count
}

/** The server has a case; where it does not show it, `data` is no more than its name. */
type CaseThere = Extract<Look<ServerCaseCopy>, { kind: 'there' }>

/** The case as the server shows it, opened there where it has none, or why nothing goes out. */
async function findOrOpenCase(
  sent: SecondaryCase,
  sender: CaseSender,
  requests: CaseTransmission['requests'],
): Promise<CaseThere | CaseUploadOutcome | Retry> {
  const number = serverIdOf(sent)
  if (number) {
    const found = await readCaseThere(sent)
    const timesInTrouble = countTroubles(sent.client_uuid, found)
    if (timesInTrouble > 0 && timesInTrouble < PATIENT_LOOKS) return unsent(sent, 'The server is in trouble')
    if (found.kind === 'there') return found
    if (found.kind === 'unheard') return unheard(sent, 'case', found)
    if (found.kind === 'nothing') return { kind: 'there', data: { client_uuid: sent.client_uuid } }
    await reopenLostCase(sent, number)
  }
  const waitsFor = await sendScreeningFirst(sent.primary_screening_id)
  if (waitsFor?.kind === 'unsent') return unsent(sent, waitsFor.why)
  if (waitsFor) return unheard(sent, 'header', waitsFor)
  const first = await findFirstCase(sent)
  if (first.kind === 'there') return first
  if (first.kind === 'unheard') return unheard(sent, 'header', first)
  return sendHeader(sent, sender, requests)
}

/** Opens the case there; all else that is known of it follows. */
async function sendHeader(
  sent: SecondaryCase,
  { userId, beside, onStep }: CaseSender,
  requests: CaseTransmission['requests'],
): Promise<CaseThere | CaseUploadOutcome | Retry> {
  onStep?.('header')
  const { client_uuid, sent: sentBefore } = sent
  // Should the answer get lost, this may be there: of a new case nothing yet, of an older one what went out last.
  await patchRecord(STORE, client_uuid, null, (stored) => ({
    ...stored,
    sent: merge(stored.base, stored.sent ?? UNTOUCHED, UNTOUCHED),
  }))
  const body = { ...buildCaseHeaderBody(sent, userId), ...beside?.header }
  const post = async () => {
    const result = await postSyncJson<CaseAnswer>('/secondary-screenings', body)
    requests.header = { body, result }
    return uploadOutcome(result, sent, { step: 'phase1 ' })
  }
  let outcome = await post()
  // The server can't place a case whose screening it has lost: that one goes first.
  if (isLasting(outcome) && (await sendScreeningAgain(sent.primary_screening_id))?.kind === 'stored')
    outcome = await post()
  if (outcome.kind !== 'stored') {
    await markFailed(STORE, sent, reasonOf(outcome), { is4xx: isLasting(outcome) })
    const failed = {
      kind: isLasting(outcome) ? 'refused' : 'unheard',
      step: 'header',
      why: outcome.why,
    } as const
    if (outcome.kind !== 'refused' || outcome.status !== 409) return failed
    // Somebody else has opened the traveller's case.
    const referral = sent.notification_id && (await dbGet(STORES.NOTIFICATIONS, sent.notification_id))
    if (referral) await learnReferralName(referral)
    return { kind: 'retry', outcome: failed }
  }
  // Should the page end now, the case is not opened a second time.
  const opened = { id: outcome.id, server_id: outcome.id, base: undefined, sent: undefined }
  await patchRecord(STORE, client_uuid, null, (stored) => ({ ...stored, ...opened }))
  emitSyncEvent('secondary-phase1', { client_uuid, server_id: outcome.id })
  // Sent before, it may have been there all the while, and colleagues at work on it.
  const found = sentBefore ? await readCaseThere({ ...sent, ...opened }) : null
  if (found?.kind === 'there') return found
  return { kind: 'there', data: { client_uuid, id: outcome.id, case_status: 'OPEN' } }
}

interface Parcel {
  body: Partial<CasePayload>
  /** Lists that others may have added to unseen: what was changed in them here waits. */
  keptBack: string[]
}

/** Of a case that is not shown as it is now only what was changed here goes out, lest it be written over. */
function parcelOf(payload: CasePayload, sent: SecondaryCase, there: ServerCaseCopy): Parcel {
  if (there.case_status === 'OPEN' || SENT_LIST_NAMES.some((name) => there[name]))
    return { body: payload, keptBack: [] }
  const changed = changedFields(sent.base, stateOf(sent, payload))
  // Whoever was moved to another post no longer sees who works on it.
  const isElsewhere = Boolean(sent.poe_code) && !seenBy(readSignedInUser())(sent)
  const isShared = sent.is_shared || isElsewhere
  const keptBack: string[] = isShared ? SENT_LIST_NAMES.filter((name) => changed.includes(name)) : []
  const names = ['user_id', 'record_version', 'case_status', ...changed] as (keyof CasePayload)[]
  const body = Object.fromEntries(
    names.filter((name) => !keptBack.includes(name)).map((name) => [name, payload[name]]),
  )
  return { body, keptBack }
}

/** This device's own ending has arrived, but lists of it were kept back. */
const isIncomplete = (own: SecondaryCase, there: ServerCaseCopy): boolean =>
  there.case_status === 'DISPOSITIONED' &&
  (own.base as CaseState | null)?.case_status === 'DISPOSITIONED' &&
  isOwnEnding(own, there)

/** The server has the fields of a case, but not yet its lists. They go out once it shows what stands there. */
async function keepLists(
  sent: SecondaryCase,
  { state, keptBack, told_version }: Arrived,
): Promise<CaseUploadOutcome> {
  const known = (sent.base ?? UNTOUCHED) as Record<string, unknown>
  const base = { ...state, ...Object.fromEntries(keptBack.map((name) => [name, known[name]])) }
  // What another tab was shown before is older than this.
  const server_version = told_version ?? versionOf(sent)
  await patchRecord(STORE, sent.client_uuid, null, (stored) => ({ ...stored, base, server_version }))
  const why = 'The server does not show what others have found'
  await markFailed(STORE, sent, why, { is4xx: true })
  return { kind: 'refused', step: 'case', why }
}

/** The version above which the server would have taken what it was sent; null where it has taken it. */
function staleAt({ body }: RequestResult<CaseAnswer>): number | null {
  const { stale_write, stored_version } = body?.meta ?? {}
  return isFlagSet(stale_write) ? 1 + (Number(stored_version ?? body?.data?.record_version) || 0) : null
}

/** Somebody else wrote to the case first. */
async function goAbove({ client_uuid }: SecondaryCase, version: number): Promise<Retry> {
  // Some readers are told the state alone, and no version to go above.
  await patchRecord(STORE, client_uuid, null, (stored) => ({
    ...stored,
    is_shared: true,
    record_version: Math.max(versionOf(stored), version),
  }))
  return { kind: 'retry', outcome: { kind: 'stale', version } }
}

interface Arrived {
  id: ServerNumber
  /** Some servers count on their own. */
  told_version: number | undefined
  state: Required<CaseState>
  keptBack: string[]
}

/** The server has taken what was sent. */
async function settleArrived(
  sent: SecondaryCase,
  arrived: Arrived,
  isFirstTry: boolean,
): Promise<CaseUploadOutcome | Retry> {
  // Somebody else may have read the case before this, and written after it. Over an ending nobody can.
  const isToBeSeen = sent.is_shared && isFirstTry && !isFinished(sent)
  const now = isToBeSeen ? await readCaseThere(sent) : null
  // A look that got lost has shown nothing: the next upload looks again.
  if (now?.kind === 'unheard') return unheard(sent, 'case', now)
  if (now?.kind === 'there' && isWrittenOver(sent, now.data))
    return { kind: 'retry', outcome: { kind: 'stale', version: versionOf(sent) } }
  const { id, told_version, state, keptBack } = arrived
  if (keptBack.length) return keepLists(sent, arrived)
  await markSynced(STORE, sent, {
    id,
    server_id: id,
    server_version: told_version,
    told_version,
    // The version of a server that counts on its own does not show who wrote in between: the next upload looks.
    ...((told_version ?? versionOf(sent)) !== versionOf(sent) && { is_shared: true }),
    base: state,
    sync_attempt_count: 0,
  })
  emitSyncEvent('secondary-phase2', { client_uuid: sent.client_uuid, server_id: id })
  return { kind: 'stored' }
}

async function sendWhole(
  sent: SecondaryCase,
  there: ServerCaseCopy,
  { userId, codes, beside, onStep, timeoutMs, refusedAs }: CaseSender,
  requests: CaseTransmission['requests'],
  isFirstTry: boolean,
): Promise<CaseUploadOutcome | Retry> {
  const serverId = serverIdOf(sent)!
  const path = `/secondary-screenings/${encodeURIComponent(String(serverId))}/sync`
  onStep?.('case')
  // The server opens a case as OPEN and allows no step to be left out.
  const lastKnown = there.case_status ?? (sent.base as CaseState | null)?.case_status ?? 'OPEN'
  const firstStep =
    isFinished(sent) && lastKnown === 'OPEN'
      ? await postSyncJson(path, { user_id: userId, case_status: 'IN_PROGRESS', record_version: 0 })
      : null
  const payload = await buildCaseSyncPayload(sent, { userId, codes })
  const { body: parcel, keptBack } = parcelOf(payload, sent, there)
  const body = { ...parcel, ...beside?.case }
  const result = await postSyncJson<CaseAnswer>(path, body, timeoutMs)
  requests.case = { body, result }
  const outcome = uploadOutcome(result, sent, { step: 'phase2 ', addressedId: serverId })

  if (outcome.kind === 'stored') {
    const version = staleAt(result)
    if (version !== null) return goAbove(sent, version)
    const told_version = Number(result.body?.data?.record_version) || undefined
    const arrived = { id: outcome.id, told_version, state: stateOf(sent, payload), keptBack }
    return settleArrived(sent, arrived, isFirstTry)
  }
  // Where that step got lost, a refusal is no judgement of the case.
  if (!isLasting(outcome) || (firstStep && serverSaid(firstStep) === null))
    return unheard(sent, 'case', outcome)
  const isUnseen = !there.case_status
  if (isUnseen && outcome.status === 404) await reopenLostCase(sent, serverId)
  const ending = isUnseen && outcome.status === 409 ? await endingThere(sent, outcome.why) : null
  if (ending) return followFinished(sent, ending)
  // It may have been finished, or lost, since it was read.
  const isChanged = outcome.status === 409 || outcome.status === 404
  await markFailed(STORE, sent, outcome.why, {
    is4xx: true,
    leftAs: isChanged ? undefined : leftAfter(outcome, refusedAs),
  })
  const refused = { kind: 'refused', step: 'case', why: outcome.why } as const
  return isChanged ? { kind: 'retry', outcome: refused } : refused
}

/** How a case has ended that is not shown: the server refuses what comes after that, and says why. */
async function endingThere(sent: SecondaryCase, why: string): Promise<ServerCaseCopy | null> {
  const seen = await readStateThere(sent)
  if (seen.kind === 'there' && isFinished(seen.data)) return seen.data
  return seen.kind === 'nothing' && /closed/i.test(why)
    ? { client_uuid: sent.client_uuid, case_status: 'CLOSED' }
    : null
}

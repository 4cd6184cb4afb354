import { readSignedInUser } from '@/access/session'
import { APP_CONFIG } from '@/core/appConfig'
import { emitPageEvent } from '@/core/pageEvents'
import { foundSince } from '@/db/merge'
import { dbGet, dbGetByIndex } from '@/db/operations'
import type { CaseStatus, SecondaryCase } from '@/db/recordTypes'
import { STORES } from '@/db/schema'
import { hasUnsentWork, serverIdOf } from '@/db/serverCopy'
import { isRestored, storeCaseCopy, type ServerCaseCopy } from '@/records/caseCopy'
import { CASE_LISTS } from '@/records/caseFields'
import { joinCases, rebaseCase, type LaidCase } from '@/records/caseMerge'
import { draftersOf, officerOf } from '@/records/caseOfficers'
import { isFinished } from '@/records/caseOutcome'
import { queueCaseAgain } from '@/records/caseSave'
import { casesOfReferral, type NamedReferral } from '@/records/casesOfReferral'
import { isOwnEnding, storeEnding } from '@/records/followedCase'
import { noteForOfficer, noteFound, noteOvertaken } from './caseNotices'
import { readCaseThere } from './caseOnServer'
import { emitSyncEvent } from './events'
import { answered, isUpToDate, patchRecord } from './recordState'
import { parseServerTime, serverClock, serverNow } from './serverTime'
import { inTurn } from './turns'

/*
 * Colleagues work on a traveller's case too. What they have entered comes into the one on this device, a second case
 * becomes part of the first, and an ending of theirs is followed. Whose entry gives way to that hears of it.
 */

const STORE = STORES.SECONDARY_SCREENINGS

/** What an analysis is made from. */
const FINDINGS = ['symptoms', 'exposures', 'travel_countries', 'temperature_value', 'vax_yellow_fever']

/** A case was finished without findings. Its officers may have gone home: whoever has the phone now hears of it too. */
function tellHolder(caseUuid: string): void {
  const { id: userId } = readSignedInUser()
  if (userId) noteForOfficer({ kind: 'decided-without', caseUuid, userId })
}

/** Nobody has decided on what he could not see, and nobody's entry gives way unheard. */
export function tellOfColleague(laid: LaidCase | null): void {
  if (!laid) return
  const { record, news, contradicted, found } = laid
  const isDecidedWithout = isFinished(record) && news.some((name) => FINDINGS.includes(name))
  const kind = isDecidedWithout ? 'decided-without' : contradicted.length ? 'contradicted' : null
  const { client_uuid: caseUuid } = record
  if (kind) noteForOfficer({ kind, caseUuid, userId: officerOf(record) })
  if (isDecidedWithout) tellHolder(caseUuid)
  else noteFound(caseUuid, officerOf(record), found)
}

/** A colleague's ending stands: who worked on the case here hears of it, and the holder of findings that it lacks. */
function tellOvertaken(before: SecondaryCase, hasFindings: boolean, caseUuid = before.client_uuid): void {
  if (hasFindings) tellHolder(caseUuid)
  // Whoever is told of both hears this one alone: it says more.
  noteOvertaken(before, caseUuid)
}

/**
 * Brings a case up to date with what others have done to it, without sending anything. Gives it as it is then; null
 * where the server has not shown it. For a list an ending that takes nothing from anybody is no news.
 */
export const refreshCase = (caseUuid: string, isOpen = true): Promise<SecondaryCase | null> =>
  inTurn(caseUuid, async () => {
    const stored = await dbGet(STORE, caseUuid)
    if (!stored || !serverIdOf(stored) || isFinished(stored)) return stored
    const there = await readCaseThere(stored)
    if (there.kind !== 'there') return null
    if (isFinished(there.data)) await followFinished(stored, there.data, isOpen)
    else if (isUpToDate(stored)) await takeCaseCopy(there.data)
    else tellOfColleague(await rebaseCase(stored, there.data))
    return dbGet(STORE, caseUuid)
  })

/**
 * An upload, which takes up to three requests, may have overtaken the look whose answer comes now: that tells of an
 * older state too.
 */
const isJustSent = ({ last_sync_attempt_at }: SecondaryCase): boolean =>
  Math.abs(serverClock() - (parseServerTime(last_sync_attempt_at)?.getTime() ?? 0)) <
  3 * APP_CONFIG.SYNC_TIMEOUT_MS

/** Takes over what others did to a case of which nothing waits here, and tells whose entries gave way to that. */
export async function takeCaseCopy(copy: ServerCaseCopy, referralUuid?: string): Promise<void> {
  const { client_uuid: caseUuid } = copy
  const before = await dbGet(STORE, caseUuid)
  if (before && isFinished(copy) && !hasUnsentWork(before) && draftersOf(before).length)
    return tellOvertaken(before, await storeEnding(caseUuid, copy))
  // A restored server gets back what it has lost of an officer's work here.
  if (before?.saved_by_user_ids && isRestored(copy, before) && !isJustSent(before))
    await queueCaseAgain(caseUuid)
  const [symptoms, exposures] = await Promise.all(
    [CASE_LISTS.symptoms, CASE_LISTS.exposures].map((store) =>
      dbGetByIndex(store, 'secondary_screening_id', caseUuid),
    ),
  )
  const isTaken = await storeCaseCopy(copy, referralUuid)
  const stored = isTaken && (await dbGet(STORE, caseUuid))
  if (stored && !isFinished(stored))
    noteFound(caseUuid, officerOf(stored), foundSince({ symptoms, exposures }, copy))
}

/** This device opened a second case without knowing of the first: whatever was entered goes into that one. */
async function joinInto(firstUuid: string, ownUuid: string): Promise<void> {
  const joined = await joinCases(ownUuid, firstUuid)
  if (joined?.laid) tellOfColleague(joined.laid)
  // Its officer may have saved it for the first time while the server was asked.
  else if (joined) tellOvertaken(joined.own, joined.hasFindings, firstUuid)
}

/** The same, where the server has just told of the first one. */
export async function joinServerCase(own: SecondaryCase, there: ServerCaseCopy): Promise<void> {
  await storeCaseCopy(there, own.notification_id ?? undefined)
  await joinInto(there.client_uuid, own.client_uuid)
}

/** Makes the cases that this device has on a referral one, where a list has told of another than was opened here. */
export async function joinCasesOf(referral: NamedReferral): Promise<SecondaryCase | null> {
  const [first, ...others] = await casesOfReferral(referral)
  const unheardOf = others.filter((other) => !other.deleted_at && !serverIdOf(other))
  for (const own of unheardOf) await joinInto(first!.client_uuid, own.client_uuid)
  return unheardOf.length ? dbGet(STORE, first!.client_uuid) : (first ?? null)
}

export interface Followed {
  kind: 'followed'
  status: CaseStatus
  /** It was finished by somebody else: what this device had to say was not taken. */
  isOvertaken: boolean
}

/** The case is finished there: by this device, whose answer got lost, or by somebody else, whose ending stands. */
export async function followFinished(
  asked: SecondaryCase,
  there: ServerCaseCopy,
  isOpen = true,
): Promise<Followed> {
  const { client_uuid } = asked
  const status = there.case_status!
  // Another tab may have finished it since the server was asked.
  const now = (await dbGet(STORE, client_uuid)) ?? asked
  const isOvertaken = !isOwnEnding(now, there)
  // A refusal tells that it is closed, and nothing of how it ended.
  const isTold = isOvertaken && there.final_disposition !== undefined
  const hasFindings = isTold && (await storeEnding(client_uuid, there))
  if (!isTold)
    await patchRecord(STORE, client_uuid, null, (stored) => ({
      ...answered(stored),
      // It may have been taken for lost, and its alerts ask for its number.
      ...(there.id && { id: there.id, server_id: there.id }),
      server_version: Number(there.record_version) || stored.server_version,
      case_status: status,
      closed_at: there.closed_at ?? (status === 'CLOSED' ? (stored.closed_at ?? serverNow()) : null),
    }))
  // It was decided without what has arrived from here since.
  const isUnseen = (there.dispositioned_at ?? '') < (now.last_sync_attempt_at ?? '')
  const isNews = isOpen || isUnseen || hasUnsentWork(now) || draftersOf(now).length > 0
  if (isOvertaken && isNews) tellOvertaken(now, hasFindings)
  // Who has it before him all the same sees it finished.
  else if (isOvertaken) emitPageEvent('case-notice')
  emitSyncEvent('phase2-409-server-ahead', { client_uuid, server_id: serverIdOf(asked) })
  return { kind: 'followed', status, isOvertaken }
}

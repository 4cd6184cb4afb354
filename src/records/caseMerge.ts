import { newUuid } from '@/core/ids'
import { noteInTransaction } from '@/db/noteInTransaction'
import { inTransaction, type WriteTransaction } from '@/db/operations'
import { changedFields, contradictions, foundSince, isSame, merge, withArrived } from '@/db/merge'
import { getDeviceId } from '@/db/device'
import type { SecondaryCase } from '@/db/recordTypes'
import { nextVersion, versionOf } from '@/db/recordVersion'
import { STORES } from '@/db/schema'
import { asServerCopy, hasUnsentWork } from '@/db/serverCopy'
import { riskWeight } from './alertRules'
import { isRestored, type ServerCaseCopy } from './caseCopy'
import { CASE_FIELDS, CASE_ROW_STORES } from './caseFields'
import { isFinished } from './caseOutcome'
import { replaceList } from './caseRows'
import { AS_EDITED, withEditor } from './caseSave'
import { allLeftOut } from './leftOut'
import {
  listsAsSent,
  rowsNow,
  SENT_LIST_NAMES,
  stateOf,
  toldState,
  UNTOUCHED,
  type CaseLists,
  type CaseState,
} from './caseState'
import { toCelsius } from './temperature'

/*
 * Several officers work on one traveller's case, on phones of their own. What each of them entered is laid over what
 * the others did meanwhile.
 */

const CASES = STORES.SECONDARY_SCREENINGS

/** Stores a case as `state` says; rows that stay the same stay as this device knows them. */
async function storeState(
  transaction: WriteTransaction,
  record: SecondaryCase,
  rows: CaseLists,
  state: CaseState,
): Promise<SecondaryCase> {
  const changed = changedFields(stateOf(record, rows), state)
  const fields = changed.filter((name) => Object.hasOwn(CASE_FIELDS, name))
  const next = {
    ...record,
    ...Object.fromEntries(fields.map((name) => [name, state[name as keyof CaseState]])),
  }
  transaction.put(CASES, next)
  for (const name of SENT_LIST_NAMES) {
    if (!changed.includes(name)) continue
    const asSent = listsAsSent(rows)[name]
    const list = state[name]!.map((row) => {
      const stored = rows[name][asSent.findIndex((each) => isSame(each, row))]
      return stored ?? { ...row, client_uuid: newUuid(), sync_status: 'SYNCED' }
    })
    await replaceList(transaction, record.client_uuid, name, list)
  }
  return next
}

/** Whether the server no longer holds what it was sent of a case: somebody who had not seen it wrote after that. */
export function isWrittenOver({ base, sent }: SecondaryCase, answer: ServerCaseCopy): boolean {
  const there = toldState(answer)
  return Boolean(sent) && !isSame(merge(base, sent!, there), there)
}

export interface LaidCase {
  record: SecondaryCase
  /** What others have entered that this device did not know. */
  news: string[]
  /** What both have changed, each to something else. This device's entry holds. */
  contradicted: string[]
  /** The signs and exposures that were ruled out here. A colleague has found them: that holds. */
  found: string[]
}

const isSharedNow = ({ server_version, device_id }: SecondaryCase, { record_version }: ServerCaseCopy) =>
  device_id !== getDeviceId() ||
  Boolean(server_version && record_version && server_version !== record_version)

const celsiusOf = ({ temperature_value, temperature_unit }: CaseState) =>
  toCelsius(temperature_value, temperature_unit) ?? 0
const isFeverMark = ({ symptom_code }: Record<string, unknown>) => String(symptom_code).endsWith('fever')

/**
 * What was `known` before anybody here entered something. Every form proposes the first screening's reading: saved as it
 * was, it is no measurement, and takes no higher one of a colleague's back.
 */
async function withProposed(
  transaction: WriteTransaction,
  { notification_id }: SecondaryCase,
  known: CaseState,
  mine: Required<CaseState>,
  there: CaseState,
): Promise<CaseState> {
  const { temperature_value, temperature_unit, symptoms } = mine
  if (known.temperature_value != null || celsiusOf(there) <= celsiusOf(mine)) return known
  const referral = await transaction.get(STORES.NOTIFICATIONS, notification_id ?? '')
  if (temperature_value === null || Number(referral?.temperature_value) !== temperature_value) return known
  const marks = [
    ...(known.symptoms ?? []).filter((row) => !isFeverMark(row)),
    ...symptoms.filter(isFeverMark),
  ]
  return { ...known, temperature_value, temperature_unit, symptoms: marks }
}

/** What a restored server would hold, had it lost nothing of what it is `known` to have had. What is there stands. */
const withLost = (known: CaseState, there: CaseState): CaseState =>
  merge(UNTOUCHED, { ...UNTOUCHED, ...there }, known)

/**
 * Lays what the server holds of a case under what was changed here. `asked` is the case as it was stored when the
 * server was asked. Gives null where it has been sent from another tab since, or is gone.
 */
export function rebaseCase(asked: SecondaryCase, answer: ServerCaseCopy): Promise<LaidCase | null> {
  const { client_uuid: caseUuid } = asked
  const there = toldState(answer)
  // The server opens a case as OPEN; nobody has taken it back to that.
  if (there.case_status === 'OPEN') delete there.case_status
  return noteInTransaction(
    [CASES, ...CASE_ROW_STORES, STORES.NOTIFICATIONS],
    'The case was not brought up to date',
    async (transaction) => {
      const stored = await transaction.get(CASES, caseUuid)
      // Some servers tell the same version for ever.
      const isSentSince = (['server_version', 'last_synced_record_version'] as const).some(
        (version) => stored?.[version] !== asked[version],
      )
      if (!stored || isSentSince) return null
      const rows = await rowsNow(transaction, caseUuid)
      const mine = stateOf(stored, rows)
      const was = (stored.base as CaseState | null) ?? (hasUnsentWork(stored) ? UNTOUCHED : mine)
      const known = await withProposed(transaction, stored, was, mine, there)
      // Nobody has written to it since it was last shown here whole.
      const isOutdated = Boolean(answer.updated_at) && answer.updated_at! <= (stored.shown_since ?? '')
      const theirs = isRestored(answer, stored)
        ? withLost(known, isOutdated ? {} : there)
        : { ...mine, ...there }
      const base = stored.sent ? withArrived(known, stored.sent, { ...known, ...there }) : known
      const merged = merge(base, mine, theirs)
      const isWhole = SENT_LIST_NAMES.some((name) => there[name])
      const record = await storeState(
        transaction,
        {
          ...stored,
          ...(answer.id && { id: answer.id, server_id: answer.id }),
          base: { ...base, ...there },
          // Noted before it goes out: a look alone sends nothing, and the next one finds none of it there.
          sent: merged,
          is_partial: (stored.is_partial && !isWhole) || undefined,
          told_version: Number(answer.record_version) || stored.told_version,
          shown_since: answer.updated_at ?? stored.shown_since,
          is_shared: stored.is_shared || isSharedNow(stored, answer) || undefined,
          record_version: Math.max(versionOf(stored), (Number(answer.record_version) || 0) + 1),
        },
        rows,
        merged,
      )
      return {
        record,
        news: changedFields(mine, merged),
        contradicted: contradictions(base, mine, theirs),
        found: foundSince(mine, merged),
      }
    },
  )
}

/** From this risk on an ending always raises an alert. Below it, it may have raised none. */
const ALARMING = riskWeight({ risk_level: 'HIGH' })

/**
 * Takes back the alert that this device raised with its own ending of a case, where the ending that holds has raised one
 * as grave. Any other goes out all the same: somebody saw a reason to fear worse.
 */
export async function dropCoveredAlerts(
  transaction: WriteTransaction,
  caseUuid: string,
  there: ServerCaseCopy,
): Promise<void> {
  const ending = riskWeight(there)
  const raised = Math.max(riskWeight(there.alert ?? {}), ending < ALARMING ? 0 : ending)
  for (const key of await transaction.keysByIndex(STORES.ALERTS, 'secondary_screening_id', caseUuid)) {
    const alert = await transaction.get(STORES.ALERTS, key)
    if (!alert || alert.deleted_at || !hasUnsentWork(alert) || riskWeight(alert) > raised) continue
    transaction.put(STORES.ALERTS, {
      ...asServerCopy({ ...alert, deleted_reason: 'DUPLICATE' as const }),
      deleted_at: alert.updated_at ?? alert.created_at,
    })
  }
}

/** Lays what was entered in one case over another one of the same traveller. */
async function layOnFirst(
  transaction: WriteTransaction,
  first: SecondaryCase,
  own: SecondaryCase,
): Promise<LaidCase> {
  const rows = await rowsNow(transaction, first.client_uuid)
  const there = stateOf(first, rows)
  const mine = stateOf(own, await rowsNow(transaction, own.client_uuid))
  const was = (own.base as CaseState | null) ?? UNTOUCHED
  const base = await withProposed(transaction, own, was, mine, there)
  const merged = merge(base, mine, withLost(base, there))
  const changed = {
    ...first,
    ...AS_EDITED,
    base: first.base ?? there,
    // An ending takes the drafts away.
    form_draft: isFinished(own) ? null : { ...first.form_draft, ...own.form_draft },
    saved_by_user_ids: withEditor(first, ...(own.saved_by_user_ids ?? [])),
    record_version: nextVersion(first),
  }
  return {
    record: await storeState(transaction, changed, rows, merged),
    news: changedFields(mine, merged),
    contradicted: contradictions(base, mine, there),
    found: foundSince(mine, merged),
  }
}

export interface JoinedCases {
  /** What the second case was until then. */
  own: SecondaryCase
  /** Null where the first one had ended. */
  laid: LaidCase | null
  /** Somebody had found something in the second one of which that ending tells nothing. */
  hasFindings: boolean
}

const HANGING_ON_CASES = [STORES.ALERTS, STORES.TRACED_CONTACTS, STORES.SECONDARY_SAMPLES] as const

/**
 * A referral has one case. Where this device opened a second one without knowing, what was entered in it goes into
 * the first, with everything that hangs on it. An ending that is there stands: then nothing is laid over it.
 */
export const joinCases = (ownUuid: string, firstUuid: string): Promise<JoinedCases | null> =>
  inTransaction(
    [CASES, STORES.NOTIFICATIONS, ...new Set([...CASE_ROW_STORES, ...HANGING_ON_CASES])],
    'The two cases were not joined',
    async (transaction) => {
      const own = await transaction.get(CASES, ownUuid)
      const first = await transaction.get(CASES, firstUuid)
      if (!own || !first) return null
      const laid = isFinished(first) ? null : await layOnFirst(transaction, first, own)
      const [rows, there] = [await rowsNow(transaction, ownUuid), await rowsNow(transaction, firstUuid)]
      const { left_out, hasFindings } = allLeftOut(own, rows, { ...first, ...there } as ServerCaseCopy)
      if (!laid) transaction.put(CASES, { ...first, left_out: merge(null, left_out, first.left_out ?? {}) })
      transaction.delete(CASES, ownUuid)
      for (const name of SENT_LIST_NAMES) await replaceList(transaction, ownUuid, name, [])
      for (const store of HANGING_ON_CASES)
        for (const key of await transaction.keysByIndex(store, 'secondary_screening_id', ownUuid))
          transaction.put(store, {
            ...(await transaction.get(store, key)),
            secondary_screening_id: firstUuid,
            sync_status: 'UNSYNCED',
          })
      if (!laid) await dropCoveredAlerts(transaction, firstUuid, first as ServerCaseCopy)
      return { own, laid, hasFindings }
    },
  )

import { readSignedInUser } from '@/access/session'
import { nowTimestamp } from '@/core/recordTime'
import { merge } from '@/db/merge'
import { inTransaction, plainCopy, type WriteTransaction } from '@/db/operations'
import type { CaseAlert, ReferralNotification, SecondaryCase } from '@/db/recordTypes'
import { nextVersion, versionOf } from '@/db/recordVersion'
import { STORES, type StoreRecord } from '@/db/schema'
import { hasUnsentWork } from '@/db/serverCopy'
import { CASE_ROW_STORES, type CASE_LISTS, type CaseListName } from './caseFields'
import { draftersOf, hasFinished } from './caseOfficers'
import { isFinished } from './caseOutcome'
import { replaceList } from './caseRows'
import { casesNow } from './casesOfReferral'
import { rowsNow, stateOf } from './caseState'
import { typedLeftOut } from './leftOut'

const CASES = STORES.SECONDARY_SCREENINGS

/** A case's lists as they are stored, each whole. */
type CaseLists = { [Name in CaseListName]: StoreRecord<(typeof CASE_LISTS)[Name]>[] }

export interface ReferralChange {
  held: ReferralNotification
  fields: Partial<ReferralNotification>
}

export interface CaseSave {
  /** The case as its writer holds it; it stands in where the device has lost the record. */
  held: SecondaryCase
  fields: Partial<SecondaryCase>
  lists?: Partial<CaseLists>
  /** What becomes of the referral along with the case. */
  referral?: ReferralChange | null
  /** Stored unless the case has an alert already. */
  alert?: CaseAlert | null
}

export interface SavedCase {
  /** False when the case had been finished elsewhere, or has become part of another: `record` is as it was. */
  isSaved: boolean
  record: SecondaryCase
  referral: ReferralNotification | null
  /** The alert, when this save raised one. */
  alert: CaseAlert | null
}

/** Who has changed a case on this device, with those who do so now. */
export const withEditor = ({ saved_by_user_ids: ids = [] }: SecondaryCase, ...editors: readonly number[]) => [
  ...ids.filter((id) => !editors.includes(id)),
  ...editors,
]

/** An edited record has a new chance, whatever the server said to the last state. */
export const AS_EDITED = {
  sync_status: 'UNSYNCED',
  sync_attempt_count: 0,
  last_sync_attempt_at: null,
  last_sync_error: null,
  _4xx_streak: 0,
} as const

/** What the server held of a case before it was edited here. One that it never had has no such base. */
async function baseOfCase(transaction: WriteTransaction, stored: SecondaryCase): Promise<object | undefined> {
  if (stored.base || hasUnsentWork(stored)) return stored.base ?? undefined
  return stateOf(stored, await rowsNow(transaction, stored.client_uuid))
}

/** A case as it is stored now; one that has become part of its referral's other case is that one. */
async function storedNow(
  transaction: WriteTransaction,
  { client_uuid, notification_id, primary_screening_id }: SecondaryCase,
): Promise<SecondaryCase | undefined> {
  const stored = await transaction.get(CASES, client_uuid)
  if (stored) return stored
  const [other] = await casesNow(transaction, {
    client_uuid: notification_id ?? '',
    primary_screening_id: primary_screening_id ?? '',
  })
  return other
}

async function hasAlert(transaction: WriteTransaction, { client_uuid }: SecondaryCase): Promise<boolean> {
  for (const key of await transaction.keysByIndex(STORES.ALERTS, 'secondary_screening_id', client_uuid))
    if (!(await transaction.get(STORES.ALERTS, key))?.deleted_at) return true
  return false
}

async function changeReferral(
  transaction: WriteTransaction,
  { held, fields }: ReferralChange,
  updated_at: string,
): Promise<ReferralNotification> {
  const stored = (await transaction.get(STORES.NOTIFICATIONS, held.client_uuid)) ?? held
  const changed: ReferralNotification = {
    ...stored,
    ...fields,
    sync_status: 'UNSYNCED',
    record_version: nextVersion(stored),
    updated_at,
  }
  transaction.put(STORES.NOTIFICATIONS, changed)
  return changed
}

/**
 * Saves a case with its lists, its referral and its alert: all of it, or nothing. The fields are laid over
 * the case as it is stored now, since uploads write to it too; lists alone make a new version as well.
 */
export async function saveCase(save: CaseSave): Promise<SavedCase> {
  // Forms hand over what they hold, which may change while the transaction waits.
  const { held, fields, lists = {}, referral, alert } = plainCopy(save)
  const names = Object.keys(lists) as CaseListName[]
  const stores = [
    CASES,
    ...CASE_ROW_STORES,
    ...(referral ? [STORES.NOTIFICATIONS] : []),
    ...(alert ? [STORES.ALERTS] : []),
  ]
  const store = async (transaction: WriteTransaction): Promise<SavedCase> => {
    const stored = await storedNow(transaction, held)
    if (stored && (isFinished(stored) || stored.client_uuid !== held.client_uuid))
      return { isSaved: false, record: stored, referral: null, alert: null }
    const updated_at = nowTimestamp()
    const base = stored && (await baseOfCase(transaction, stored))
    const record: SecondaryCase = {
      ...(stored ?? held),
      ...fields,
      // Other officers of this phone have drafts of their own, until the case is finished.
      ...(fields.form_draft && { form_draft: { ...stored?.form_draft, ...fields.form_draft } }),
      ...AS_EDITED,
      base,
      saved_by_user_ids: withEditor(stored ?? held, readSignedInUser().id ?? 0),
      record_version: Math.max(versionOf(held), stored ? versionOf(stored) : 0) + 1,
      updated_at,
    }
    transaction.put(CASES, record)
    for (const name of names) await replaceList(transaction, held.client_uuid, name, lists[name]!)
    const isFirstAlert = alert ? !(await hasAlert(transaction, record)) : false
    if (isFirstAlert) transaction.put(STORES.ALERTS, alert)
    return {
      isSaved: true,
      record,
      referral: referral ? await changeReferral(transaction, referral, updated_at) : null,
      alert: isFirstAlert ? alert! : null,
    }
  }
  return inTransaction(stores, 'The case was not saved', store, 'strict')
}

/** Has a case compared with the server's once more that nobody has changed here since it was sent. */
export const queueCaseAgain = (caseUuid: string): Promise<void> =>
  inTransaction([CASES, ...CASE_ROW_STORES], 'The case was not queued', async (transaction) => {
    const stored = await transaction.get(CASES, caseUuid)
    if (!stored || isFinished(stored) || hasUnsentWork(stored)) return
    const base = await baseOfCase(transaction, stored)
    transaction.put(CASES, { ...stored, ...AS_EDITED, base, record_version: nextVersion(stored) })
  })

export interface OpenedCase {
  /** The case of this referral: the new one, or one that was there before. */
  record: SecondaryCase
  referral: ReferralNotification
  isNew: boolean
}

/** Opens a case on its referral. A referral has one case, whoever opens it at the same time. */
export async function openCaseOn(change: ReferralChange, opened: SecondaryCase): Promise<OpenedCase> {
  const { referral, record } = plainCopy({ referral: change, record: opened })
  return inTransaction([CASES, STORES.NOTIFICATIONS], 'The case was not opened', async (transaction) => {
    const [present] = await casesNow(transaction, referral.held)
    if (present) return { record: present, referral: referral.held, isNew: false }
    transaction.put(CASES, record)
    return {
      record,
      referral: await changeReferral(transaction, referral, record.updated_at),
      isNew: true,
    }
  })
}

/**
 * Keeps the draft of an open form beside other officers' drafts. The case itself says what was saved. What a finished
 * one lacks can be read there.
 */
export async function keepFormDraft(held: SecondaryCase): Promise<void> {
  const form_draft = plainCopy(held.form_draft)
  await inTransaction([CASES, ...CASE_ROW_STORES], 'The draft was not kept', async (transaction) => {
    const stored = await storedNow(transaction, held)
    if (!stored) return
    // Until they hear of an ending, they may type on.
    const officers = draftersOf({ form_draft }).filter((id) => !hasFinished(id, stored))
    if (isFinished(stored) && !officers.length) return
    // An ending that a list has told is judged once its findings have come; one of this phone is whole.
    if (!isFinished(stored) || (stored.is_partial && stored.form_draft !== null)) {
      transaction.put(CASES, {
        ...stored,
        form_draft: { ...stored.form_draft, ...form_draft },
        updated_at: nowTimestamp(),
      })
      return
    }
    const ending = { ...stored, ...(await rowsNow(transaction, stored.client_uuid)) }
    const left = typedLeftOut(form_draft, officers, ending)
    transaction.put(CASES, { ...stored, left_out: merge(null, left, stored.left_out ?? {}) })
  })
}

import { PLACE_CODES } from '@/access/scope'
import { readSignedInUser } from '@/access/session'
import { APP_CONFIG } from '@/core/appConfig'
import { newUuid } from '@/core/ids'
import { nowTimestamp } from '@/core/recordTime'
import { inTransaction, plainCopy } from '@/db/operations'
import type { SecondaryCase, SyncFields } from '@/db/recordTypes'
import { STORES } from '@/db/schema'
import { hasUnsentWork, takeOver } from '@/db/serverCopy'
import {
  CASE_FIELDS,
  CASE_LIST_NAMES,
  CASE_ROW_STORES,
  type CaseField,
  type CaseListName,
} from './caseFields'
import { isFinished } from './caseOutcome'
import { replaceList } from './caseRows'
import { isName } from './casesOfReferral'
import { flagOf, inTimeForm, storeServerItems } from './storeItems'

const STORE = STORES.SECONDARY_SCREENINGS

/** What only the server knows of a case: its officer, its referral there, and what came of it. */
interface CaseServerFields {
  opener_name: string | null
  notification_status: string | null
  notification_priority: string | null
  primary_temp_value: number | null
  top_disease: { disease_code: string; confidence?: number | null } | null
  alert: {
    alert_code?: string | null
    status?: string | null
    routed_to_level?: string | null
    risk_level?: string | null
  } | null
}

/** A stored case, with what server answers have added to it. */
export interface StoredCase extends SecondaryCase, Partial<CaseServerFields> {
  actions_done_count?: number | null
}

/** A case as the server lists it, without its lists. */
export type CaseItem = { [Field in keyof Omit<StoredCase, keyof SyncFields>]?: unknown } & {
  client_uuid?: string
  id?: number | string | null
  record_version?: number | null
  updated_at?: string | null
}

/** A case as the server answers it whole: its lists are members, and what it hangs on may lie within. */
export type ServerCaseCopy = Partial<StoredCase> &
  Partial<Record<CaseListName, object[] | null>> & { client_uuid: string }

const isRow = (row: unknown): row is { client_uuid?: string } => row !== null && typeof row === 'object'

const isNumeric = (name: string): boolean =>
  ['number', 'flag'].includes(CASE_FIELDS[name as CaseField]) ||
  ['is_present', 'is_done', 'rank_order', 'confidence', 'primary_temp_value'].includes(name)

function storedValue(name: string, value: unknown): unknown {
  const isWritten = typeof value === 'boolean' || (typeof value === 'string' && value.trim() !== '')
  return isWritten && isNumeric(name) ? Number(value) : inTimeForm(name, value)
}

const inStoredForm = <T extends object>(row: T): T =>
  Object.fromEntries(Object.entries(row).map(([name, value]) => [name, storedValue(name, value)])) as T

/** A case that the server answers, as this device writes it: each server has its own way with times, flags and numbers. */
export function readCase<T extends object>(answer: T): T {
  const read = inStoredForm(answer) as T & Partial<Record<CaseListName, unknown>>
  for (const name of CASE_LIST_NAMES)
    if (Array.isArray(read[name])) Object.assign(read, { [name]: read[name].filter(isRow).map(inStoredForm) })
  return read
}

/**
 * The server has changed a case since this device last heard of it. Two phones may write the same version: an ending
 * is news in any.
 */
const isNews = (item: Pick<CaseItem, 'record_version' | 'case_status'>, stored: StoredCase): boolean =>
  (Number(item.record_version) || 0) > (stored.server_version ?? stored.last_synced_record_version ?? 0) ||
  (isFinished(item) && !isFinished(stored))

/**
 * Whether an answer tells less than the server has told before: it has been restored from a backup, or was asked before
 * this device's last upload.
 */
export const isRestored = (answer: Pick<CaseItem, 'record_version'>, { told_version }: SecondaryCase) =>
  (Number(answer.record_version) || Infinity) < (told_version ?? 0)

/** What a case hangs on: the names that this device knows stay. */
function linksOf(item: CaseItem, stored: StoredCase | undefined) {
  const nameIn = (field: 'notification_id' | 'primary_screening_id') =>
    (isName(stored?.[field]) ? stored[field] : (item[field] ?? null)) as string | null
  return {
    notification_id: nameIn('notification_id'),
    primary_screening_id: nameIn('primary_screening_id'),
  }
}

function saidOf(item: CaseItem, stored: StoredCase | undefined): Partial<StoredCase> {
  return {
    ...(item as Partial<StoredCase>),
    // A case that the server names no place for stays where it is.
    ...Object.fromEntries(PLACE_CODES.map((code) => [code, item[code] || undefined])),
    ...linksOf(item, stored),
    server_id: item.id ?? undefined,
    told_version: Number(item.record_version) || undefined,
    followup_required: flagOf(item.followup_required),
    emergency_signs_present: flagOf(item.emergency_signs_present),
  }
}

/** A case that this device has never held. */
function newCopy(said: Partial<StoredCase>): Partial<StoredCase> {
  const now = nowTimestamp()
  const filled = Object.entries(said).filter(([, value]) => value != null)
  return {
    ...said,
    reference_data_version: APP_CONFIG.REFERENCE_DATA_VER,
    country_code: readSignedInUser().country_code || null,
    case_status: 'OPEN',
    device_id: 'SERVER',
    platform: 'WEB',
    created_at: now,
    updated_at: now,
    ...Object.fromEntries(filled),
    sync_attempt_count: 0,
    last_sync_error: null,
  }
}

/**
 * Takes over cases that the server listed. A list leaves out symptoms and the rest of a case: whoever opens one
 * that is new, or has changed, must ask for them. Gives the cases as this device holds them now.
 */
export const storeCaseItems = (items: readonly CaseItem[]): Promise<StoredCase[]> =>
  storeServerItems(STORE, '[SSR] writeServerItemsToIdb error', items.map(readCase), (item, held) => {
    const stored: StoredCase | undefined = held
    const said = saidOf(item, stored)
    if (!stored) return takeOver<StoredCase>(null, { ...newCopy(said), is_partial: true })
    // Its upload lays the server's state under it, with its lists.
    if (hasUnsentWork(stored)) return stored
    return takeOver(stored, { ...said, ...(isNews(item, stored) && { is_partial: true }) })
  })

/** An answer's own fields and the lists that it tells, without what the case hangs on. */
export function partsOf(answered: ServerCaseCopy) {
  const {
    notification: _referral,
    primary_screening: screening,
    ...fields
  } = plainCopy(answered) as ServerCaseCopy & {
    notification?: unknown
    primary_screening?: { client_uuid?: string } | null
  }
  fields.primary_screening_id = screening?.client_uuid ?? fields.primary_screening_id
  // Samples are never sent: that the server has none says nothing about this device's.
  const told = CASE_LIST_NAMES.filter((name) => (name === 'samples' ? fields[name]?.length : fields[name]))
  const lists = told.map((name) => {
    const rows = fields[name]!.filter(isRow)
    return [name, rows.map((row) => ({ ...row, client_uuid: row.client_uuid || newUuid() }))] as const
  })
  for (const name of CASE_LIST_NAMES) delete fields[name]
  return { fields, lists }
}

/**
 * Takes over a case that the server answered whole, with its lists. `referralUuid` is the referral on which
 * this device looked for it. Tells whether anything was taken.
 */
export async function storeCaseCopy(answered: ServerCaseCopy, referralUuid?: string): Promise<boolean> {
  const { fields: copy, lists } = partsOf(answered)
  return inTransaction(
    [STORE, ...CASE_ROW_STORES],
    'The copy of a case was not stored',
    async (transaction) => {
      const stored: StoredCase | undefined = await transaction.get(STORE, copy.client_uuid)
      if (stored && hasUnsentWork(stored)) return false
      const said = {
        ...saidOf(copy, stored),
        ...(referralUuid && { notification_id: referralUuid }),
      }
      const isWhole = stored && !stored.is_partial && !isNews(copy, stored)
      const next = takeOver<StoredCase>(
        stored,
        !stored ? newCopy(said) : { ...said, ...(!isWhole && { is_partial: false }) },
      )
      if (next === stored) return false
      transaction.put(STORE, plainCopy(next))
      if (isWhole) return true
      for (const [name, rows] of lists) await replaceList(transaction, copy.client_uuid, name, rows)
      return true
    },
  )
}

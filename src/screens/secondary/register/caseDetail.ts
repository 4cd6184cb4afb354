import { dbGet, dbGetByIndex } from '@/db/operations'
import { STORES, type StoreRecord } from '@/db/schema'
import { useOnline } from '@/frames/useOnline'
import { storeCaseCopy, type StoredCase } from '@/records/caseCopy'
import { CASE_LIST_NAMES, CASE_LISTS, type CaseListName } from '@/records/caseFields'
import { knownReferrals } from '@/records/casesOfReferral'
import { isUpToDate } from '@/sync/recordState'
import type { CaseRegisterRow } from './caseRow'
import {
  fetchScreeningRecord,
  type CaseAnswer,
  type LinkedReferral,
  type LinkedScreening,
} from './serverCases'

type CaseLists = { [Name in CaseListName]: StoreRecord<(typeof CASE_LISTS)[Name]>[] }

/** A case as its sheet and its score read it. */
export type OpenCase = CaseRegisterRow &
  Partial<Omit<StoredCase, keyof CaseRegisterRow>> &
  CaseLists & {
    opener_role?: string | null
    notification: LinkedReferral | null
    primary_screening: LinkedScreening | null
  }

export const detailOf = (row: CaseRegisterRow): OpenCase => ({
  ...row,
  ...(Object.fromEntries(CASE_LIST_NAMES.map((name) => [name, []])) as unknown as CaseLists),
  notification: null,
  primary_screening: null,
})

/** A list that can't be read is empty. */
async function readLists(caseUuid: string): Promise<CaseLists> {
  const lists = CASE_LIST_NAMES.map(async (name) => {
    const rows = await dbGetByIndex(CASE_LISTS[name], 'secondary_screening_id', caseUuid).catch(() => [])
    return [name, (rows as { deleted_at?: string | null }[]).filter(({ deleted_at }) => !deleted_at)]
  })
  const read = Object.fromEntries(await Promise.all(lists)) as CaseLists
  return { ...read, suspected_diseases: byRank(read.suspected_diseases) }
}

const byRank = (diseases: CaseLists['suspected_diseases']) =>
  [...diseases].sort((a, b) => (a.rank_order ?? 1) - (b.rank_order ?? 1))

async function readReferral(name: string | null): Promise<LinkedReferral | null> {
  if (!name) return null
  const uuid = (await dbGet(STORES.NOTIFICATIONS, name)) ? name : (await knownReferrals()).get(name)?.uuid
  return uuid ? dbGet(STORES.NOTIFICATIONS, uuid) : null
}

/**
 * A case with what the server says. Its officer, its links and its alert are the server's knowledge; the
 * rest is too, unless this device holds changes that the server has not got.
 */
export function withAnswer(open: OpenCase, answer: CaseAnswer, isAhead: boolean): OpenCase {
  const lists = Object.fromEntries(
    CASE_LIST_NAMES.filter((name) => answer[name]?.length && !(isAhead && open[name].length)).map((name) => [
      name,
      answer[name],
    ]),
  ) as Partial<CaseLists>
  const { id, sync_status, synced_at, sync_attempt_count, last_sync_error, record_version } = open
  const told = Object.entries(answer).filter(([, value]) => value != null && !Array.isArray(value))
  const fields = isAhead ? {} : (Object.fromEntries(told) as Partial<OpenCase>)
  return {
    ...open,
    ...fields,
    ...lists,
    suspected_diseases: byRank(lists.suspected_diseases ?? open.suspected_diseases),
    opener_name: answer.opener_name || open.opener_name,
    opener_role: answer.opener_role ?? open.opener_role,
    server_received_at: answer.server_received_at ?? open.server_received_at,
    notification: answer.notification ?? open.notification,
    primary_screening: answer.primary_screening ?? open.primary_screening,
    alert: answer.alert ?? open.alert,
    // How the upload stands is this device's own knowledge.
    id: id ?? answer.id ?? null,
    sync_status,
    synced_at,
    sync_attempt_count,
    last_sync_error,
    record_version: Math.max(record_version, answer.record_version ?? 0),
  }
}

type Update = (change: (open: OpenCase) => OpenCase) => void

async function askServer(row: CaseRegisterRow, stored: StoredCase | null, update: Update): Promise<void> {
  const answer = await fetchScreeningRecord(row.id!)
  // A server restored from a backup may have given the number to a stranger.
  if (answer?.client_uuid !== row.client_uuid) return
  const isAhead = stored !== null && !isUpToDate(stored)
  update((open) => withAnswer(open, answer, isAhead))
  await storeCaseCopy(answer).catch(() => false)
}

/** The case as this device knows it, then what the server adds, without being waited for. */
export async function loadDetail(row: CaseRegisterRow, update: Update): Promise<void> {
  const [lists, notification, primary_screening, stored] = await Promise.all([
    readLists(row.client_uuid),
    readReferral(row.notification_id).catch(() => null),
    row.primary_screening_id
      ? dbGet(STORES.PRIMARY_SCREENINGS, row.primary_screening_id).catch(() => null)
      : null,
    dbGet(STORES.SECONDARY_SCREENINGS, row.client_uuid).catch(() => null) as Promise<StoredCase | null>,
  ])
  update((open) => ({ ...stored, ...open, ...lists, notification, primary_screening }) as OpenCase)
  if (useOnline().value && row.id) void askServer(row, stored, update)
}

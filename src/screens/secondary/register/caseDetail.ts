import { dbGet, dbGetByIndex } from '@/db/operations'
import { STORES, type StoreRecord } from '@/db/schema'
import { useOnline } from '@/frames/useOnline'
import type { StoredCase } from '@/records/caseCopy'
import { CASE_LIST_NAMES, CASE_LISTS, type CaseListName } from '@/records/caseFields'
import { takeCaseCopy } from '@/sync/sharedCase'
import { toCaseRow, type CaseRegisterRow } from './caseRow'
import { fetchScreeningRecord, type LinkedReferral, type LinkedScreening } from './serverCases'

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

async function readReferral({ primary_screening_id }: CaseRegisterRow): Promise<LinkedReferral | null> {
  const found =
    primary_screening_id &&
    (await dbGetByIndex(STORES.NOTIFICATIONS, 'primary_screening_id', primary_screening_id))
  return (found && found[0]) || null
}

/** The case with its lists as this device holds it. */
async function readCase(caseUuid: string): Promise<Partial<OpenCase>> {
  const [stored, lists] = await Promise.all([
    dbGet(STORES.SECONDARY_SCREENINGS, caseUuid).catch(() => null) as Promise<StoredCase | null>,
    readLists(caseUuid),
  ])
  return { ...(stored && { ...stored, ...toCaseRow(stored) }), ...lists }
}

type Update = (change: (open: OpenCase) => OpenCase) => void

async function askServer(row: CaseRegisterRow, update: Update): Promise<void> {
  const answer = await fetchScreeningRecord(row.id!)
  // A server restored from a backup may have given the number to a stranger.
  if (answer?.client_uuid !== row.client_uuid) return
  await takeCaseCopy(answer).catch(() => {})
  const stored = await readCase(row.client_uuid)
  update((open) => ({
    ...open,
    ...stored,
    // Only the server knows them, and a case with unsent changes does not take them over.
    opener_name: stored.opener_name ?? answer.opener_name ?? null,
    opener_role: answer.opener_role ?? null,
    alert: answer.alert ?? open.alert,
    notification: answer.notification ?? open.notification,
    primary_screening: answer.primary_screening ?? open.primary_screening,
  }))
}

/** The case as this device knows it, then what the server adds, without being waited for. */
export async function loadDetail(row: CaseRegisterRow, update: Update): Promise<void> {
  const [stored, notification, primary_screening] = await Promise.all([
    readCase(row.client_uuid),
    readReferral(row).catch(() => null),
    row.primary_screening_id
      ? dbGet(STORES.PRIMARY_SCREENINGS, row.primary_screening_id).catch(() => null)
      : null,
  ])
  update((open) => ({ ...open, ...stored, notification, primary_screening }))
  if (useOnline().value && row.id) void askServer(row, update)
}

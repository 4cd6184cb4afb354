import type { WriteTransaction } from '@/db/operations'
import type { SecondaryCase } from '@/db/recordTypes'
import { inTimeForm } from './storeItems'
import { CASE_FIELD_NAMES, CASE_FIELDS, CASE_LISTS, storedEntry, type CaseField } from './caseFields'

/* What a case says, its fields and its lists together, in one form for this device and the server. */

/** The lists that travel: what their rows say as they are stored, then what may be missing. */
const SENT_ROWS = {
  symptoms: [
    ['symptom_code', 'is_present'],
    ['onset_date', 'details'],
  ],
  exposures: [['exposure_code', 'response'], ['details']],
  actions: [['action_code', 'is_done'], ['details']],
  travel_countries: [
    ['country_code', 'travel_role'],
    ['arrival_date', 'departure_date'],
  ],
  suspected_diseases: [
    ['disease_code', 'rank_order'],
    ['confidence', 'reasoning'],
  ],
} as const satisfies Partial<Record<keyof typeof CASE_LISTS, readonly [readonly string[], readonly string[]]>>

export type SentListName = keyof typeof SENT_ROWS
export const SENT_LIST_NAMES = Object.keys(SENT_ROWS) as SentListName[]

type Row = Record<string, unknown>
export type CaseLists = Record<SentListName, Row[]>
export type CaseState = Partial<Record<CaseField, unknown> & CaseLists>

const plainValue = (value: unknown) => (typeof value === 'boolean' ? Number(value) : value)

/** A row without what only its own device knows of it. */
function rowAsSent(name: SentListName, row: Row): Row {
  const [always, perhaps] = SENT_ROWS[name]
  return Object.fromEntries([
    ...always.map((field) => [field, plainValue(row[field])]),
    ...perhaps.map((field) => [field, row[field] ?? null]),
  ])
}

function entryOf(field: CaseField, value: unknown): unknown {
  const entry = storedEntry(field, value)
  if (field === 'traveler_gender') return entry ?? 'UNKNOWN'
  return CASE_FIELDS[field] === 'number' && entry !== null ? Number(entry) : inTimeForm(field, entry)
}

/** The lists as they are sent. */
export const listsAsSent = (lists: Partial<Record<SentListName, unknown>>): CaseLists =>
  Object.fromEntries(
    SENT_LIST_NAMES.map((name) => [name, ((lists[name] ?? []) as Row[]).map((row) => rowAsSent(name, row))]),
  ) as CaseLists

/** Everything that a stored case says. */
export const stateOf = (record: Partial<SecondaryCase>, lists: Partial<CaseLists>): Required<CaseState> =>
  ({
    ...Object.fromEntries(CASE_FIELD_NAMES.map((field) => [field, entryOf(field, record[field])])),
    ...listsAsSent(lists),
  }) as Required<CaseState>

/** What a server's answer tells of a case, and nothing of what it leaves out. */
export function toldState(
  answer: Partial<SecondaryCase> & Partial<Record<SentListName, unknown>>,
): CaseState {
  const whole = stateOf(answer, answer as Partial<CaseLists>)
  return Object.fromEntries(
    Object.entries(whole).filter(([name]) => answer[name as keyof typeof answer] !== undefined),
  )
}

/** A case in which nothing has been entered: whoever opened one has changed what differs from this. */
export const UNTOUCHED: CaseState = stateOf({}, {})

/** The rows of a case within a transaction that holds their stores. */
export async function rowsNow(transaction: WriteTransaction, caseUuid: string): Promise<CaseLists> {
  const lists = {} as CaseLists
  for (const name of SENT_LIST_NAMES) {
    const store = CASE_LISTS[name]
    const keys = await transaction.keysByIndex(store, 'secondary_screening_id', caseUuid)
    const rows = []
    for (const key of keys) rows.push(await transaction.get(store, key))
    lists[name] = rows.filter((row) => row !== undefined) as unknown as Row[]
  }
  return lists
}

/*
 * Filters the rows of the account list, counts them by state and words the counts as one line.
 * countsOf supplies the numbers that syncSentence turns into text, and both take the rows or
 * counts as given without reading the store.
 */
import type { LocalUserRecord } from '@/db/accountRecord'
import { isDamagedUserRecord } from '@/records/accounts'

export interface AccountFilter {
  search: string
  role: string
  /** "1" active, "0" not. */
  status: '' | '1' | '0'
  poe: string
  damagedOnly: boolean
}

/**
 * Frozen because it is one shared object: a change by one user of it would reach all the others.
 */
export const NO_FILTER: Readonly<AccountFilter> = Object.freeze({
  search: '',
  role: '',
  status: '',
  poe: '',
  damagedOnly: false,
})

/**
 * The row's own code goes first; an empty one also falls through to the assignment.
 */
export const poeOf = (row: LocalUserRecord): string => row.poe_code || row.assignment?.poe_code || ''

/**
 * Absent fields join as empty text. The line break keeps a search such as "moyo grace" from
 * matching the end of one field and the start of the next.
 */
const textsOf = (row: LocalUserRecord) =>
  [
    row.full_name,
    row.name,
    row.username,
    row.email,
    row.role_key,
    row.poe_code,
    row.assignment?.poe_code,
    row.assignment?.district_code,
  ]
    .join('\n')
    .toLowerCase()

export function filterAccounts(rows: readonly LocalUserRecord[], filter: AccountFilter): LocalUserRecord[] {
  const sought = filter.search.trim().toLowerCase()
  // An empty choice lets every row pass. Status "0" asks for is_active to be exactly false, so a
  // row without a boolean there fits neither status.
  return rows.filter(
    (row) =>
      (!filter.damagedOnly || isDamagedUserRecord(row)) &&
      (!sought || textsOf(row).includes(sought)) &&
      (!filter.role || row.role_key === filter.role) &&
      (!filter.status || row.is_active === (filter.status === '1')) &&
      (!filter.poe || poeOf(row) === filter.poe),
  )
}

/**
 * The counts overlap: active and damaged are tested apart from the upload state. What is called
 * queued here are the FAILED rows, which syncSentence words as rejected. Two uploaded of three
 * give 67 percent, and an empty list gives 100 instead of dividing by zero.
 */
export const countsOf = (rows: readonly LocalUserRecord[]) => {
  const count = (test: (row: LocalUserRecord) => boolean) => rows.filter(test).length
  const uploaded = count((row) => row.sync_status === 'SYNCED')
  return {
    total: rows.length,
    uploaded,
    pending: count((row) => row.sync_status === 'UNSYNCED'),
    queued: count((row) => row.sync_status === 'FAILED'),
    active: count((row) => row.is_active),
    damaged: count(isDamagedUserRecord),
    syncedPercent: rows.length ? Math.round((uploaded / rows.length) * 100) : 100,
  }
}
export type AccountCounts = ReturnType<typeof countsOf>

const records = (count: number) => `${count.toLocaleString('en')} ${count === 1 ? 'record' : 'records'}`

/** How far the accounts have come, in a line. */
export function syncSentence(
  { total, pending, queued, syncedPercent }: AccountCounts,
  {
    isLoading,
    isAnswered,
    progress,
  }: { isLoading: boolean; isAnswered: boolean; progress: { done: number; of: number } | null },
): string {
  // The order decides: progress outranks the counts, and both kinds of unsent rows are tested
  // together before each alone. Loading is mentioned only while there is nothing to count.
  if (isLoading && !total) return 'Loading users…'
  if (progress) return `Uploading… ${progress.done}/${progress.of}`
  if (pending && queued)
    return `${pending.toLocaleString('en')} pending · ${queued.toLocaleString('en')} server-rejected`
  if (queued) return `${records(queued)} rejected — tap ⚠ Repair All`
  if (pending) return `${records(pending)} pending upload`
  if (total === 1) return `1 user uploaded · ${syncedPercent}% synced`
  if (total) return `All ${total.toLocaleString('en')} users uploaded · ${syncedPercent}% synced`
  // Tells an empty answer from no answer at all.
  return isAnswered ? 'No users in this scope' : 'Users not loaded'
}

import { readSignedInUser } from '@/access/session'
import { newUuid } from '@/core/ids'
import { nowTimestamp } from '@/core/recordTime'
import { isFlagSet } from '@/core/text'
import type { AccountAssignment, LocalUserRecord } from '@/db/accountRecord'
import { dbGetAll, inTransaction, plainCopy, type WriteTransaction } from '@/db/operations'
import type { ScopeCodes } from '@/db/recordTypes'
import { STORES } from '@/db/schema'
import { takeOver } from '@/db/serverCopy'
import { accountNumber, isSamePerson, isUnlisted, isWaiting, overruledBy, supersedes } from './accounts'

/* The accounts that the server lists, laid under what this device holds of them. */

const STORE = STORES.USERS_LOCAL

/** An account as the server lists it. */
export interface ServerAccount extends Partial<ScopeCodes> {
  id?: number | string | null
  role_key?: string | null
  full_name?: string | null
  username?: string | null
  email?: string | null
  phone?: string | null
  is_active?: boolean | 0 | 1
  last_login_at?: string | null
  created_at?: string | null
  updated_at?: string | null
  assignment?: AccountAssignment | null
}

/** What the list says of an account, in the fields of its stored row. */
function saidOf(account: ServerAccount, id: number) {
  const { assignment = null } = account
  const username = account.username ?? ''
  return {
    id,
    role_key: account.role_key ?? '',
    country_code: account.country_code ?? null,
    full_name: account.full_name ?? '',
    name: account.full_name ?? '',
    username,
    username_ci: username.toLowerCase(),
    email: account.email || null,
    email_ci: (account.email ?? '').toLowerCase(),
    phone: account.phone || null,
    is_active: isFlagSet(account.is_active),
    last_login_at: account.last_login_at ?? null,
    created_at: account.created_at ?? undefined,
    updated_at: account.updated_at ?? undefined,
    province_code: assignment?.province_code ?? null,
    pheoc_code: assignment?.pheoc_code ?? null,
    district_code: assignment?.district_code ?? null,
    poe_code: assignment?.poe_code ?? null,
    assignment,
  } satisfies Partial<LocalUserRecord>
}
type Said = ReturnType<typeof saidOf>

/** As the server last had it, where it ever did. */
const knownState = (row: LocalUserRecord): LocalUserRecord =>
  (isWaiting(row) && (row.base as LocalUserRecord | null)) || row

/**
 * Whether a row is the account that the server lists. After a restore its number may be somebody else's, and
 * itself be found under another one.
 */
function isRowOf(said: Said, row: LocalUserRecord): boolean {
  const known = knownState(row)
  if (accountNumber(row) === said.id)
    return known.username_ci === said.username_ci || known.created_at === said.created_at
  const isOnlyHere = isUnlisted(row) && !row.base
  return !isOnlyHere && isSamePerson(known, said)
}

export const findPerson = (
  row: LocalUserRecord,
  accounts: readonly ServerAccount[],
): ServerAccount | undefined =>
  accounts.find((account) => {
    const id = accountNumber(account)
    return id !== null && (isSamePerson(row, account) || isRowOf(saidOf(account, id), row))
  })

function newCopy(client_uuid: string, said: Said): LocalUserRecord {
  const now = nowTimestamp()
  return takeOver<LocalUserRecord>(null, {
    ...said,
    client_uuid,
    created_at: said.created_at ?? now,
    updated_at: said.updated_at ?? now,
    kept_for_user_id: readSignedInUser().id ?? null,
    sync_attempt_count: 0,
    last_sync_error: null,
  })
}

/** What a row becomes once the server has listed its account: that, with what was changed here on top. */
function follow(row: LocalUserRecord, said: Said): LocalUserRecord {
  if (isWaiting(row) && (row.base || accountNumber(row) !== null)) {
    const next = takeOver(row.id === said.id ? row : { ...row, id: said.id }, said)
    const overruled = row.base ? overruledBy(row.base, row, said, row.overruled) : row.overruled
    return overruled === row.overruled ? next : { ...next, overruled }
  }
  const isSettled = !isWaiting(row) && row.last_synced_record_version === row.record_version
  // Whatever was sent without a word of the server has arrived. Rows of older versions don't say at which version.
  const settled: LocalUserRecord = {
    ...row,
    sync_status: 'SYNCED',
    sync_attempt_count: 0,
    last_synced_record_version: row.record_version,
    awaits_password: undefined,
  }
  return takeOver(isSettled ? row : settled, { ...said, kept_for_user_id: readSignedInUser().id ?? null })
}

/** Another account may still lie under the key, from before the server gave out its numbers anew. */
async function freeKey(transaction: WriteTransaction, id: number): Promise<string> {
  const key = `srv-${id}`
  return (await transaction.get(STORE, key)) ? newUuid() : key
}

const byNumber = (id: number) => `#${id}`

/** Under which keys this device holds accounts, by the server's numbers and by user names. */
async function heldKeys(): Promise<Map<string, string[]>> {
  const keys = new Map<string, string[]>()
  for (const row of await dbGetAll(STORE)) {
    const id = accountNumber(row)
    const names = new Set([id && byNumber(id), row.username_ci, knownState(row).username_ci])
    for (const name of names) if (name) keys.set(name, [...(keys.get(name) ?? []), row.client_uuid])
  }
  return keys
}

/** Lays what the server lists under what is stored, each account in one row. Gives the rows as they are now. */
export async function storeAccounts(accounts: readonly ServerAccount[]): Promise<LocalUserRecord[]> {
  const keys = await heldKeys()
  const records: LocalUserRecord[] = []
  // One transaction for thousands of accounts, and for the look at what is stored: a change made meanwhile stays.
  await inTransaction([STORE], 'The list of accounts was not stored', async (transaction) => {
    for (const account of accounts) {
      const id = accountNumber(account)
      if (id === null) continue
      const said = saidOf(account, id)
      const named = new Set([byNumber(id), said.username_ci].flatMap((name) => keys.get(name) ?? []))
      const rows = (await Promise.all([...named].map((key) => transaction.get(STORE, key)))).filter(
        (row) => row !== undefined,
      )
      const own = rows.filter((row) => isRowOf(said, row))
      const stored = own.reduce<LocalUserRecord | undefined>(
        (first, row) => (first && !supersedes(row, first) ? first : row),
        undefined,
      )
      for (const row of rows) {
        if (row === stored) continue
        // The number, or the name, is this account's: what else claims it is out of date.
        if (!isWaiting(row)) transaction.delete(STORE, row.client_uuid)
        else if (accountNumber(row) === id && !own.includes(row)) transaction.put(STORE, { ...row, id: null })
      }
      const next = stored ? follow(stored, said) : newCopy(await freeKey(transaction, id), said)
      if (next !== stored) transaction.put(STORE, plainCopy(next))
      records.push(next)
    }
  })
  return records
}

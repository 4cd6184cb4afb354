import { isNationalAdmin } from '@/access/roles'
import { isInUserScope } from '@/access/scope'
import { readSignedInUser } from '@/access/session'
import { nowTimestamp } from '@/core/recordTime'
import type { AccountAssignment, LocalUserRecord } from '@/db/accountRecord'
import { dbGetAll, inTransaction, plainCopy } from '@/db/operations'
import type { ScopeCodes } from '@/db/recordTypes'
import { STORES } from '@/db/schema'
import { takeOver } from '@/db/serverCopy'
import { patchRecord } from '@/sync/recordState'
import { ALL_PARTS, partsChanged, untouchedFields } from './accountParts'

const STORE = STORES.USERS_LOCAL

/** An account as the server lists it. */
export interface ServerAccount extends Partial<ScopeCodes> {
  id?: number | string | null
  role_key?: string | null
  full_name?: string | null
  name?: string | null
  username?: string | null
  email?: string | null
  phone?: string | null
  is_active?: boolean | 0 | 1
  last_login_at?: string | null
  created_at?: string | null
  updated_at?: string | null
  assignment?: AccountAssignment | null
}

export const DAMAGED_ACCOUNT_ATTEMPTS = 3

/** The server refused it, or it keeps failing to arrive. */
export const isDamagedUserRecord = (row: LocalUserRecord): boolean =>
  row.sync_status === 'FAILED' ||
  (row.sync_status === 'UNSYNCED' && row.sync_attempt_count >= DAMAGED_ACCOUNT_ATTEMPTS)

/** The server's number of an account, or null while it has none. Rows of older versions name it otherwise. */
export function accountNumber(row: LocalUserRecord | ServerAccount): number | null {
  const { id, server_user_id, server_id } = row as unknown as Record<string, unknown>
  const number = Number(id ?? server_user_id ?? server_id)
  return Number.isInteger(number) && number > 0 ? number : null
}

const serverCopyKey = (id: number | string): string => `srv-${id}`

/** What the server's list says of an account, in the fields of its stored row. */
function saidOf(account: ServerAccount, id: number): Partial<LocalUserRecord> {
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
    is_active: Boolean(account.is_active),
    last_login_at: account.last_login_at ?? null,
    created_at: account.created_at ?? undefined,
    updated_at: account.updated_at ?? undefined,
    province_code: assignment?.province_code ?? null,
    pheoc_code: assignment?.pheoc_code ?? null,
    district_code: assignment?.district_code ?? null,
    poe_code: assignment?.poe_code ?? null,
    assignment,
    kept_for_user_id: readSignedInUser().id ?? null,
  }
}

function newCopy(said: Partial<LocalUserRecord>): LocalUserRecord {
  const now = nowTimestamp()
  return takeOver<LocalUserRecord>(null, {
    ...said,
    client_uuid: serverCopyKey(said.id!),
    created_at: said.created_at ?? now,
    updated_at: said.updated_at ?? now,
    sync_attempt_count: 0,
    last_sync_error: null,
  })
}

const isWaiting = (row: LocalUserRecord): boolean => row.sync_status !== 'SYNCED'

/** The parts of a row that were edited here and are still to be sent. */
export const partsWaiting = (row: LocalUserRecord): readonly string[] =>
  isWaiting(row) ? (row.edited ?? ALL_PARTS) : []

/**
 * A stored row once the server has listed its account. Of one that waits to be sent, the parts that were edited
 * here stay; the others follow, so that it doesn't take back what another administrator has changed since.
 */
function follow(stored: LocalUserRecord, said: Partial<LocalUserRecord>): LocalUserRecord {
  if (isWaiting(stored)) {
    const next = { ...stored, ...untouchedFields(said, partsWaiting(stored)) }
    return partsChanged(stored, next).length ? next : stored
  }
  const { record_version: version, last_synced_record_version: sent } = stored
  // Rows of older versions say by their status alone that the server has them.
  return takeOver(sent === version ? stored : { ...stored, last_synced_record_version: version }, said)
}

/** Nothing of a row is to be sent any more. */
const GIVEN_UP = {
  sync_status: 'SYNCED',
  sync_attempt_count: 0,
  last_sync_error: null,
  edited: undefined,
  is_revised: undefined,
  awaits_password: undefined,
} as const satisfies Partial<LocalUserRecord>

/** The keys under which this device holds the accounts that the server knows, by its numbers. */
async function keysByNumber(): Promise<Map<number, string[]>> {
  const keys = new Map<number, string[]>()
  for (const row of await dbGetAll(STORE)) {
    const id = accountNumber(row)
    if (id !== null) keys.set(id, [...(keys.get(id) ?? []), row.client_uuid])
  }
  return keys
}

/**
 * Keeps what the server says of its accounts, each in one row. With `evenIfChanged` its word also stands over
 * changes that were made here.
 */
export async function cacheServerUsers(
  accounts: readonly ServerAccount[],
  { evenIfChanged = false } = {},
): Promise<void> {
  const known = await keysByNumber()
  // One transaction for thousands of accounts, and for the look at what is stored: a change made meanwhile stays.
  await inTransaction([STORE], 'The list of accounts was not stored', async (transaction) => {
    for (const account of accounts) {
      const id = accountNumber(account)
      if (id === null) continue
      const said = saidOf(account, id)
      const keys = known.get(id) ?? [serverCopyKey(id)]
      const rows = (await Promise.all(keys.map((key) => transaction.get(STORE, key)))).filter(
        (row) => row !== undefined,
      )
      const stored = rows.reduce<LocalUserRecord | undefined>(
        (held, row) => (held && !supersedes(row, held) ? held : row),
        undefined,
      )
      // Older versions kept a row for each way in which an account had come here.
      for (const row of rows)
        if (row !== stored && !isWaiting(row)) transaction.delete(STORE, row.client_uuid)
      const settled = stored && evenIfChanged && isWaiting(stored) ? { ...stored, ...GIVEN_UP } : stored
      const next = settled ? follow(settled, said) : newCopy(said)
      if (next !== stored) transaction.put(STORE, plainCopy(next))
    }
  })
}

/** Whether `later` stands for the account that both rows are. What is still to be sent must not be hidden. */
function supersedes(later: LocalUserRecord, earlier: LocalUserRecord): boolean {
  if (isWaiting(later) !== isWaiting(earlier)) return isWaiting(later)
  return (later.record_version ?? 0) >= (earlier.record_version ?? 0)
}

const newestFirst = (one: LocalUserRecord, other: LocalUserRecord) =>
  (other.created_at ?? '').localeCompare(one.created_at ?? '')

/** What another administrator left on this phone is shown only to whom the server would list it too. */
function isForSignedInAdministrator(row: LocalUserRecord): boolean {
  const user = readSignedInUser()
  const keeper = row.kept_for_user_id
  return !keeper || keeper === user.id || isNationalAdmin(user) || isInUserScope(row, user)
}

/** The administrator's accounts on the device, each once: those that the server knows first. */
export async function readAccounts(): Promise<LocalUserRecord[]> {
  const known = new Map<number, LocalUserRecord>()
  const unknown: LocalUserRecord[] = []
  for (const stored of (await dbGetAll(STORE)).filter(isForSignedInAdministrator)) {
    const id = accountNumber(stored)
    const row = { ...stored, id }
    const held = id === null ? undefined : known.get(id)
    if (id === null) unknown.push(row)
    else if (!held || supersedes(row, held)) known.set(id, row)
  }
  return [...[...known.values()].sort(newestFirst), ...unknown.sort(newestFirst)]
}

/** Lays changes over an account as it is stored by now, one version on; null when it is gone. */
export async function changeAccount(
  key: string,
  changes: (stored: LocalUserRecord) => Partial<LocalUserRecord>,
): Promise<LocalUserRecord | null> {
  const outcome = await patchRecord(STORE, key, null, (stored) => {
    const record_version = (stored.record_version ?? 0) + 1
    const next = { ...stored, ...changes(stored), record_version }
    return isWaiting(next) ? next : { ...next, last_synced_record_version: record_version }
  })
  if (outcome.ok) return outcome.record
  if (outcome.aborted === 'no-record') return null
  throw new Error(outcome.err ?? outcome.aborted)
}

/**
 * What an answer did to the account that was sent, and the number that the server gave it. One that was
 * changed meanwhile still has to be sent: it gets `always` alone.
 */
export async function settleAccount(
  sent: LocalUserRecord,
  { id }: { id: number | null },
  changes: Partial<LocalUserRecord>,
  always: Partial<LocalUserRecord> = {},
): Promise<void> {
  await changeAccount(sent.client_uuid, (stored) => ({
    ...always,
    ...((stored.record_version ?? 0) > sent.record_version ? {} : changes),
    id: id ?? accountNumber(stored),
  }))
}

import { isNationalAdmin } from '@/access/roles'
import { seenBy } from '@/access/scope'
import { readSignedInUser } from '@/access/session'
import { cleanPhone } from '@/core/reach'
import { nowTimestamp } from '@/core/recordTime'
import type { LocalUserRecord } from '@/db/accountRecord'
import { changedFields, contradictions } from '@/db/merge'
import { dbGetAll, inTransaction, plainCopy } from '@/db/operations'
import { nextVersion } from '@/db/recordVersion'
import { STORES } from '@/db/schema'
import { baseOf } from '@/db/serverCopy'

/* The accounts of user administration as this device holds them, and what was changed of them here. */

const STORE = STORES.USERS_LOCAL

export const DAMAGED_ACCOUNT_ATTEMPTS = 3

/** Something of it is still to be sent. Rows of older versions say so by their status alone. */
export const isWaiting = (row: LocalUserRecord): boolean => row.sync_status !== 'SYNCED'

/** The server refused it, or it keeps failing to arrive. */
export const isDamagedUserRecord = (row: LocalUserRecord): boolean =>
  row.sync_status === 'FAILED' ||
  (row.sync_status === 'UNSYNCED' && row.sync_attempt_count >= DAMAGED_ACCOUNT_ATTEMPTS)

/** The server's number of an account, or null while it has none. Rows of older versions name it otherwise. */
export function accountNumber(row: object): number | null {
  const { id, server_user_id, server_id } = row as Record<string, unknown>
  const number = Number(id ?? server_user_id ?? server_id)
  return Number.isInteger(number) && number > 0 ? number : null
}

/** Refused, never sent, or no longer on the server's list: what is here of it is all that there is to see. */
export const isUnlisted = (row: LocalUserRecord): boolean =>
  isWaiting(row) && accountNumber(row) === null && (row.sync_status === 'FAILED' || !row.sync_attempt_count)

type Person = { [Field in 'username' | 'full_name' | 'email' | 'phone']?: string | null }

const isSameText = (one: string | null | undefined, other: string | null | undefined): boolean =>
  (one ?? '').trim().toLowerCase() === (other ?? '').trim().toLowerCase()
/** What only one side knows says nothing against the other. */
const agree = (one: string | null | undefined, other: string | null | undefined): boolean =>
  !one || !other || isSameText(one, other)

/** Whether two accounts are one person's. The same user name alone is no proof: somebody else may have it. */
export const isSamePerson = (one: Person, other: Person): boolean =>
  isSameText(one.username, other.username) &&
  isSameText(one.full_name, other.full_name) &&
  agree(one.email, other.email) &&
  agree(cleanPhone(one.phone), cleanPhone(other.phone))

/** What an administrator changes of an account. */
const EDITED_FIELDS = [
  'full_name',
  'username',
  'email',
  'phone',
  'role_key',
  'is_active',
  'province_code',
  'pheoc_code',
  'district_code',
  'poe_code',
] as const
export type EditedField = (typeof EDITED_FIELDS)[number]

const edited = (fields: readonly string[]): EditedField[] =>
  EDITED_FIELDS.filter((field) => fields.includes(field))

/** What was changed here and is still to be sent. */
export const changesOf = (row: LocalUserRecord): EditedField[] => edited(changedFields(row.base, row))

/** What somebody else has entered where it was changed here too: it gives way, and the author hears of it. */
export function overruledBy(
  base: object,
  mine: object,
  theirs: Partial<LocalUserRecord>,
  before: LocalUserRecord['overruled'] = null,
): LocalUserRecord['overruled'] {
  const fields = edited(contradictions(base, mine, theirs))
  return fields.length
    ? { ...before, ...Object.fromEntries(fields.map((field) => [field, theirs[field] ?? null])) }
    : before
}

/** What the server holds of an account that is about to be changed, or may hold without having said so. */
function baseFor(stored: LocalUserRecord): object | null {
  if (!isWaiting(stored)) return baseOf({ ...stored, last_synced_record_version: stored.record_version })
  const isUnheard = stored.sync_status === 'UNSYNCED' && stored.sync_attempt_count > 0
  return stored.base ?? (isUnheard && accountNumber(stored) === null ? stored : null)
}

/**
 * Stores what the signed-in administrator made of an account, or a new one: it waits until the server has it.
 * Null when `change` wants nothing of what is stored.
 */
export const saveAccount = (
  client_uuid: string,
  change: (stored: LocalUserRecord | undefined) => Partial<LocalUserRecord> | null,
): Promise<LocalUserRecord | null> =>
  inTransaction(
    [STORE],
    'The account was not stored',
    async (transaction) => {
      const stored = await transaction.get(STORE, client_uuid)
      const changed = change(stored)
      if (!changed) return null
      const now = nowTimestamp()
      const row = plainCopy({
        id: null,
        created_at: now,
        last_login_at: null,
        ...stored,
        ...changed,
        client_uuid,
        base: stored && baseFor(stored),
        sync_status: 'UNSYNCED',
        synced_at: null,
        sync_attempt_count: 0,
        last_sync_attempt_at: null,
        last_sync_error: null,
        _4xx_streak: 0,
        record_version: stored ? nextVersion(stored) : 1,
        updated_at: now,
        kept_for_user_id: readSignedInUser().id ?? null,
      } as LocalUserRecord)
      transaction.put(STORE, row)
      return row
    },
    'strict',
  )

/** Whether `later` stands for the account that both rows are. What is still to be sent must not be hidden. */
export function supersedes(later: LocalUserRecord, earlier: LocalUserRecord): boolean {
  if (isWaiting(later) !== isWaiting(earlier)) return isWaiting(later)
  return (later.record_version ?? 0) >= (earlier.record_version ?? 0)
}

const newestFirst = (one: LocalUserRecord, other: LocalUserRecord) =>
  (other.created_at ?? '').localeCompare(one.created_at ?? '')

/** What another administrator left on this phone is for those alone to whom the server would list it too. */
export function isForSignedInAdministrator(row: LocalUserRecord): boolean {
  const user = readSignedInUser()
  const keeper = row.kept_for_user_id
  return !keeper || keeper === user.id || isNationalAdmin(user) || seenBy(user)(row)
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

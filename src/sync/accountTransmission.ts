import { readSignedInUser } from '@/access/session'
import { APP_CONFIG } from '@/core/appConfig'
import { messageOf } from '@/core/errors'
import { listedIn, requestJson, type ApiResponse, type Listed, type RequestOptions } from '@/core/http'
import type { LocalUserRecord } from '@/db/accountRecord'
import { storeRevision } from '@/db/changes'
import { dbDelete, dbGet } from '@/db/operations'
import { STORES } from '@/db/schema'
import { toUserUploadBody } from '@/records/accountBody'
import { findPerson, storeAccounts, type ServerAccount } from '@/records/accountCopy'
import { accountNumber, changesOf, isUnlisted, isWaiting } from '@/records/accounts'
import { markAttempting, markFailed, markSynced, patchRecord } from './recordState'
import { reportedRequest, type StoredAnswer } from './reportedRequest'
import { inTurn } from './turns'
import { isLasting, uploadOutcome, type UploadOutcome } from './uploadOutcome'

const STORE = STORES.USERS_LOCAL
const timeoutMs = APP_CONFIG.SYNC_TIMEOUT_MS
const MOST_TRIES = 3

const NO_PASSWORD =
  'Password not in session memory. Open the user record and re-enter the password to retry upload.'
const LOST =
  'The server no longer lists this account. If it is still needed, open it and type a password: it is created again.'

/** Typed here and not sent yet. A password is never stored: it lives in this memory alone. */
const passwords = new Map<string, string>()
export const rememberPassword = (clientUuid: string, password: string) =>
  void passwords.set(clientUuid, password)
export const knowsPassword = (clientUuid: string) => passwords.has(clientUuid)
export const forgetPasswords = () => passwords.clear()

const lacksPassword = (row: LocalUserRecord): boolean =>
  (row.awaits_password || accountNumber(row) === null) && !passwords.has(row.client_uuid)

/** Nothing of it can be sent until its password is typed once more, or in the tab where that was done. */
export const awaitsPassword = (row: LocalUserRecord): boolean =>
  lacksPassword(row) && (accountNumber(row) === null || !changesOf(row).length)

/** Another tab, which does not know the password, has given up an account that this one can send. */
export const isGivenUpElsewhere = (row: LocalUserRecord): boolean =>
  row.last_sync_error === NO_PASSWORD && !lacksPassword(row)

export interface ListFilter {
  poe_code?: string | null
  role_key?: string | null
}

const PAGE_SIZE = 100

const pagesOf = ({ items, total, pages }: Listed<unknown>): number =>
  pages ?? Math.ceil((total ?? 0) / (items.length || 1))

/** The accounts that the signed-in administrator may see; null when no usable answer came, or not for all of them. */
async function listAccounts(filter: ListFilter = {}): Promise<ServerAccount[] | null> {
  const { id, poe_code } = readSignedInUser()
  const query = {
    user_id: id,
    poe_code: poe_code && (filter.poe_code || poe_code),
    role_key: filter.role_key,
  }
  const ask = async (paging = {}) =>
    listedIn<ServerAccount>(
      await requestJson('/users', {
        query: { ...query, ...paging },
        headers: { 'Content-Type': 'application/json' },
        timeoutMs,
      }),
    )
  const first = await ask()
  if (!first || pagesOf(first) <= 1) return first?.items ?? null
  // Some servers give a page though nobody asked for one: then all are asked for.
  const accounts: ServerAccount[] = []
  for (let page = 1, isMore = true; isMore; page += 1) {
    const listed = await ask({ per_page: PAGE_SIZE, page })
    if (!listed) return null
    accounts.push(...listed.items)
    // The last one is short: counted by its length there would seem to be more.
    isMore = listed.items.length > 0 && page < pagesOf(listed)
  }
  return accounts
}

/** Takes over the accounts as the server has them now; null when it did not list them. */
export async function followAccounts(filter?: ListFilter): Promise<LocalUserRecord[] | null> {
  for (let tries = 1; ; tries += 1) {
    const before = storeRevision(STORE)
    const accounts = await listAccounts(filter)
    if (!accounts) return null
    // Asked for before a change from here arrived, the answer may tell of an older state.
    if (storeRevision(STORE) === before || tries === MOST_TRIES) return storeAccounts(accounts)
  }
}

export type AccountOutcome =
  | Extract<UploadOutcome, { kind: 'unheard' }>
  /** A new one may come without its number. `isNew`: it was not there before. */
  | { kind: 'stored'; id: number | null; isNew?: boolean }
  /** With the first message of each field that the server objects to. */
  | (Extract<UploadOutcome, { kind: 'refused' }> & { faults: Record<string, string> })
  | { kind: 'awaits-password' | 'unsent'; why: string }

/** Field messages stand in one of three places; each is a list or a single text. */
function faultsOf(body: ApiResponse | null): Record<string, string[]> {
  const places = [body?.errors, (body?.error as { errors?: unknown })?.errors, body?.error?.validation_errors]
  const found = places.find((place) => place && typeof place === 'object') as Record<string, unknown>
  return Object.fromEntries(
    Object.entries(found ?? {}).map(([field, texts]) => [field, [texts].flat().map(String)]),
  )
}

/** Sends what is said of an account. Here the status alone tells what became of it. */
async function send(
  path: string,
  method: RequestOptions['method'],
  body: object,
  known: number | null = null,
): Promise<AccountOutcome> {
  const result = await reportedRequest<StoredAnswer>(path, { method, body, timeoutMs })
  const faults = faultsOf(result.body)
  const message = result.body?.message || Object.values(faults).flat().join(' ')
  const answer = result.body && { ...result.body, message, success: result.ok }
  const outcome = uploadOutcome({ ...result, body: answer }, {}, { addressedId: known })
  if (outcome.kind === 'refused') {
    const first = Object.entries(faults).map(([field, [text = '']]) => [field, text])
    return { ...outcome, faults: Object.fromEntries(first) }
  }
  if (outcome.kind === 'unheard' && !(result.ok && answer)) return outcome
  const id = outcome.kind === 'stored' ? Number(outcome.id) : null
  return { kind: 'stored', id, isNew: result.status === 201 }
}

/**
 * Carries an account to the server and marks on it what became of that, for its screen and the sync engine alike.
 * It never rejects.
 */
export const transmitAccount = (clientUuid: string): Promise<AccountOutcome> =>
  inTurn(clientUuid, () => transmit(clientUuid)).catch((error: unknown) => ({
    kind: 'unheard',
    why: messageOf(error),
    failure: null,
  }))

async function transmit(clientUuid: string): Promise<AccountOutcome> {
  const stored = await dbGet(STORE, clientUuid)
  if (!stored) return { kind: 'unsent', why: 'The record is no longer on this device' }
  if (!isWaiting(stored)) return { kind: 'stored', id: accountNumber(stored) }
  if (awaitsPassword(stored)) {
    await markFailed(STORE, stored, NO_PASSWORD, { leftAs: 'FAILED' })
    return { kind: 'awaits-password', why: NO_PASSWORD }
  }
  const sent = await markAttempting(STORE, stored)
  if (!sent) return { kind: 'unsent', why: 'The record was edited meanwhile' }
  return accountNumber(sent) === null ? create(sent) : update(sent)
}

const actor = () => readSignedInUser().id ?? null

async function create(sent: LocalUserRecord): Promise<AccountOutcome> {
  const password = passwords.get(sent.client_uuid)
  const outcome = await send('/users', 'POST', toUserUploadBody(sent, actor(), password))
  if (outcome.kind === 'stored' && outcome.id && !outcome.isNew && sent.base) {
    // It had arrived before, though nobody heard of it: what was changed since goes after it.
    const { id } = outcome
    await patchRecord(STORE, sent.client_uuid, null, (row) => ({ ...row, id }))
    return transmit(sent.client_uuid)
  }
  return settle(sent, outcome, password)
}

async function lose(attempted: LocalUserRecord): Promise<AccountOutcome> {
  await markFailed(STORE, attempted, LOST, { leftAs: 'FAILED', id: null })
  return { kind: 'refused', why: LOST, status: 404, message: LOST, faults: {} }
}

/** The server takes the whole account: what was not changed here goes as it stands there now. */
async function update(attempted: LocalUserRecord): Promise<AccountOutcome> {
  const { client_uuid } = attempted
  // Whoever leaves the screen while the accounts are listed has saved it all the same.
  const typed = passwords.get(client_uuid)
  const listed = await followAccounts()
  if (!listed) return settle(attempted, { kind: 'unheard', why: 'The server did not answer', failure: null })
  const sent = await dbGet(STORE, client_uuid)
  const id = sent && accountNumber(sent)
  // Its number may be somebody else's by now.
  if (!id) return lose(attempted)
  const changes = changesOf(sent)
  const password = sent.awaits_password ? (passwords.get(client_uuid) ?? typed) : undefined
  const isSwitch = !password && changes.join() === 'is_active'
  const isListed = listed.some((row) => row.client_uuid === client_uuid)
  // A server may list no blocked accounts. All but the switch would carry an old copy, which undoes what others changed.
  if (!isListed && !isSwitch) return lose(sent)
  if (!changes.length && !password) return settle(sent, { kind: 'stored', id })
  const outcome = isSwitch
    ? await send(
        `/users/${id}/status`,
        'PATCH',
        { is_active: sent.is_active ? 1 : 0, client_uuid, user_id: actor() },
        id,
      )
    : await send(`/users/${id}`, 'PATCH', toUserUploadBody(sent, actor(), password), id)
  const isLost = !isListed && outcome.kind === 'refused' && outcome.status === 404
  return isLost ? lose(sent) : settle(sent, outcome, password)
}

/** Marks on an account what became of it. */
async function settle(
  sent: LocalUserRecord,
  outcome: AccountOutcome,
  password?: string,
): Promise<AccountOutcome> {
  const { client_uuid } = sent
  if (outcome.kind !== 'stored') {
    const isRefused = outcome.kind === 'refused' && isLasting(outcome)
    const isTaken = isRefused && outcome.status === 409 && accountNumber(sent) === null
    await markFailed(
      STORE,
      sent,
      isTaken ? `${outcome.why} Choose a different username, then retry.` : outcome.why,
      { is4xx: isRefused, leftAs: isRefused ? 'FAILED' : undefined },
    )
    return outcome
  }
  // One typed meanwhile still has to go.
  if (passwords.get(client_uuid) === password) passwords.delete(client_uuid)
  const { base: _base, ...held } = sent
  const arrived = { id: outcome.id, base: held }
  if (sent.awaits_password && !password) {
    await patchRecord(STORE, client_uuid, null, (row) => ({ ...row, ...arrived }))
    await markFailed(STORE, sent, NO_PASSWORD, { leftAs: 'FAILED' })
  } else {
    const awaits_password = passwords.has(client_uuid) || undefined
    await markSynced(STORE, sent, { ...arrived, awaits_password })
  }
  return outcome
}

/**
 * Puts the server's account in the place of one that can't be sent. Only the same person's: another one who has the
 * user name keeps it, and this one needs another.
 */
export async function reconcileAccount(row: LocalUserRecord): Promise<boolean> {
  const found = findPerson(row, (await listAccounts()) ?? [])
  if (!found) return false
  await dbDelete(STORE, row.client_uuid)
  await storeAccounts([found])
  passwords.delete(row.client_uuid)
  return true
}

/** Takes an account off this device that the server does not list. False where it does by now. */
export const removeAccount = (clientUuid: string): Promise<boolean> =>
  inTurn(clientUuid, async () => {
    const stored = await dbGet(STORE, clientUuid)
    if (!stored || !isUnlisted(stored)) return false
    await dbDelete(STORE, clientUuid)
    passwords.delete(clientUuid)
    return true
  })

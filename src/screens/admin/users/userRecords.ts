import { reactive, shallowReactive } from 'vue'
import { readSignedInUser } from '@/access/session'
import { APP_CONFIG } from '@/core/appConfig'
import { newUuid } from '@/core/ids'
import { nowTimestamp } from '@/core/recordTime'
import { plural } from '@/core/text'
import type { LocalUserRecord } from '@/db/accountRecord'
import { storeRevision } from '@/db/changes'
import { dbDelete, dbGet, dbPut } from '@/db/operations'
import { STORES } from '@/db/schema'
import { toUserUploadBody } from './accountBody'
import { partsChanged, untouchedFields } from './accountParts'
import { fetchAccounts, sendAccount, type AccountAnswer } from './accountRequests'
import {
  accountNumber,
  cacheServerUsers,
  changeAccount,
  isDamagedUserRecord,
  partsWaiting,
  readAccounts,
  settleAccount,
} from './storedAccounts'
import { typedAccount, type UserForm } from './userForm'

const STORE = STORES.USERS_LOCAL
const MOST_TRIES = 3
const RECONCILED = 'User already on server — record reconciled.'
const NO_PASSWORD =
  'Password not in session memory. Open the user record and re-enter the password to retry upload.'

/** The server's own words may end with a full stop. */
const rejected = (why: string) =>
  `Upload rejected: ${why.replace(/\.$/, '')}. The record is kept — open it to fix and retry.`

export type NoticeKind = 'success' | 'warning' | 'danger'

export interface UserRecordsHost {
  toast: (text: string, kind: NoticeKind) => void
  isOnline: () => boolean
  /** The screen's filters that narrow the next refresh. */
  filter: () => { poe_code: string; role_key: string }
}

/** What a save tells the form. */
export interface SaveOutcome {
  error?: string
  faults?: Record<string, string>
  confirmation?: string
  /** The form closes after this time; without it, it stays open. */
  closesAfterMs?: number
}

const actor = () => readSignedInUser().id ?? null

/**
 * The accounts of one screen: changed on the device first, then sent. A password lives in this memory alone,
 * until its account has arrived, and goes with the screen.
 */
export function createUserRecords({ toast, isOnline, filter }: UserRecordsHost) {
  const state = shallowReactive({
    rows: [] as readonly LocalUserRecord[],
    isLoading: false,
    /** The server has listed its accounts when it was last asked. Without that, none are not known to be none. */
    isAnswered: false,
    isSaving: false,
    /** Of the upload of all that waits. */
    progress: null as { done: number; of: number } | null,
  })
  const userUploadsInFlight = reactive(new Set<string>())
  const pendingUserPasswords = new Map<string, string>()
  let retryTimer: ReturnType<typeof setTimeout> | undefined
  let isStopped = false

  /** Another tab, which does not know the password, gives up an account that this one can send. */
  const isSendableHere = ({ last_sync_error, client_uuid }: LocalUserRecord) =>
    last_sync_error === NO_PASSWORD && pendingUserPasswords.has(client_uuid)
  const waiting = () => state.rows.filter((row) => row.sync_status === 'UNSYNCED' || isSendableHere(row))

  async function showStored(): Promise<void> {
    state.rows = await readAccounts()
  }

  /** Takes over the accounts as the server has them now. */
  async function followServer(narrowed: Parameters<typeof fetchAccounts>[0] = {}): Promise<void> {
    for (let tries = 0; isOnline() && tries < MOST_TRIES; tries += 1) {
      const before = storeRevision(STORE)
      const accounts = await fetchAccounts(narrowed).catch(() => null)
      state.isAnswered = accounts !== null
      if (!accounts) return
      // Asked for before a change from here arrived, the answer may tell of an older state.
      if (storeRevision(STORE) === before) return cacheServerUsers(accounts).catch(() => {})
    }
  }

  async function loadUsers(): Promise<void> {
    state.isLoading = true
    try {
      if (!state.rows.length) await showStored()
      await followServer(filter())
      await showStored()
    } finally {
      state.isLoading = false
    }
  }

  async function arrived(sent: LocalUserRecord, answer: AccountAnswer, password?: string): Promise<void> {
    const { client_uuid: key } = sent
    // One typed meanwhile still has to go.
    if (pendingUserPasswords.get(key) === password) pendingUserPasswords.delete(key)
    const now = nowTimestamp()
    await settleAccount(
      sent,
      answer,
      { sync_status: 'SYNCED', synced_at: now, updated_at: now, last_sync_error: null, edited: undefined },
      {
        sync_status: 'UNSYNCED',
        last_sync_error: null,
        is_revised: undefined,
        awaits_password: pendingUserPasswords.has(key) || undefined,
      },
    )
  }

  async function send(row: LocalUserRecord, password?: string): Promise<AccountAnswer> {
    const known = accountNumber(row)
    const body = toUserUploadBody(row, actor(), password)
    if (known) return sendAccount(`/users/${known}`, 'PATCH', body)
    const answer = await sendAccount('/users', 'POST', body)
    const { id, isTaken, status } = answer
    if (!id || !isTaken || status === 201 || !row.is_revised) return answer
    // It had arrived before, though nobody heard of it: the server has it as it was then.
    return { ...(await sendAccount(`/users/${id}`, 'PATCH', body)), id }
  }

  /** Puts the server's account of this name in the place of the row. */
  async function reconcileUserByUsername(row: LocalUserRecord): Promise<boolean> {
    try {
      const name = row.username.trim().toLowerCase()
      if (!name) return false
      const accounts = await fetchAccounts()
      const found = accounts?.find(({ username }) => (username ?? '').trim().toLowerCase() === name)
      const id = found && accountNumber(found)
      if (!found || !id) return false
      await cacheServerUsers([found], { evenIfChanged: true })
      const stored = await dbGet(STORE, row.client_uuid)
      if (stored && accountNumber(stored) !== id) await dbDelete(STORE, row.client_uuid)
      pendingUserPasswords.delete(row.client_uuid)
      return true
    } catch {
      return false
    }
  }

  /**
   * The row as the form leaves it, over what is stored by now: an upload may have given it a number, and what
   * the administrator did not touch may have changed on the server since the form was `opened`.
   */
  async function rowOf(form: UserForm, opened?: UserForm): Promise<{ row: LocalUserRecord; isNew: boolean }> {
    const stored = form.key ? await dbGet(STORE, form.key) : null
    const id = stored && accountNumber(stored)
    const typed = typedAccount(form)
    const edited =
      id && opened ? [...partsWaiting(stored), ...partsChanged(typedAccount(opened), typed)] : undefined
    const now = nowTimestamp()
    const row: LocalUserRecord = {
      client_uuid: form.key ?? newUuid(),
      id,
      created_at: stored?.created_at ?? now,
      updated_at: now,
      last_login_at: stored?.last_login_at ?? null,
      ...typed,
      ...(edited && untouchedFields(stored!, edited)),
      sync_status: 'UNSYNCED',
      synced_at: null,
      sync_attempt_count: 0,
      last_sync_error: null,
      record_version: 1,
      kept_for_user_id: actor(),
      is_revised: (stored !== null && !id) || undefined,
      edited,
    }
    return { row, isNew: !stored }
  }

  /** What the server's answer to a save does to the row, and what it tells the form. */
  async function settleSave(
    row: LocalUserRecord,
    answer: AccountAnswer,
    password?: string,
  ): Promise<SaveOutcome> {
    const { status } = answer
    const done = (confirmation: string, kind: NoticeKind, closesAfterMs: number): SaveOutcome => {
      toast(confirmation, kind)
      return { confirmation, closesAfterMs }
    }
    const why = answer.why(`Server error ${status}`)
    const refuse = (last_sync_error = why) =>
      settleAccount(row, answer, { sync_status: 'FAILED', last_sync_error })

    if (status === 0) {
      if (answer.id) await settleAccount(row, answer, {})
      return done('Saved offline. Will upload when online.', 'warning', 1100)
    }
    if (answer.isTaken) {
      await arrived(row, answer, password)
      return done(row.id ? 'User updated and uploaded.' : 'User created and uploaded.', 'success', 900)
    }
    if (status === 409 && !row.id && !answer.id) {
      if (await reconcileUserByUsername(row)) return done(RECONCILED, 'success', 900)
      const message = answer.message ?? 'Username or email already taken.'
      await refuse(`${message} Choose a different username, then retry.`)
      toast(`Upload rejected: ${message}`, 'danger')
      return { error: message }
    }
    if (status === 422) {
      await refuse()
      return { faults: answer.faults, error: answer.why('') || 'Please fix the highlighted fields.' }
    }
    if (status >= 500) {
      await settleAccount(row, answer, { last_sync_error: why })
      return done('Saved offline. Will upload when connection improves.', 'warning', 1100)
    }
    await refuse()
    toast(rejected(why), 'danger')
    return { closesAfterMs: 1100 }
  }

  /**
   * Stores the account, then sends it. `form.key` names its row from then on, so that a corrected one does
   * not become a second.
   */
  async function saveUser(form: UserForm, opened?: UserForm): Promise<SaveOutcome> {
    state.isSaving = true
    try {
      const { row, isNew } = await rowOf(form, opened)
      const key = row.client_uuid
      if (form.password) pendingUserPasswords.set(key, form.password)
      // A new password of a known account waits like the account's other changes.
      const password = form.password || (row.id ? pendingUserPasswords.get(key) : undefined)
      row.awaits_password = Boolean(password) || undefined
      const saved = isNew
        ? null
        : await changeAccount(key, (stored) => ({ ...row, id: accountNumber(stored) }))
      if (!saved) await dbPut(STORE, row, 'strict')
      form.key = key
      await showStored()
      const sent = saved ?? row
      const outcome = await settleSave(sent, await send(sent, password), password)
      await showStored()
      void loadUsers().catch(() => {})
      return outcome
    } catch {
      return { error: 'This device could not store the account. Free some space, then save again.' }
    } finally {
      state.isSaving = false
    }
  }

  /** What the server's answer to a later upload does to the row; true when the server has the account. */
  async function settleUpload(
    row: LocalUserRecord,
    answer: AccountAnswer,
    password?: string,
  ): Promise<boolean> {
    const { status } = answer
    const why = answer.why(`HTTP ${status}`)
    if (answer.isTaken) {
      await arrived(row, answer, password)
      toast('User uploaded successfully.', 'success')
      return true
    }
    if (status === 409 && !accountNumber(row) && !answer.id) {
      if (await reconcileUserByUsername(row)) {
        toast(RECONCILED, 'success')
        return true
      }
      const last_sync_error = `${why} Choose a different username, then retry.`
      await settleAccount(row, answer, { sync_status: 'FAILED', last_sync_error })
      toast(`Upload rejected: ${why}`, 'danger')
      return false
    }
    if (status >= 500 || status === 429) {
      await settleAccount(row, answer, { sync_status: 'UNSYNCED', last_sync_error: why })
      scheduleUserRetry()
      toast('Server error — will retry automatically.', 'danger')
      return false
    }
    await settleAccount(row, answer, { sync_status: 'FAILED', last_sync_error: why })
    toast(rejected(why), 'danger')
    return false
  }

  async function noteUnheard(key: string, id: number | null = null): Promise<void> {
    await changeAccount(key, (stored) => ({
      id: id ?? accountNumber(stored),
      sync_status: 'UNSYNCED',
      sync_attempt_count: (stored.sync_attempt_count ?? 0) + 1,
      updated_at: nowTimestamp(),
    })).catch(() => {})
    scheduleUserRetry()
  }

  /** True when the account is on the server, or was there already. */
  async function upload(key: string): Promise<boolean> {
    if (userUploadsInFlight.has(key)) return false
    userUploadsInFlight.add(key)
    let isThere = false
    try {
      const stored = await dbGet(STORE, key)
      if (!stored || stored.sync_status === 'SYNCED') return true
      const password = pendingUserPasswords.get(key)
      const updated_at = nowTimestamp()
      if (!password && (!accountNumber(stored) || stored.awaits_password)) {
        await changeAccount(key, () => ({ sync_status: 'FAILED', last_sync_error: NO_PASSWORD, updated_at }))
      } else {
        // Counted before sending: a page that closes now has tried too.
        const sent = await changeAccount(key, ({ sync_attempt_count }) => ({
          sync_attempt_count: (sync_attempt_count ?? 0) + 1,
          updated_at,
        }))
        if (!sent) return true
        const answer = await send(sent, password)
        if (answer.status === 0) await noteUnheard(key, answer.id)
        else isThere = await settleUpload(sent, answer, password)
      }
    } catch {
      await noteUnheard(key)
    } finally {
      userUploadsInFlight.delete(key)
    }
    return isThere
  }

  async function uploadUserRecord({ client_uuid }: Pick<LocalUserRecord, 'client_uuid'>): Promise<boolean> {
    await followServer()
    const isThere = await upload(client_uuid)
    await loadUsers()
    return isThere
  }

  async function uploadAllPendingUsers(): Promise<void> {
    if (state.progress) return
    const rows = waiting()
    if (!rows.length) return
    state.progress = { done: 0, of: rows.length }
    try {
      // An edit is sent with the whole account: what was not touched goes as the server has it today.
      await followServer()
      for (const [at, row] of rows.entries()) {
        if (isStopped) return
        await upload(row.client_uuid)
        await showStored()
        state.progress = { done: at + 1, of: rows.length }
      }
      await loadUsers()
    } finally {
      state.progress = null
    }
  }

  function scheduleUserRetry(): void {
    clearTimeout(retryTimer)
    if (isStopped) return
    retryTimer = setTimeout(() => {
      if (!waiting().length) return
      if (isOnline()) void uploadAllPendingUsers()
      else scheduleUserRetry()
    }, APP_CONFIG.SYNC_RETRY_MS)
  }

  /** Tells whether the account is on the server now. */
  async function repairUserRecord(row: LocalUserRecord): Promise<boolean> {
    if (isOnline() && (await reconcileUserByUsername(row))) {
      await loadUsers()
      toast('Record reconciled with the server copy.', 'success')
      return true
    }
    await changeAccount(row.client_uuid, () => ({
      sync_status: 'UNSYNCED',
      sync_attempt_count: 0,
      last_sync_error: null,
      updated_at: nowTimestamp(),
    }))
    await loadUsers()
    if (!isOnline()) {
      toast('Repair queued — will upload when back online.', 'warning')
      return false
    }
    const isRepaired = await uploadUserRecord(row)
    if (isRepaired) toast('Record repaired and uploaded.', 'success')
    else toast('Still rejected — open the record, fix the highlighted field, then save again.', 'warning')
    return isRepaired
  }

  async function repairAllDamagedUsers(): Promise<void> {
    let repaired = 0
    for (const row of state.rows.filter(isDamagedUserRecord)) if (await repairUserRecord(row)) repaired += 1
    // Without any the last one's own notice says why.
    if (repaired) toast(`${plural(repaired, 'record')} repaired.`, 'success')
  }

  async function toggleUserActive(row: LocalUserRecord): Promise<void> {
    const is_active = !row.is_active
    let hadArrived = false
    const changed = await changeAccount(row.client_uuid, (stored) => {
      hadArrived = stored.sync_status === 'SYNCED'
      return {
        is_active,
        updated_at: nowTimestamp(),
        sync_status: 'UNSYNCED',
        kept_for_user_id: actor(),
        is_revised: !accountNumber(stored) || undefined,
        edited: [...partsWaiting(stored), 'is_active'],
      }
    }).catch(() => null)
    if (!changed) return toast('This device could not store the change.', 'danger')
    await showStored()
    const id = accountNumber(changed)
    if (!id) return toast('Status updated offline. Will sync when server available.', 'warning')
    const answer = await sendAccount(`/users/${id}/status`, 'PATCH', {
      is_active: is_active ? 1 : 0,
      client_uuid: row.client_uuid,
      user_id: actor(),
    })
    if (answer.status === 0) return toast('Status saved offline.', 'warning')
    if (answer.isTaken) {
      // Other changes of the account may still have to go.
      if (hadArrived)
        await settleAccount(changed, answer, {
          sync_status: 'SYNCED',
          synced_at: nowTimestamp(),
          last_sync_error: null,
          edited: undefined,
        })
      toast(is_active ? 'User activated.' : 'User deactivated.', 'success')
      await loadUsers()
    } else {
      const last_sync_error = answer.message ?? `Status update failed (HTTP ${answer.status})`
      await settleAccount(changed, answer, { last_sync_error })
      toast('Status saved offline — will retry sync.', 'warning')
      await showStored()
    }
    void uploadAllPendingUsers()
  }

  /** With the screen go the remembered passwords and whatever would still be sent. */
  function stop(): void {
    isStopped = true
    clearTimeout(retryTimer)
    pendingUserPasswords.clear()
  }

  return {
    state,
    userUploadsInFlight,
    followServer,
    loadUsers,
    saveUser,
    uploadUserRecord,
    uploadAllPendingUsers,
    repairUserRecord,
    repairAllDamagedUsers,
    toggleUserActive,
    stop,
  }
}

export type UserRecords = ReturnType<typeof createUserRecords>

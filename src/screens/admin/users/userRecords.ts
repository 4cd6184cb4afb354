import { reactive, shallowReactive } from 'vue'
import { readSignedInUser } from '@/access/session'
import { APP_CONFIG } from '@/core/appConfig'
import { newUuid } from '@/core/ids'
import { nowTimestamp } from '@/core/recordTime'
import { plural } from '@/core/text'
import type { LocalUserRecord } from '@/db/accountRecord'
import { dbDelete, dbGet, dbPut, safeDbPut } from '@/db/operations'
import { STORES } from '@/db/schema'
import { deploymentCountry, toUserUploadBody } from './accountBody'
import { fetchAccounts, sendAccount, type AccountAnswer } from './accountRequests'
import {
  accountNumber,
  cacheServerUsers,
  isDamagedUserRecord,
  readAccounts,
  serverCopyKey,
} from './storedAccounts'
import type { UserForm } from './userForm'

const STORE = STORES.USERS_LOCAL
const RECONCILED = 'User already on server — record reconciled.'
const NO_PASSWORD =
  'Password not in session memory. Open the user record and re-enter the password to retry upload.'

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
    isSaving: false,
    /** Of the upload of all that waits. */
    progress: null as { done: number; of: number } | null,
  })
  const userUploadsInFlight = reactive(new Set<string>())
  const pendingUserPasswords = new Map<string, string>()
  let retryTimer: ReturnType<typeof setTimeout> | undefined
  let isStopped = false

  const waiting = () => state.rows.filter(({ sync_status }) => sync_status === 'UNSYNCED')

  async function showStored(): Promise<void> {
    state.rows = await readAccounts()
  }

  async function loadUsers(): Promise<void> {
    state.isLoading = true
    try {
      if (isOnline()) {
        const accounts = await fetchAccounts(filter()).catch(() => null)
        if (accounts) await cacheServerUsers(accounts).catch(() => {})
      }
      await showStored()
    } finally {
      state.isLoading = false
    }
  }

  /** Writes changes over a row, one version on; an older write than the stored one changes nothing. */
  async function write(row: LocalUserRecord, changes: Partial<LocalUserRecord>): Promise<LocalUserRecord> {
    const next = { ...row, ...changes, record_version: (row.record_version ?? 0) + 1 }
    await safeDbPut(STORE, next)
    return next
  }

  const arrived = (row: LocalUserRecord, { id }: AccountAnswer) => {
    pendingUserPasswords.delete(row.client_uuid)
    const now = nowTimestamp()
    return write(row, {
      sync_status: 'SYNCED',
      id: id ?? row.id,
      synced_at: now,
      updated_at: now,
      last_sync_error: null,
    })
  }

  const send = (row: LocalUserRecord, password?: string) => {
    const id = accountNumber(row)
    return sendAccount(
      id ? `/users/${id}` : '/users',
      id ? 'PATCH' : 'POST',
      toUserUploadBody(row, actor(), password),
    )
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
      if (row.client_uuid !== serverCopyKey(id)) await dbDelete(STORE, row.client_uuid).catch(() => {})
      pendingUserPasswords.delete(row.client_uuid)
      return true
    } catch {
      return false
    }
  }

  /** The row as the form leaves it, over what is stored by now: an upload may have given it a number. */
  async function rowOf(form: UserForm): Promise<{ row: LocalUserRecord; isNew: boolean }> {
    const stored = form.key ? await dbGet(STORE, form.key) : null
    const now = nowTimestamp()
    const full_name = form.full_name.trim()
    const username = form.username.trim().toLowerCase()
    const email = form.email.trim() || null
    const place = {
      country_code: deploymentCountry(),
      province_code: form.assignment.province_code || null,
      pheoc_code: form.assignment.pheoc_code || form.assignment.province_code || null,
      district_code: form.assignment.district_code || null,
      poe_code: form.assignment.poe_code || null,
    }
    const row: LocalUserRecord = {
      client_uuid: form.key ?? newUuid(),
      id: stored && accountNumber(stored),
      role_key: form.role_key,
      full_name,
      name: full_name,
      username,
      username_ci: username,
      email,
      email_ci: (email ?? '').toLowerCase(),
      phone: form.phone.trim() || null,
      is_active: form.is_active,
      created_at: stored?.created_at ?? now,
      updated_at: now,
      last_login_at: stored?.last_login_at ?? null,
      ...place,
      assignment: { ...place, is_primary: 1, is_active: 1 },
      sync_status: 'UNSYNCED',
      synced_at: null,
      sync_attempt_count: 0,
      last_sync_error: null,
      record_version: (stored?.record_version ?? 0) + 1,
    }
    return { row, isNew: !stored }
  }

  /** What the server's answer to a save does to the row, and what it tells the form. */
  async function settleSave(row: LocalUserRecord, answer: AccountAnswer): Promise<SaveOutcome> {
    const { status } = answer
    const done = (confirmation: string, kind: NoticeKind, closesAfterMs: number): SaveOutcome => {
      toast(confirmation, kind)
      return { confirmation, closesAfterMs }
    }
    const why = answer.why(`Server error ${status}`)
    const refuse = (last_sync_error = why) => write(row, { sync_status: 'FAILED', last_sync_error })

    if (status === 0) return done('Saved offline. Will upload when online.', 'warning', 1100)
    if (answer.isTaken) {
      await arrived(row, answer)
      return done(row.id ? 'User updated and uploaded.' : 'User created and uploaded.', 'success', 900)
    }
    if (status === 409 && !row.id) {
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
      await write(row, { last_sync_error: why })
      return done('Saved offline. Will upload when connection improves.', 'warning', 1100)
    }
    await refuse()
    toast(`Upload rejected: ${why}. The record is kept — open it to fix and retry.`, 'danger')
    return { closesAfterMs: 1100 }
  }

  /**
   * Stores the account, then sends it. `form.key` names its row from then on, so that a corrected one does
   * not become a second.
   */
  async function saveUser(form: UserForm): Promise<SaveOutcome> {
    state.isSaving = true
    try {
      const { row, isNew } = await rowOf(form)
      if (form.password) pendingUserPasswords.set(row.client_uuid, form.password)
      await (isNew ? dbPut(STORE, row) : safeDbPut(STORE, row))
      form.key = row.client_uuid
      await showStored()
      const outcome = await settleSave(row, await send(row, form.password))
      await loadUsers()
      return outcome
    } catch {
      return { error: 'This device could not store the account. Free some space, then save again.' }
    } finally {
      state.isSaving = false
    }
  }

  /** What the server's answer to a later upload does to the row; true when the server has the account. */
  async function settleUpload(row: LocalUserRecord, answer: AccountAnswer): Promise<boolean> {
    const { status } = answer
    const why = answer.why(`HTTP ${status}`)
    const { updated_at } = row
    if (answer.isTaken) {
      await arrived(row, answer)
      toast('User uploaded successfully.', 'success')
      return true
    }
    if (status === 409 && !accountNumber(row)) {
      if (await reconcileUserByUsername(row)) {
        toast(RECONCILED, 'success')
        return true
      }
      const last_sync_error = `${why} Choose a different username, then retry.`
      await write(row, { sync_status: 'FAILED', last_sync_error, updated_at })
      toast(`Upload rejected: ${why}`, 'danger')
      return false
    }
    if (status >= 500 || status === 429) {
      await write(row, { sync_status: 'UNSYNCED', last_sync_error: why, updated_at })
      scheduleUserRetry()
      toast('Server error — will retry automatically.', 'danger')
      return false
    }
    await write(row, { sync_status: 'FAILED', last_sync_error: why, updated_at })
    toast(`Upload rejected: ${why}. The record is kept — open it to fix and retry.`, 'danger')
    return false
  }

  async function noteUnheard(key: string): Promise<void> {
    const stored = await dbGet(STORE, key).catch(() => null)
    if (stored)
      await write(stored, {
        sync_status: 'UNSYNCED',
        sync_attempt_count: (stored.sync_attempt_count ?? 0) + 1,
        updated_at: nowTimestamp(),
      }).catch(() => {})
    scheduleUserRetry()
  }

  /** True when the account is on the server, or was there already. */
  async function uploadUserRecord({
    client_uuid: key,
  }: Pick<LocalUserRecord, 'client_uuid'>): Promise<boolean> {
    if (userUploadsInFlight.has(key)) return false
    userUploadsInFlight.add(key)
    let isThere = false
    try {
      const stored = await dbGet(STORE, key)
      if (!stored || stored.sync_status === 'SYNCED') return true
      const isNew = !accountNumber(stored)
      const password = isNew ? pendingUserPasswords.get(key) : undefined
      const now = nowTimestamp()
      if (isNew && !password) {
        await write(stored, { sync_status: 'FAILED', last_sync_error: NO_PASSWORD, updated_at: now })
      } else {
        // Counted before sending: a page that closes now has tried too.
        const sent = await write(stored, {
          sync_attempt_count: (stored.sync_attempt_count ?? 0) + 1,
          updated_at: now,
        })
        const answer = await send(sent, password)
        if (answer.status === 0) await noteUnheard(key)
        else isThere = await settleUpload(sent, answer)
      }
    } catch {
      await noteUnheard(key)
    } finally {
      userUploadsInFlight.delete(key)
    }
    await loadUsers()
    return isThere
  }

  async function uploadAllPendingUsers(): Promise<void> {
    if (state.progress) return
    const rows = waiting()
    if (!rows.length) return
    state.progress = { done: 0, of: rows.length }
    try {
      for (const [at, row] of rows.entries()) {
        if (isStopped) return
        await uploadUserRecord(row)
        state.progress = { done: at + 1, of: rows.length }
      }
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
    await write(row, {
      sync_status: 'UNSYNCED',
      sync_attempt_count: 0,
      last_sync_error: null,
      updated_at: nowTimestamp(),
    })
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
    const changed = await write(row, { is_active, updated_at: nowTimestamp(), sync_status: 'UNSYNCED' })
    await showStored()
    const id = accountNumber(row)
    if (!id) return toast('Status updated offline. Will sync when server available.', 'warning')
    const answer = await sendAccount(`/users/${id}/status`, 'PATCH', {
      is_active: is_active ? 1 : 0,
      client_uuid: row.client_uuid,
      user_id: actor(),
    })
    if (answer.status === 0) return toast('Status saved offline.', 'warning')
    if (answer.isTaken) {
      await write(changed, { sync_status: 'SYNCED', synced_at: nowTimestamp(), last_sync_error: null })
      toast(is_active ? 'User activated.' : 'User deactivated.', 'success')
      return loadUsers()
    }
    const last_sync_error = answer.message ?? `Status update failed (HTTP ${answer.status})`
    await safeDbPut(STORE, { ...changed, last_sync_error })
    toast('Status saved offline — will retry sync.', 'warning')
    await showStored()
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

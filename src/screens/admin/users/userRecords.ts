import { reactive, shallowReactive } from 'vue'
import { newUuid } from '@/core/ids'
import { plural } from '@/core/text'
import type { LocalUserRecord } from '@/db/accountRecord'
import { merge } from '@/db/merge'
import { plainCopy } from '@/db/operations'
import { STORES } from '@/db/schema'
import {
  accountNumber,
  isDamagedUserRecord,
  overruledBy,
  readAccounts,
  saveAccount,
} from '@/records/accounts'
import {
  followAccounts,
  forgetPasswords,
  isGivenUpElsewhere,
  knowsPassword,
  reconcileAccount,
  rememberPassword,
  removeAccount,
  transmitAccount,
  type ListFilter,
} from '@/sync/accountTransmission'
import { patchRecord } from '@/sync/recordState'
import {
  saveWords,
  statusWords,
  uploadWords,
  type Notice,
  type SaveOutcome,
  type ScreenOutcome,
} from './outcomeWords'
import { typedAccount, type UserForm } from './userForm'

export interface UserRecordsHost {
  toast: (text: string, kind: Notice['kind']) => void
  isOnline: () => boolean
  /** The screen's filters that narrow the next refresh. */
  filter: () => ListFilter
}

/** The accounts of one screen, and what it does with them. They are changed on the device first, then sent. */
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
  let isStopped = false

  async function showStored(): Promise<void> {
    state.rows = await readAccounts()
  }

  /** Takes over the accounts as the server has them now. */
  async function followServer(narrowed?: ListFilter): Promise<void> {
    if (isOnline()) state.isAnswered = (await followAccounts(narrowed).catch(() => null)) !== null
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

  const say = (notice: Notice | null | undefined) => notice && toast(notice.text, notice.kind)

  /** Sends an account. The name of a new one may be taken: by the same person, and all is well, or by somebody else. */
  async function send(row: LocalUserRecord): Promise<ScreenOutcome> {
    const outcome = await transmitAccount(row.client_uuid)
    const isTaken = outcome.kind === 'refused' && outcome.status === 409 && accountNumber(row) === null
    return isTaken && (await reconcileAccount(row).catch(() => false)) ? { kind: 'reconciled' } : outcome
  }

  /**
   * Stores what was changed in the form since it was `opened`, then sends it. From then on `form.key` names the
   * account's row, so that a corrected one does not become a second, and `opened` is what was stored.
   */
  async function saveUser(form: UserForm, opened: UserForm): Promise<SaveOutcome> {
    state.isSaving = true
    try {
      const typed = typedAccount(form)
      const key = form.key ?? newUuid()
      const row = await saveAccount(key, (stored) => {
        const awaits_password = Boolean(form.password) || knowsPassword(key) || undefined
        if (!stored) return { ...typed, awaits_password }
        const before = typedAccount(opened)
        return {
          ...merge(before, typed, stored),
          awaits_password,
          overruled: overruledBy(before, typed, stored, stored.overruled),
        }
      })
      form.key = key
      Object.assign(opened, plainCopy(form))
      if (form.password) rememberPassword(key, form.password)
      await showStored()
      const { form: told, notice } = saveWords(await send(row!), accountNumber(row!) === null)
      say(notice)
      await showStored()
      void loadUsers().catch(() => {})
      return told
    } catch {
      return { error: 'This device could not store the account. Free some space, then save again.' }
    } finally {
      state.isSaving = false
    }
  }

  /** Tells whether the account is on the server now. */
  async function upload(row: LocalUserRecord): Promise<boolean> {
    const { client_uuid } = row
    if (userUploadsInFlight.has(client_uuid)) return false
    userUploadsInFlight.add(client_uuid)
    const outcome = await send(row)
    userUploadsInFlight.delete(client_uuid)
    say(uploadWords(outcome, accountNumber(row) === null))
    return outcome.kind === 'stored' || outcome.kind === 'reconciled'
  }

  async function uploadUserRecord(row: LocalUserRecord): Promise<boolean> {
    const isThere = await upload(row)
    await loadUsers()
    return isThere
  }

  async function uploadAllPendingUsers(): Promise<void> {
    if (state.progress) return
    const rows = state.rows.filter((row) => row.sync_status === 'UNSYNCED' || isGivenUpElsewhere(row))
    if (!rows.length) return
    state.progress = { done: 0, of: rows.length }
    try {
      for (const [at, row] of rows.entries()) {
        if (isStopped) return
        await upload(row)
        await showStored()
        state.progress = { done: at + 1, of: rows.length }
      }
      await loadUsers()
    } finally {
      state.progress = null
    }
  }

  /** Tells whether the account is on the server now. */
  async function repairUserRecord(row: LocalUserRecord): Promise<boolean> {
    // A change that nobody has refused yet is only sent again.
    const isRefused = row.sync_status === 'FAILED' || !row.id
    if (isRefused && isOnline() && (await reconcileAccount(row).catch(() => false))) {
      await loadUsers()
      toast('Record reconciled with the server copy.', 'success')
      return true
    }
    await saveAccount(row.client_uuid, (stored) => stored ?? null)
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

  async function toggleUserActive({ client_uuid, is_active: wasActive }: LocalUserRecord): Promise<void> {
    const is_active = !wasActive
    const changed = await saveAccount(client_uuid, (stored) => (stored ? { is_active } : null)).catch(
      () => null,
    )
    if (!changed) return toast('This device could not store the change.', 'danger')
    await showStored()
    if (accountNumber(changed) === null)
      return toast('Status updated offline. Will sync when server available.', 'warning')
    const outcome = await transmitAccount(client_uuid)
    await showStored()
    // Somebody else may have blocked it meanwhile.
    const stored = state.rows.find((row) => row.client_uuid === client_uuid)
    say(statusWords(outcome, stored?.is_active ?? is_active))
    await loadUsers()
  }

  /** An account that only this device holds goes for good. */
  const discardUser = (key: string) => removeAccount(key).then(showStored)

  /** The author has read what somebody else had entered. */
  const forgetOverruled = ({ client_uuid }: LocalUserRecord) =>
    patchRecord(STORES.USERS_LOCAL, client_uuid, null, (stored) => ({ ...stored, overruled: null })).then(
      showStored,
    )

  /** With the screen go the remembered passwords. */
  function stop(): void {
    isStopped = true
    forgetPasswords()
  }

  return {
    state,
    userUploadsInFlight,
    showStored,
    followServer,
    loadUsers,
    saveUser,
    uploadUserRecord,
    uploadAllPendingUsers,
    repairUserRecord,
    repairAllDamagedUsers,
    toggleUserActive,
    discardUser,
    forgetOverruled,
    stop,
  }
}

export type UserRecords = ReturnType<typeof createUserRecords>

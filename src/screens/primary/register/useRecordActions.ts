import { reactive, ref, shallowRef } from 'vue'
import { readSignedInUser } from '@/access/session'
import { messageOf } from '@/core/errors'
import { plural } from '@/core/text'
import { dbDelete } from '@/db/operations'
import { STORES } from '@/db/schema'
import { VOID_REASON_MIN_LENGTH } from '@/records/primaryScreening'
import { useScreenToast } from '@/ui/toast'
import { pendingUploads } from './localRegister'
import { returnToQueue, uploadScreening, voidOnServer, type UploadOutcome } from './recordUploads'
import { uploadState, type PrimaryRegisterEntry } from './registerEntry'
import type { PrimaryRegister } from './usePrimaryRegister'
import type { RecordDetailSheet } from './useRecordDetail'

const OFFLINE = 'Device is offline.'
/** After so many uploads in a row without any answer the rest waits: each would cost its whole time-out. */
const MOST_UNANSWERED = 3

/** What the officer can do with records of the register, and what is said about it. */
export function useRecordActions(register: PrimaryRegister, sheet: RecordDetailSheet) {
  const toast = useScreenToast({ duration: 3200 })
  const uploading = reactive(new Set<string>())
  const isVoiding = ref(false)
  /** Of the bulk upload. */
  const progress = shallowRef<{ done: number; of: number } | null>(null)
  const { list, isOnline, isUploading } = register

  /** Sends one record and shows the outcome. */
  async function upload(clientUuid: string): Promise<UploadOutcome> {
    uploading.add(clientUuid)
    try {
      const outcome = await uploadScreening(clientUuid)
      if (outcome.record) {
        const change = uploadState(outcome.record)
        register.patchEntry(clientUuid, change)
        sheet.patchDetail(clientUuid, change)
      }
      const { failure } = outcome
      void toast(failure ?? 'Record synced successfully.', failure ? 'danger' : 'success')
      return outcome
    } finally {
      uploading.delete(clientUuid)
    }
  }

  async function syncOneRecord({ client_uuid }: Pick<PrimaryRegisterEntry, 'client_uuid'>): Promise<void> {
    if (!isOnline.value) return toast(OFFLINE, 'warning')
    if (client_uuid && !uploading.has(client_uuid)) await upload(client_uuid)
  }

  /** Sends everything that waits on the device, whatever the list shows of it. */
  async function syncAllPending(): Promise<void> {
    if (!isOnline.value) return toast(OFFLINE, 'warning')
    if (isUploading.value) return
    isUploading.value = true
    let synced = 0
    let unanswered = 0
    const pending = await pendingUploads(readSignedInUser().poe_code).catch(() => [])
    try {
      for (const [at, clientUuid] of pending.entries()) {
        if (!isOnline.value || unanswered === MOST_UNANSWERED) break
        progress.value = { done: at, of: pending.length }
        const { failure, isAnswered } = await upload(clientUuid)
        if (!failure) synced += 1
        unanswered = isAnswered ? 0 : unanswered + 1
      }
    } finally {
      isUploading.value = false
      progress.value = null
    }
    if (!pending.length) return toast('All records are already synced.', 'success')
    const failed = pending.length - synced
    void toast(
      `Sync complete — ${synced} synced${failed ? `, ${failed} failed` : ''}`,
      failed ? 'warning' : 'success',
    )
  }

  /** Tells whether the record is void now. */
  async function voidRecord(typedReason: string): Promise<boolean> {
    const reason = typedReason.trim()
    const { client_uuid, id } = sheet.detail.value ?? {}
    const objection =
      reason.length < VOID_REASON_MIN_LENGTH
        ? 'Void reason must be at least 10 characters.'
        : !isOnline.value
          ? 'Device is offline. Connect to void this record.'
          : !id && 'Record has not synced yet. Sync before voiding.'
    if (objection || !client_uuid || !id) {
      void toast(objection || 'Record not found.', 'warning')
      return false
    }
    isVoiding.value = true
    try {
      const failure = await voidOnServer(client_uuid, id, reason)
      if (failure) {
        void toast(failure, 'danger')
        return false
      }
      const outcome = { record_status: 'VOIDED', void_reason: reason, can_void: false }
      register.patchEntry(client_uuid, outcome)
      sheet.patchDetail(client_uuid, outcome)
      void toast('Record voided successfully. Linked referral closed.', 'success')
      return true
    } finally {
      isVoiding.value = false
    }
  }

  async function retryDamagedRecord({ client_uuid }: PrimaryRegisterEntry): Promise<void> {
    if (!isOnline.value) return toast(OFFLINE, 'warning')
    try {
      if (!(await returnToQueue(client_uuid))) return toast('Record not found.', 'warning')
      void register.reloadRegister()
      void toast('Record returned to sync queue.', 'success')
    } catch (error) {
      void toast(`Retry error: ${messageOf(error)}`, 'danger')
    }
  }

  /** Tells whether the record is gone. */
  async function deleteDamagedRecord({ client_uuid }: PrimaryRegisterEntry): Promise<boolean> {
    try {
      await dbDelete(STORES.PRIMARY_SCREENINGS, client_uuid)
    } catch (error) {
      void toast(`Delete error: ${messageOf(error)}`, 'danger')
      return false
    }
    await register.scanForDamagedRecords()
    void toast('Damaged record deleted.', 'success')
    return true
  }

  async function purgeDamagedRecords(): Promise<void> {
    let purged = 0
    for (const entry of list.damaged) if (await deleteDamagedRecord(entry)) purged += 1
    if (purged) void toast(`${plural(purged, 'damaged record')} purged.`, 'success')
  }

  return {
    uploading,
    progress,
    isVoiding,
    syncOneRecord,
    syncAllPending,
    voidRecord,
    retryDamagedRecord,
    deleteDamagedRecord,
    purgeDamagedRecords,
  }
}

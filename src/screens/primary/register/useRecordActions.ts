import { ref } from 'vue'
import { useDamagedRecords } from '@/frames/register/useDamagedRecords'
import { useRecordUploads } from '@/frames/register/useRecordUploads'
import { t } from '@/i18n/displayLanguage'
import { VOID_REASON_MIN_LENGTH } from '@/records/primaryScreening'
import { removeScreening } from '@/records/screeningRemoval'
import { useScreenToast } from '@/ui/toast'
import { uploadScreening, voidOnServer } from './recordUploads'
import type { PrimaryRegister } from './usePrimaryRegister'

const EXAMINED = 'This traveller has a case. The record stays and is sent again with it.'

/** What the officer can do with records of the register, and what is said about it. */
export function useRecordActions({ register, sheet }: PrimaryRegister) {
  const toast = useScreenToast({ duration: 3200 })
  const isVoiding = ref(false)

  const uploads = useRecordUploads({
    register,
    sheet,
    toast,
    send: uploadScreening,
    words: { offline: 'Device is offline.', done: 'Record synced successfully.' },
  })
  const damaged = useDamagedRecords({
    register,
    toast,
    remove: async (clientUuid) => ((await removeScreening(clientUuid)) ? null : t(EXAMINED)),
    words: { missing: 'Record not found.', deleted: 'Damaged record deleted.' },
  })

  /** Tells whether the record is void now. */
  async function voidRecord(typedReason: string): Promise<boolean> {
    const reason = typedReason.trim()
    const { client_uuid, id } = sheet.detail.value ?? {}
    const objection =
      reason.length < VOID_REASON_MIN_LENGTH
        ? 'Void reason must be at least 10 characters.'
        : !register.isOnline.value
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
      sheet.patchDetail(client_uuid, { record_status: 'VOIDED', void_reason: reason, can_void: false })
      void toast('Record voided successfully. Linked referral closed.', 'success')
      return true
    } finally {
      isVoiding.value = false
    }
  }

  return { uploads, damaged, isVoiding, voidRecord }
}

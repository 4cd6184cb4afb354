import { reactive, shallowRef, type Ref } from 'vue'
import type { SyncFields } from '@/db/recordTypes'
import { uploadStateOf, type UploadState } from './uploadState'

export interface RecordUpload {
  /** As stored after the outcome; null when it can't be read. */
  record: SyncFields | null
  /** What to tell the officer; null when the server has the record. */
  failure: string | null
  /** In place of the usual notice of success. */
  success?: string
  /** False when the request found no server. */
  isAnswered: boolean
}

interface UploadOptions {
  register: {
    isOnline: Readonly<Ref<boolean>>
    /** Set while everything is sent. */
    isUploading: Ref<boolean>
    /** The keys of everything on the device that waits. */
    readPending: () => Promise<string[]>
  }
  sheet: { patchDetail: (clientUuid: string, change: UploadState) => void }
  toast: (message: string, colour: 'success' | 'warning' | 'danger') => unknown
  send: (clientUuid: string) => Promise<RecordUpload>
  words: {
    offline: string
    done: string
    /** After the summary of a bulk upload. */
    summaryEnd?: string
  }
}

/** After so many uploads in a row without any answer the rest waits: each would cost its whole time-out. */
const MOST_UNANSWERED = 3

/** Uploads that the officer asks for: of one record, or of everything that waits. */
export function useRecordUploads({ register, sheet, toast, send, words }: UploadOptions) {
  const { isOnline, isUploading } = register
  const uploading = reactive(new Set<string>())
  /** Of the bulk upload. */
  const progress = shallowRef<{ done: number; of: number } | null>(null)

  async function upload(clientUuid: string): Promise<RecordUpload> {
    uploading.add(clientUuid)
    try {
      const outcome = await send(clientUuid)
      if (outcome.record) sheet.patchDetail(clientUuid, uploadStateOf(outcome.record))
      const { failure, success = words.done } = outcome
      void toast(failure ?? success, failure ? 'danger' : 'success')
      return outcome
    } finally {
      uploading.delete(clientUuid)
    }
  }

  async function uploadOne({ client_uuid }: { client_uuid: string }): Promise<void> {
    if (!isOnline.value) return void toast(words.offline, 'warning')
    if (client_uuid && !uploading.has(client_uuid)) await upload(client_uuid)
  }

  /** Sends everything that waits on the device, whatever the list shows of it. */
  async function uploadAll(): Promise<void> {
    if (!isOnline.value) return void toast('Device is offline.', 'warning')
    if (isUploading.value) return
    isUploading.value = true
    let synced = 0
    let unanswered = 0
    const pending = await register.readPending().catch(() => [])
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
    if (!pending.length) return void toast('All records are already synced.', 'success')
    const failed = pending.length - synced
    void toast(
      `Sync complete — ${synced} synced${failed ? `, ${failed} failed` : ''}${words.summaryEnd ?? ''}`,
      failed ? 'warning' : 'success',
    )
  }

  return { uploading, progress, uploadOne, uploadAll }
}

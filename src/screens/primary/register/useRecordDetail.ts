import { ref, shallowRef } from 'vue'
import { messageOf } from '@/core/errors'
import { detailOf, keepAnswer, readLocalReferral, withAnswer, type RecordDetail } from './recordDetail'
import type { PrimaryRegisterEntry } from './registerEntry'
import { fetchServerDetail } from './serverRegister'

/** The sheet of one record: what the device knows at once, what the server adds when it answers. */
export function useRecordDetail(isOnline: () => boolean) {
  const detail = shallowRef<RecordDetail | null>(null)
  const isOpen = ref(false)
  const isLoading = ref(false)

  const isShown = (clientUuid: string) => detail.value?.client_uuid === clientUuid

  function patchDetail(clientUuid: string, change: Partial<RecordDetail>): void {
    if (isShown(clientUuid)) detail.value = { ...detail.value!, ...change }
  }

  async function askServer(clientUuid: string, id: number | string): Promise<void> {
    const answer = await fetchServerDetail(id)
    // A server restored from a backup may have given the number to a stranger.
    if (!answer || (answer.client_uuid && answer.client_uuid !== clientUuid)) return
    if (isShown(clientUuid)) detail.value = withAnswer(detail.value!, answer)
    await keepAnswer(clientUuid, answer).catch(() => {})
  }

  async function loadDetailFull(entry: PrimaryRegisterEntry): Promise<void> {
    isLoading.value = true
    try {
      const notification = await readLocalReferral(entry).catch(() => null)
      patchDetail(entry.client_uuid, { notification })
      if (isOnline() && entry.id) void askServer(entry.client_uuid, entry.id)
    } catch (error) {
      console.warn('[PR] loadDetailFull', messageOf(error))
    } finally {
      isLoading.value = false
    }
  }

  function openDetail(entry: PrimaryRegisterEntry): void {
    detail.value = detailOf(entry)
    isOpen.value = true
    void loadDetailFull(entry)
  }

  function forgetDetail(): void {
    detail.value = null
    isLoading.value = false
  }

  return { detail, isOpen, isLoading, openDetail, patchDetail, forgetDetail }
}

export type RecordDetailSheet = ReturnType<typeof useRecordDetail>

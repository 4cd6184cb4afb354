import { ref, shallowRef } from 'vue'
import { messageOf } from '@/core/errors'

interface SheetSource<Row, Detail> {
  logName: string
  /** What is known at once. */
  detailOf: (row: Row) => Detail
  /** Adds what it reads through `update`, which passes over a record that is no longer shown. */
  load: (row: Row, update: (change: (detail: Detail) => Detail) => void) => Promise<void>
}

/** The life of a sheet that shows one record. */
export function useRecordSheet<Row extends { client_uuid: string }, Detail extends { client_uuid: string }>(
  source: SheetSource<Row, Detail>,
) {
  const detail = shallowRef<Detail | null>(null)
  const isOpen = ref(false)
  const isLoading = ref(false)
  let openings = 0

  function update(clientUuid: string, change: (detail: Detail) => Detail): void {
    if (detail.value?.client_uuid === clientUuid) detail.value = change(detail.value)
  }

  const patchDetail = (clientUuid: string, change: Partial<Detail>): void =>
    update(clientUuid, (shown) => ({ ...shown, ...change }))

  async function openDetail(row: Row): Promise<void> {
    const mine = ++openings
    detail.value = source.detailOf(row)
    isOpen.value = isLoading.value = true
    try {
      await source.load(row, (change) => update(row.client_uuid, change))
    } catch (error) {
      console.warn(`${source.logName} loadDetailFull error`, messageOf(error))
    }
    if (mine === openings) isLoading.value = false
  }

  /** Once the sheet is gone. */
  function forgetDetail(): void {
    openings += 1
    detail.value = null
    isLoading.value = false
  }

  return { detail, isOpen, isLoading, openDetail, patchDetail, forgetDetail }
}

import type { Ref } from 'vue'
import { messageOf } from '@/core/errors'
import { nowTimestamp } from '@/core/recordTime'
import { plural } from '@/core/text'
import { patchRecord, type SyncedStore } from '@/sync/recordState'

interface DamagedOptions {
  register: {
    store: SyncedStore
    isOnline: Readonly<Ref<boolean>>
    isDamagedShown: Ref<boolean>
    list: { damaged: readonly { client_uuid: string }[] }
    reload: () => Promise<void>
    refresh: () => Promise<void>
  }
  toast: (message: string, colour: 'success' | 'warning' | 'danger') => unknown
  /** Deletes a record with all that belongs to it; gives the reason where it has to stay. */
  remove: (clientUuid: string) => Promise<string | null>
  words: { missing: string; deleted: string }
}

/** What the officer can do with records that keep failing to upload. */
export function useDamagedRecords({ register, toast, remove, words }: DamagedOptions) {
  /** Back into the list, to be sent again. */
  async function retry({ client_uuid }: { client_uuid: string }): Promise<void> {
    if (!register.isOnline.value) return void toast('Device is offline.', 'warning')
    try {
      const outcome = await patchRecord(register.store, client_uuid, null, (stored) => ({
        ...stored,
        sync_status: 'FAILED' as const,
        sync_attempt_count: 0,
        last_sync_error: null,
        updated_at: nowTimestamp(),
      }))
      if (!outcome.ok) return void toast(words.missing, 'warning')
      void register.reload()
      void toast('Record returned to sync queue.', 'success')
    } catch (error) {
      void toast(`Retry error: ${messageOf(error)}`, 'danger')
    }
  }

  /** Why the record was not deleted, or null. */
  const failureToDelete = (clientUuid: string): Promise<string | null> =>
    remove(clientUuid).catch((error: unknown) => `Delete error: ${messageOf(error) || 'Unknown'}`)

  async function deleteOne({ client_uuid }: { client_uuid: string }): Promise<void> {
    const failure = await failureToDelete(client_uuid)
    await register.refresh()
    if (failure) void toast(failure, 'danger')
    else void toast(words.deleted, 'success')
  }

  async function purge(): Promise<void> {
    const damaged = register.list.damaged
    const failures: string[] = []
    for (const { client_uuid } of damaged) {
      const failure = await failureToDelete(client_uuid)
      if (failure) failures.push(failure)
    }
    await register.refresh()
    const purged = `${plural(damaged.length - failures.length, 'damaged record')} purged.`
    if (failures.length)
      return void toast(`${purged} ${failures.length} not deleted. ${failures[0]}`, 'warning')
    void toast(purged, 'success')
    register.isDamagedShown.value = false
  }

  return { retry, deleteOne, purge }
}

import { expect, it, vi } from 'vitest'
import { ref } from 'vue'
import { dbDelete, dbGetAll, dbPut } from '@/db/operations'
import type { PrimaryScreening } from '@/db/recordTypes'
import { STORES } from '@/db/schema'
import { useDamagedRecords } from './useDamagedRecords'

const STORE = STORES.PRIMARY_SCREENINGS
const left = async () => (await dbGetAll(STORE)).map(({ client_uuid }) => client_uuid).sort()

it('deletes the damaged records alone, and says which of them stayed', async () => {
  const damaged = ['damaged', 'held'].map((client_uuid) => ({ client_uuid }))
  for (const client_uuid of ['damaged', 'held', 'waiting'])
    await dbPut(STORE, { client_uuid, sync_status: 'FAILED', sync_attempt_count: 4 } as PrimaryScreening)
  const toast = vi.fn()
  const isDamagedShown = ref(true)
  const { purge, retry } = useDamagedRecords({
    register: {
      store: STORE,
      isOnline: ref(true),
      isDamagedShown,
      list: { damaged },
      reload: async () => {},
      refresh: async () => {},
    },
    toast,
    async remove(clientUuid) {
      if (clientUuid === 'held') throw new Error('The storage is busy')
      await dbDelete(STORE, clientUuid)
      return null
    },
    words: { missing: 'Gone', deleted: 'Deleted' },
  })

  await purge()
  expect(await left()).toEqual(['held', 'waiting'])
  expect(toast).toHaveBeenLastCalledWith(
    '1 damaged record purged. 1 not deleted. Delete error: The storage is busy',
    'warning',
  )
  expect(isDamagedShown.value).toBe(true)

  await retry({ client_uuid: 'held' })
  expect((await dbGetAll(STORE)).find(({ client_uuid }) => client_uuid === 'held')).toMatchObject({
    sync_attempt_count: 0,
    last_sync_error: null,
  })
})

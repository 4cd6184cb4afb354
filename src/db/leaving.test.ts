// @vitest-environment happy-dom
import { expect, it, vi } from 'vitest'
import { dbCount, inTransaction } from './operations'
import { STORES } from './schema'

it('ends what is under way with the page, so that it locks no other page out', async () => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  const store = STORES.SYNC_BATCHES
  const saving = inTransaction([store], 'aborted', async (transaction) => {
    transaction.put(store, { client_batch_uuid: 'a' })
    dispatchEvent(new Event('pagehide'))
    // In a browser the page is frozen here.
    await transaction.get(store, 'a')
  })
  await expect(saving).rejects.toThrow()
  expect(await dbCount(store)).toBe(0)
})

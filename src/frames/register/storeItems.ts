import { messageOf } from '@/core/errors'
import { inTransaction, plainCopy } from '@/db/operations'
import type { StoreName, StoreRecord } from '@/db/schema'

/**
 * Stores what the server lists, in one transaction: for each item what `next` makes of it and of the record
 * that is there; null leaves that one alone. An item that can't be stored does not stop the others.
 */
export async function storeServerItems<S extends StoreName, Item extends { client_uuid?: string }>(
  store: S,
  logText: string,
  items: readonly Item[],
  next: (item: Item, stored: StoreRecord<S> | undefined) => StoreRecord<S> | null,
): Promise<void> {
  const complain = (about: unknown, error: unknown) => console.warn(logText, about, messageOf(error))
  await inTransaction([store], `server items aborted on ${store}`, async (transaction) => {
    for (const item of items) {
      if (!item.client_uuid) continue
      try {
        const record = next(item, await transaction.get(store, item.client_uuid))
        if (record) transaction.put(store, plainCopy(record))
      } catch (error) {
        complain(item.client_uuid, error)
      }
    }
  }).catch((error: unknown) => complain(`${items.length} items`, error))
}

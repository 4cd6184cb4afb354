import { messageOf } from '@/core/errors'
import { parseRecordTime, toRecordTime } from '@/core/recordTime'
import { isFlagSet } from '@/core/text'
import { inTransaction, plainCopy } from '@/db/operations'
import type { Flag } from '@/db/recordTypes'
import type { StoreName, StoreRecord } from '@/db/schema'

/**
 * Stores what the server lists, in one transaction: for each item what `next` makes of it and of the record
 * that is there. Gives the records as this device holds them now. An item that can't be stored does not stop
 * the others.
 */
export async function storeServerItems<S extends StoreName, Item extends { client_uuid?: string }>(
  store: S,
  logText: string,
  items: readonly Item[],
  next: (item: Item, stored: StoreRecord<S> | undefined) => StoreRecord<S>,
): Promise<StoreRecord<S>[]> {
  const complain = (about: unknown, error: unknown) => console.warn(logText, about, messageOf(error))
  const records: StoreRecord<S>[] = []
  await inTransaction([store], `server items aborted on ${store}`, async (transaction) => {
    for (const item of items) {
      if (!item.client_uuid) continue
      try {
        const stored = await transaction.get(store, item.client_uuid)
        const record = next(item, stored)
        if (record !== stored) transaction.put(store, plainCopy(record))
        records.push(record)
      } catch (error) {
        complain(item.client_uuid, error)
      }
    }
  }).catch((error: unknown) => complain(`${items.length} items`, error))
  return records
}

/** The server writes flags, numbers and times in its own way. What it does not say stays unsaid. */
export const flagOf = (value: unknown): Flag | undefined =>
  value === undefined ? undefined : isFlagSet(value) ? 1 : 0

/** Some servers write numbers as text. */
export const numberOf = (value: unknown): number | undefined =>
  value == null || value === '' ? undefined : Number(value)

/** Lists go by the text of a time, so it must be written as the device writes it. */
export function timeOf(value: unknown): string | undefined {
  const time = parseRecordTime(value)
  return time ? toRecordTime(time) : undefined
}

/** An entry that its field's name calls a time, in that form; any other as it is. */
export const inTimeForm = (field: string, entry: unknown): unknown =>
  /_(at|datetime)$/.test(field) ? (timeOf(entry) ?? entry) : entry

import { onStoreWrites, readingsWanted } from '@/db/changes'
import { dbGetMany } from '@/db/operations'
import { keyOf } from '@/db/remembered'
import { goAhead } from '@/db/readThrough'
import type { StoreRecord } from '@/db/schema'

const LOOKED_AT_ONCE = 200
/** Later than every day. */
const NO_DAY = '~'

type ScreeningStore = 'primary_screenings' | 'secondary_screenings'

interface RowSource<S extends ScreeningStore, Row> {
  store: S
  rowOf: (record: StoreRecord<S>) => Row
  /** Hands over the records of the days from one up to another; some may come twice. */
  eachOfDays: (from: string, before: string, visit: (record: StoreRecord<S>) => void) => Promise<void>
  /** The few whose day no index tells. */
  eachUndated?: (visit: (record: StoreRecord<S>) => void) => Promise<void>
}

/**
 * The rows of a store as far back as somebody needed them. What has been read stays: only records that were
 * written to since are looked at again.
 */
export function createDeviceRows<S extends ScreeningStore, Row>({
  store,
  rowOf,
  eachOfDays,
  eachUndated,
}: RowSource<S, Row>) {
  const rows = new Map<IDBValidKey, Row>()
  /** The same list as long as nothing in it changes. */
  let list: readonly Row[] | null = null
  const changed = new Set<IDBValidKey>()
  let since = NO_DAY
  let hasUndated = false
  let readAt = readingsWanted()
  let last: Promise<unknown> = Promise.resolve()

  onStoreWrites((writes) => {
    for (const key of writes.get(store) ?? []) changed.add(key)
  })

  function note(record: StoreRecord<S>): void {
    const key = keyOf(store, record)
    if (record.deleted_at) rows.delete(key)
    else rows.set(key, rowOf(record))
    list = null
  }

  async function lookAgain(): Promise<void> {
    while (changed.size) {
      const keys = [...changed].slice(0, LOOKED_AT_ONCE)
      for (const key of keys) changed.delete(key)
      const records = await dbGetMany(store, keys).catch((error: unknown) => {
        for (const key of keys) changed.add(key)
        throw error
      })
      keys.forEach((key, at) => {
        const record = records[at]
        if (record) note(record)
        else if (rows.delete(key)) list = null
      })
    }
  }

  async function read(day: string): Promise<readonly Row[]> {
    if (readAt !== readingsWanted()) {
      readAt = readingsWanted()
      since = NO_DAY
      hasUndated = false
      rows.clear()
      list = null
    }
    if (day < since) {
      await goAhead(eachOfDays(day, since, note))
      since = day
    } else if (!hasUndated) {
      await eachUndated?.(note)
      hasUndated = true
    }
    await lookAgain()
    list ??= [...rows.values()]
    return list
  }

  return {
    /**
     * All rows from a day on, and whatever older ones are known. The few that take long to find come when the
     * same day is asked for again: the others can be shown meanwhile.
     */
    readSince(day: string): Promise<readonly Row[]> {
      const own = last.catch(() => {}).then(() => read(day))
      last = own
      return own
    },
    /** Counts a record that could not be stored, for as long as the page lives. */
    note,
  }
}

import { shallowRef } from 'vue'
import type { SessionRecord } from '@/access/session'
import { APP_CONFIG } from '@/core/appConfig'
import { requestJson, type RequestOptions } from '@/core/http'
import { parseRecordTime, toRecordTime } from '@/core/recordTime'
import { keepFinding } from '@/db/findings'
import { dbCount } from '@/db/operations'
import type { PrimaryScreening, SecondaryCase } from '@/db/recordTypes'
import { STORES, type StoreName, type StoreRecord } from '@/db/schema'
import { asServerCopy } from '@/db/serverCopy'
import { storeServerItems } from '@/records/storeItems'
import { caseRow, screeningRow, suspectRow } from './rows'

/** A record as the server lists it. */
type ServerItem<Stored> = Partial<Stored> & { client_uuid?: string }

const PAGE_SIZE = 200
const MOST_PAGES = 6

/** The rows of a store. They are read once; after that only what has been written is looked at again. */
function readStore<S extends StoreName, Row>(store: S, rowOf: (record: StoreRecord<S>) => Row | null) {
  const read = shallowRef(0)
  const find = keepFinding(store, (record) => {
    read.value += 1
    return rowOf(record)
  })
  return {
    /** How many records have been read so far, and how many there are. */
    read,
    count: () => dbCount(store),
    all: async (): Promise<Row[]> => [...(await find()).found.values()],
  }
}

interface ServerSide<S extends StoreName, Row> {
  store: S
  path: string
  order?: RequestOptions['query']
  rowOf: (record: ServerItem<StoreRecord<S>>) => Row
  /** The item as this device stores it. */
  copyOf: (item: ServerItem<StoreRecord<S>>) => StoreRecord<S>
}

const listIn = (data: unknown): unknown[] => {
  const items = Array.isArray(data) ? data : (data as { items?: unknown } | null)?.items
  return Array.isArray(items) ? items : []
}

/** Records of the store that the device shows and the server knows too. */
function createSource<S extends StoreName, Row extends { poe: string; uuid: string }>(
  side: ServerSide<S, Row>,
) {
  const { store, path, order, rowOf, copyOf } = side
  type Item = ServerItem<StoreRecord<S>>
  return {
    ...readStore(store, rowOf),
    /** The server's latest records since a day. Those that the device lacks are stored as its copies. */
    async pull(user: Partial<SessionRecord>, date_from: string): Promise<Row[]> {
      const rows: Row[] = []
      for (let page = 1; page <= MOST_PAGES; page += 1) {
        const { ok, body } = await requestJson(path, {
          query: { user_id: user.id, page, per_page: PAGE_SIZE, date_from, ...order },
          timeoutMs: APP_CONFIG.SYNC_TIMEOUT_MS,
        })
        const listed = (ok ? listIn(body?.data) : []) as Item[]
        const copies = listed.filter((item) => item?.client_uuid).map(copyOf)
        if (!copies.length) break
        await storeServerItems<S, StoreRecord<S> & { client_uuid?: string }>(
          store,
          `[reports] ${store} not stored:`,
          copies,
          (copy, stored) => stored ?? copy,
        )
        rows.push(...copies.map(rowOf))
        if (listed.length < PAGE_SIZE) break
      }
      return rows
    },
  }
}

/** The server writes its flags in its own way; "0" is no yes. */
const flag = (value: unknown) => (!value || value === '0' || value === 'false' ? 0 : 1)

/** The registers page by the text of such a field, so it must be written as the device writes it. */
const deviceTime = (value: string | undefined) => {
  const time = parseRecordTime(value)
  return time ? toRecordTime(time) : value
}

export const SCREENINGS = createSource({
  store: STORES.PRIMARY_SCREENINGS,
  path: '/primary-records',
  order: { sort_by: 'captured_at', sort_dir: 'desc' },
  rowOf: screeningRow,
  copyOf: (item) =>
    asServerCopy({
      ...item,
      server_id: item.id,
      captured_at: deviceTime(item.captured_at),
      symptoms_present: flag(item.symptoms_present),
      referral_created: flag(item.referral_created),
    } as PrimaryScreening),
})

export const CASES = createSource({
  store: STORES.SECONDARY_SCREENINGS,
  path: '/screening-records',
  rowOf: caseRow,
  // A list leaves out symptoms and the rest of a case: whoever opens it must ask for them.
  copyOf: (item) => asServerCopy({ ...item, server_id: item.id, is_partial: true } as SecondaryCase),
})

/** What the engine suspected first, for every case on this device. */
export const SUSPECTS = readStore(STORES.SECONDARY_SUSPECTED_DISEASES, suspectRow)

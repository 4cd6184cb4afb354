import { messageOf } from '@/core/errors'
import { readJson, writeJson } from '@/core/storage'
import { dbGetAfter } from '@/db/operations'
import { readThrough } from '@/db/readThrough'
import type { SyncFields } from '@/db/recordTypes'
import { STORES, type StoreName } from '@/db/schema'
import { hasUnsentWork } from '@/db/serverCopy'
import { syncLog } from './events'
import { patchEach } from './rearm'
import { startedAfresh } from './recordState'

/* Older builds marked records as synchronised and changed them afterwards. */

/** Referrals are not among them: the server has those from their screenings. */
const SEARCHED = [
  STORES.SECONDARY_SCREENINGS,
  STORES.ALERTS,
  STORES.ALERT_FOLLOWUPS,
  STORES.PRIMARY_SCREENINGS,
] as const
type Searched = (typeof SEARCHED)[number]

/** Local-storage key: the stores that have been searched on this device. */
const SEARCHED_KEY = 'sync_left_behind_searched'

/** Where no sent version is noted, all was sent: in one request, but for cases, which take several. */
const isLeftBehind = (store: Searched, record: SyncFields): boolean =>
  record.sync_status === 'SYNCED' &&
  (store === STORES.SECONDARY_SCREENINGS || record.last_synced_record_version != null) &&
  hasUnsentWork(record)

async function search(store: Searched): Promise<void> {
  const found: string[] = []
  await readThrough<Searched>(
    store,
    (record) => {
      if (isLeftBehind(store, record)) found.push(record.client_uuid)
    },
    { patiently: true },
  )
  await patchEach<Searched>(`left behind in ${store}`, store, found, (stored) =>
    isLeftBehind(store, stored) ? { ...startedAfresh(stored), sync_status: 'UNSYNCED' } : stored,
  )
}

const searchedStores = () => readJson<StoreName[]>(SEARCHED_KEY) ?? []
const noteSearched = (store: Searched) => writeJson(SEARCHED_KEY, [...searchedStores(), store])
const notSearched = () => SEARCHED.filter((store) => !searchedStores().includes(store))

async function forEachNotSearched(work: (store: Searched) => Promise<void>): Promise<void> {
  for (const store of notSearched())
    await work(store).catch((error: unknown) => syncLog('warn', `left behind in ${store}`, messageOf(error)))
}

/**
 * Puts such records back into the queue. Only reading everything finds them, so it is done once on a device, in
 * idle moments and one store after another; a page that ends too soon leaves the rest to the next one.
 */
export async function requeueLeftBehind(afterMs = 0): Promise<void> {
  // What is empty now will hold nothing of an older build.
  await forEachNotSearched(async (store) => {
    if (!(await dbGetAfter(store, null, 1)).records.length) noteSearched(store)
  })
  await new Promise((resolve) => setTimeout(resolve, afterMs))
  await forEachNotSearched(async (store) => {
    await search(store)
    noteSearched(store)
  })
}

import { beginningsOf, eachBetween, eachOutside } from '@/db/indexReads'
import { dbCount, dbCountByIndex, dbGet, dbGetByIndex } from '@/db/operations'
import { STORES, type StoreName, type StoreRecord } from '@/db/schema'
import { storeCaseItems, type CaseItem } from '@/records/caseCopy'
import { storeScreeningItems, type ScreeningItem } from '@/records/screeningCopy'
import { createDeviceRows } from './deviceRows'
import { partsOf } from './period'
import { caseRow, screeningRow } from './rows'
import { createServerRecords } from './serverRecords'

/* Where the reports get their rows: from the device, and what it lacks from the server. */

const CASE_STORE = STORES.SECONDARY_SCREENINGS
const BY_DAY = 'poe_code+risk_level+opened_at'

/** Stores what the server listed and counts it, stored or not. */
const takeInto =
  <S extends StoreName, Item>(
    store: S,
    rows: { note: (record: StoreRecord<S>) => void },
    storeItems: (items: readonly Item[]) => Promise<StoreRecord<S>[]>,
  ) =>
  async (items: Item[]): Promise<boolean> => {
    const held = await storeItems(items)
    for (const record of held) rows.note(record)
    const last = held.at(-1) as { client_uuid: string } | undefined
    return !last || (await dbGet(store, last.client_uuid)) !== null
  }

const screenings = createDeviceRows({
  store: STORES.PRIMARY_SCREENINGS,
  rowOf: screeningRow,
  async eachOfDays(from, before, visit) {
    const parts = partsOf(from, before)
    await Promise.all(
      parts.map(([start, end]) => eachBetween(STORES.PRIMARY_SCREENINGS, 'captured_at', start, end, visit)),
    )
  },
})

export const SCREENINGS = {
  ...screenings,
  ...createServerRecords<ScreeningItem>({
    store: STORES.PRIMARY_SCREENINGS,
    path: '/primary-records',
    order: { sort_by: 'captured_at', sort_dir: 'desc' },
    take: takeInto(STORES.PRIMARY_SCREENINGS, screenings, storeScreeningItems),
  }),
}

type VisitCase = (record: StoreRecord<typeof CASE_STORE>) => void

/** Those without a risk level are in no index by day. They are still open, but for a few. */
async function eachOpenCase(visit: VisitCase): Promise<void> {
  const open = ['OPEN', 'IN_PROGRESS'].map((status) => dbGetByIndex(CASE_STORE, 'case_status', status))
  for (const record of (await Promise.all(open)).flat()) visit(record)
}

const cases = createDeviceRows({
  store: CASE_STORE,
  rowOf: caseRow,
  async eachOfDays(from, before, visit) {
    const groups = await beginningsOf(CASE_STORE, BY_DAY)
    await Promise.all([
      eachOpenCase(visit),
      ...groups.map((group) => eachBetween(CASE_STORE, BY_DAY, [...group, from], [...group, before], visit)),
    ])
  },
  async eachUndated(visit) {
    const inIndex = dbCountByIndex(CASE_STORE, BY_DAY, IDBKeyRange.lowerBound([]))
    let others = (await dbCount(CASE_STORE)) - (await inIndex)
    await eachOpenCase((record) => void (others -= Number(record.risk_level == null)))
    if (others > 0) await eachOutside(CASE_STORE, BY_DAY, visit)
  },
})

export const CASES = {
  ...cases,
  ...createServerRecords<CaseItem>({
    store: CASE_STORE,
    path: '/screening-records',
    take: takeInto(CASE_STORE, cases, storeCaseItems),
  }),
}

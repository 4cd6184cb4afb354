import { beginningsOf, eachBetween, eachOutside } from '@/db/indexReads'
import { dbGet } from '@/db/operations'
import { STORES, type StoreName, type StoreRecord } from '@/db/schema'
import { storeCaseItems, type CaseItem } from '@/records/caseCopy'
import { storeScreeningItems, type ScreeningItem } from '@/records/screeningCopy'
import { createDeviceRows } from './deviceRows'
import { caseRow, screeningRow } from './rows'
import { createServerRecords } from './serverRecords'

/* Where the reports get their rows: from the device, and what it lacks from the server. */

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
  eachOfDays: (from, before, visit) =>
    eachBetween(STORES.PRIMARY_SCREENINGS, 'captured_at', from, before, visit),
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

const cases = createDeviceRows({
  store: STORES.SECONDARY_SCREENINGS,
  rowOf: caseRow,
  async eachOfDays(from, before, visit, isFirst) {
    const store = STORES.SECONDARY_SCREENINGS
    const groups = await beginningsOf(store, BY_DAY)
    await Promise.all(
      groups.map((group) => eachBetween(store, BY_DAY, [...group, from], [...group, before], visit)),
    )
    // Those without a risk level are still open, but for a few.
    if (isFirst) await eachOutside(store, BY_DAY, visit)
  },
})

export const CASES = {
  ...cases,
  ...createServerRecords<CaseItem>({
    store: STORES.SECONDARY_SCREENINGS,
    path: '/screening-records',
    take: takeInto(STORES.SECONDARY_SCREENINGS, cases, storeCaseItems),
  }),
}

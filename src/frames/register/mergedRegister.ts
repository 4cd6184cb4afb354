import { readSignedInUser } from '@/access/session'
import { messageOf } from '@/core/errors'
import { createLeading } from '@/core/leading'
import { eachInSlices } from '@/core/slices'
import { oncePerRevision } from '@/db/changes'
import { keepFinding } from '@/db/findings'
import { dbGetByIndex, dbGetMany } from '@/db/operations'
import type { SyncFields, SyncStatus } from '@/db/recordTypes'
import type { StoreRecord } from '@/db/schema'
import { createRegisterList, LOCAL_PAGE_SIZE, type ServerPage } from './registerList'
import { createChangePull } from './serverChanges'
import { isDamaged, type UploadState } from './uploadState'

export interface RegisterRow extends UploadState {
  client_uuid: string
}

/** What filters, figures and order look at in a record. */
export interface Traits {
  sync: SyncStatus
}

type Stored = SyncFields & { poe_code: string | null }

export interface MergedSource<
  Kept extends Stored,
  Row extends RegisterRow,
  Item extends { client_uuid?: string },
  Looks extends Traits,
  Filters,
> {
  store: 'primary_screenings' | 'secondary_screenings'
  /** Begins the register's lines in the console. */
  logName: string
  /** Local-storage key: up to when the server's changes have been taken over. */
  cursorKey: string
  toRow: (record: Kept) => Row
  /** Records that are no news to anybody stay out. */
  isLeftOut?: (record: Kept) => boolean
  traitsOf: (row: Row) => Looks
  compare: (a: Looks, b: Looks) => number
  filterTest: (filters: Filters) => (looks: Looks) => boolean
  isNarrowed: (filters: Filters) => boolean
  /**
   * The first records in the order of the list, straight from an index: the first page must not wait
   * until everything has been read once.
   */
  readFirst: (poe: string, limit: number, accept: (record: Kept) => boolean) => Promise<Kept[]>
  /** A page under the filters; with `changedSince` one of all changes instead. Null without a usable answer. */
  fetchPage: (
    filters: Filters,
    page: number,
    changedSince?: string | null,
  ) => Promise<ServerPage<Item> | null>
  storeItems: (items: readonly Item[]) => Promise<unknown>
  /** The row for a server item, given the row that it replaces; null keeps it out of the list. */
  rowFromServer: (item: Item & { client_uuid: string }, held: Row | undefined) => Row | null
}

interface Surroundings {
  recount?: () => Promise<void>
  /** "list" is a whole reload, "changes" a pull. */
  onAnswer?: (to: 'list' | 'changes') => void
}

/** What stays in memory of a record. */
interface Summary<Looks> {
  looks: Looks
  key: string
  poe: string | null
}

/** Records of the same second follow each other on every page as in an index that is read backwards. */
const byUuid = (a: string, b: string): number => (a < b ? 1 : a > b ? -1 : 0)

/** Computes something once for each object, which never changes. */
function remembered<Thing extends object, Result>(compute: (thing: Thing) => Result) {
  const known = new WeakMap<Thing, Result>()
  return (thing: Thing): Result => {
    if (!known.has(thing)) known.set(thing, compute(thing))
    return known.get(thing)!
  }
}

/**
 * A register of the officer's point of entry whose records live on the device and on the server.
 * Made once, when the code of its screen loads: what it looks at in each record stays in memory.
 */
export function createMergedRegister<
  Kept extends Stored,
  Row extends RegisterRow,
  Item extends { client_uuid?: string },
  Looks extends Traits,
  Filters,
>(source: MergedSource<Kept, Row, Item, Looks, Filters>) {
  const { store, logName, toRow, traitsOf } = source
  const isListed = (record: Kept) => !record.deleted_at && !isDamaged(record) && !source.isLeftOut?.(record)
  const asKept = (record: StoreRecord<typeof store>) => record as unknown as Kept
  const ownPoe = () => readSignedInUser().poe_code || null

  /** So that filters and searches over tens of thousands of records answer at once. */
  const summaries = keepFinding(store, (record) => {
    const kept = asKept(record)
    return isListed(kept)
      ? { looks: traitsOf(toRow(kept)), key: record.client_uuid, poe: record.poe_code }
      : null
  })

  const looksOf = remembered(traitsOf)
  const looksIn = remembered((own: readonly Summary<Looks>[]) => own.map(({ looks }) => looks))
  let isSummarised = false

  const ownSummaries = oncePerRevision(
    [store],
    async () => {
      const poe = ownPoe()
      const own: Summary<Looks>[] = []
      if (!poe) return own
      const { found } = await summaries()
      await eachInSlices(found.values(), (summary) => {
        if (summary.poe === poe) own.push(summary)
      })
      isSummarised = true
      return own
    },
    ownPoe,
  )

  async function matching(filters: Filters, offset: number): Promise<Kept[]> {
    const passes = source.filterTest(filters)
    const end = offset + LOCAL_PAGE_SIZE
    const leading = createLeading<Summary<Looks>>(
      end,
      (a, b) => source.compare(a.looks, b.looks) || byUuid(a.key, b.key),
    )
    await eachInSlices(await ownSummaries(), (summary) => {
      if (passes(summary.looks)) leading.add(summary)
    })
    const page = leading.result().slice(offset, end)
    const records = await dbGetMany(
      store,
      page.map(({ key }) => key),
    )
    return records.filter((record) => record !== undefined).map(asKept)
  }

  async function readPage(filters: Filters, offset: number): Promise<Row[]> {
    const poe = ownPoe()
    if (!poe) return []
    const accept = (record: Kept) => record.poe_code === poe && isListed(record)
    try {
      const isFirst = !isSummarised && offset === 0 && !source.isNarrowed(filters)
      const first = isFirst ? await source.readFirst(poe, LOCAL_PAGE_SIZE, accept) : []
      const records = first.length === LOCAL_PAGE_SIZE ? first : await matching(filters, offset)
      return records.map(toRow)
    } catch (error) {
      console.warn(`${logName} readIdbPage`, messageOf(error))
      return []
    }
  }

  async function readDamaged(): Promise<Row[]> {
    const poe = ownPoe()
    if (!poe) return []
    const failed = (await dbGetByIndex(store, 'sync_status', 'FAILED')).map(asKept)
    return failed.filter((record) => record.poe_code === poe && isDamaged(record)).map(toRow)
  }

  /** The keys of what waits to be uploaded, in the order of the list. */
  async function readPending(): Promise<string[]> {
    const pending = (await ownSummaries()).filter(({ looks }) => looks.sync !== 'SYNCED')
    return pending.sort((a, b) => source.compare(a.looks, b.looks)).map(({ key }) => key)
  }

  /**
   * What figures are counted over: the device's records, or the list while that holds more: the server's may
   * not be stored here. The same array as long as no record changes.
   */
  async function readTraits(list: () => readonly Row[]): Promise<readonly Looks[]> {
    const stored = await ownSummaries()
    return stored.length < list().length ? list().map(looksOf) : looksIn(stored)
  }

  function narrow(rows: readonly Row[], filters: Filters): Row[] {
    const passes = source.filterTest(filters)
    return rows.filter((row) => passes(looksOf(row)))
  }

  /** The list under filters that may change at any time. */
  function createList(filters: Filters, { recount, onAnswer }: Surroundings = {}) {
    const list = createRegisterList<Row, Item>({
      logName,
      readLocalPage: (offset) => readPage(filters, offset),
      readDamaged,
      fetchPage: (page) => source.fetchPage(filters, page),
      storeItems: source.storeItems,
      rowOf: (item, held) => source.rowFromServer(item as Item & { client_uuid: string }, held),
      compare: (a, b) => source.compare(looksOf(a), looksOf(b)) || byUuid(a.client_uuid, b.client_uuid),
      narrow: (rows) => narrow(rows, filters),
      recount,
      onAnswer(askedAt) {
        changes.countFrom(askedAt)
        onAnswer?.('list')
      },
    })
    const changes = createChangePull<Item>({
      logName,
      cursorKey: source.cursorKey,
      fetchChanges: (page, since) => source.fetchPage(filters, page, since),
      async take(items) {
        await source.storeItems(items)
        list.mergeServerItems(items)
      },
      async onTaken() {
        await list.scanDamaged()
        await recount?.()
        onAnswer?.('changes')
      },
    })
    return { ...list, changes }
  }

  return { source, createList, narrow, readPending, readTraits }
}

export type MergedRegister<
  Kept extends Stored,
  Row extends RegisterRow,
  Item extends { client_uuid?: string },
  Looks extends Traits,
  Filters,
> = ReturnType<typeof createMergedRegister<Kept, Row, Item, Looks, Filters>>

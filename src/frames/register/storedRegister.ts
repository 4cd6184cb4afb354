import { placeOf, placesOfUser } from '@/access/recordPlaces'
import { areaOf, seenBy } from '@/access/scope'
import { readSignedInUser } from '@/access/session'
import type { Listed } from '@/core/http'
import { createLeading } from '@/core/leading'
import { eachInSlices } from '@/core/slices'
import { oncePerRevision } from '@/db/changes'
import { keepFinding } from '@/db/findings'
import { goAhead } from '@/db/readThrough'
import { dbGet, dbGetByIndex, dbGetMany } from '@/db/operations'
import type { ScopeCodes, SyncFields, SyncStatus } from '@/db/recordTypes'
import type { StoreRecord } from '@/db/schema'
import { serverIdOf } from '@/db/serverCopy'
import { isDamaged } from '@/sync/damaged'
import type { UploadState } from './uploadState'

export interface RegisterRow extends UploadState {
  client_uuid: string
}

/** Most rows that a register's list ever holds. */
export const REGISTER_LIST_CAP = 300

/** What filters, figures and order look at in a record. */
export interface Traits {
  sync: SyncStatus
}

type Stored = SyncFields & ScopeCodes

/** How many records the device holds, and how many of them the server has not heard of. */
export interface Tally {
  all: number
  unheard: number
}

function countIn(tally: Tally, { isThere }: { isThere: boolean }): void {
  tally.all += 1
  if (!isThere) tally.unheard += 1
}

/** A record as the server lists it. */
export interface ListedItem {
  client_uuid?: string
  updated_at?: unknown
}

export interface PageRequest {
  page: number
  size?: number
  /** All changes since then, whatever the filters say; null for everything. */
  changedSince?: string | null
}

export interface RegisterSource<
  Kept extends Stored,
  Row extends RegisterRow,
  Item extends ListedItem,
  Looks extends Traits,
  Filters,
  Figure extends string,
> {
  store: 'primary_screenings' | 'secondary_screenings'
  /** Begins the register's lines in the console. */
  logName: string
  /** Local-storage key: up to when the server's changes have been taken over, by its own clock. */
  cursorKey: string
  toRow: (record: Kept) => Row
  /** Records that are no news to anybody stay out. */
  isLeftOut?: (record: Kept) => boolean
  traitsOf: (row: Row) => Looks
  compare: (a: Looks, b: Looks) => number
  filterTest: (filters: Filters) => (looks: Looks) => boolean
  noFilters: Filters
  isNarrowed: (filters: Filters) => boolean
  /** What is counted: the records that pass these filters. */
  figures: Readonly<Record<Figure, Partial<Filters>>>
  /**
   * The first records in the order of the list, straight from an index: the first page must not wait
   * until everything has been read once. Of equal ones the higher key goes first, as a cursor walks back.
   */
  readFirst: (poe: string | null, limit: number, accept: (record: Kept) => boolean) => Promise<Kept[]>
  /** Null without a usable answer. */
  fetchPage: (filters: Filters, request: PageRequest) => Promise<Listed<Item> | null>
  /** Whether the server has nothing for the filters after this item. */
  isLast?: (item: Item, filters: Filters) => boolean
  /** The list shows what is stored, so this comes first. */
  storeItems: (items: readonly Item[]) => Promise<unknown>
}

interface Summary<Looks> {
  key: string
  looks: Looks
  place: ScopeCodes
  isListed: boolean
  /** The server knows of it. */
  isThere: boolean
  /** A bit for each figure that counts it. */
  counted: number
}

/** The records that pass the filters. */
export interface Found<Row> {
  /** The first of them, in order. */
  rows: Row[]
  /** Null until everything has been read once. */
  matching: Tally | null
}

/**
 * A register of the records of the officer's point of entry, or of a supervisor's area. The device's store is
 * what it shows; the server adds to that. Made once, when the code of its screen loads: what it looks at in
 * each record stays in memory.
 */
export function createStoredRegister<
  Kept extends Stored,
  Row extends RegisterRow,
  Item extends ListedItem,
  Looks extends Traits,
  Filters,
  Figure extends string,
>(source: RegisterSource<Kept, Row, Item, Looks, Filters, Figure>) {
  const { store, toRow, traitsOf } = source
  const asKept = (record: StoreRecord<typeof store>) => record as unknown as Kept
  const isListed = (record: Kept) => !record.deleted_at && !isDamaged(record) && !source.isLeftOut?.(record)
  const isOwn = (record: Kept) => seenBy(readSignedInUser())(record)

  const figures = Object.keys(source.figures) as Figure[]
  const countedBy = figures.map((figure) =>
    source.filterTest({ ...source.noFilters, ...source.figures[figure] }),
  )

  /** So that filters and searches over tens of thousands of records answer at once. */
  const summaries = keepFinding(store, (record): Summary<Looks> | null => {
    if (record.deleted_at) return null
    const kept = asKept(record)
    const looks = traitsOf(toRow(kept))
    return {
      key: record.client_uuid,
      looks,
      place: placeOf(kept),
      isListed: isListed(kept),
      isThere: serverIdOf(record) !== null,
      counted: countedBy.reduce((bits, counts, at) => (counts(looks) ? bits | (1 << at) : bits), 0),
    }
  })

  /** Of equal ones the higher key goes first: the one tie-break of all pages. */
  const inOrder = (a: Summary<Looks>, b: Summary<Looks>) =>
    source.compare(a.looks, b.looks) || (a.key < b.key ? 1 : -1)

  /** Everything has been read once. */
  let isRead = false

  async function readFirst(limit: number): Promise<Row[]> {
    const user = readSignedInUser()
    const isSeen = seenBy(user)
    const accept = (record: Kept) => isSeen(record) && isListed(record)
    return (await goAhead(source.readFirst(user.poe_code || null, limit, accept))).map(toRow)
  }

  async function readRows(summaries: readonly Summary<Looks>[]): Promise<Row[]> {
    const keys = summaries.map(({ key }) => key)
    const records = await dbGetMany(store, keys)
    return records.filter((record) => record !== undefined).map((record) => toRow(asKept(record)))
  }

  async function eachOwn(visit: (summary: Summary<Looks>) => void, isWanted?: () => boolean) {
    const { found } = await summaries()
    isRead = true
    const own = placesOfUser()
    return eachInSlices(
      found.values(),
      (summary) => {
        if (own.has(summary.place)) visit(summary)
      },
      isWanted,
    )
  }

  /** Null when nobody wants the records any more. */
  async function find(filters: Filters, limit: number, isWanted?: () => boolean): Promise<Found<Row> | null> {
    if (!source.isNarrowed(filters)) {
      const rows = isRead ? [] : await readFirst(limit)
      if (rows.length === limit) return { rows, matching: null }
      const { first, listed } = await tally()
      return { rows: await readRows(first.slice(0, limit)), matching: listed }
    }
    const passes = source.filterTest(filters)
    const leading = createLeading(limit, inOrder)
    const matching = { all: 0, unheard: 0 }
    const isComplete = await eachOwn((summary) => {
      if (!summary.isListed || !passes(summary.looks)) return
      countIn(matching, summary)
      leading.add(summary)
    }, isWanted)
    return isComplete ? { rows: await readRows(leading.result()), matching } : null
  }

  async function readDamaged(): Promise<Row[]> {
    const failed = (await dbGetByIndex(store, 'sync_status', 'FAILED')).map(asKept)
    return failed.filter((record) => isDamaged(record) && isOwn(record)).map(toRow)
  }

  /** A record that this user would find in the list. */
  async function readRow(clientUuid: string): Promise<Row | null> {
    const stored = await dbGet(store, clientUuid)
    return stored && isOwn(asKept(stored)) && !stored.deleted_at ? toRow(asKept(stored)) : null
  }

  /** The keys of what waits to be uploaded, in the order of the list. */
  async function readPending(): Promise<string[]> {
    const pending: Summary<Looks>[] = []
    await eachOwn((summary) => {
      if (summary.isListed && summary.looks.sync !== 'SYNCED') pending.push(summary)
    })
    return pending.sort(inOrder).map(({ key }) => key)
  }

  /**
   * What the device holds in all, in the list and behind each figure, how much of it waits to be uploaded, and what
   * the list begins with.
   */
  const tally = oncePerRevision(
    [store],
    async () => {
      const tallies = figures.map((): Tally => ({ all: 0, unheard: 0 }))
      const total = { all: 0, unheard: 0 }
      const listed = { all: 0, unheard: 0 }
      const leading = createLeading(REGISTER_LIST_CAP, inOrder)
      let pending = 0
      await eachOwn((summary) => {
        countIn(total, summary)
        if (!summary.isListed) return
        countIn(listed, summary)
        leading.add(summary)
        if (summary.looks.sync !== 'SYNCED') pending += 1
        for (const [at, tally] of tallies.entries()) if (summary.counted & (1 << at)) countIn(tally, summary)
      })
      const behind = Object.fromEntries(figures.map((figure, at) => [figure, tallies[at]!]))
      return {
        total,
        listed,
        first: leading.result(),
        pending,
        behind: behind as Record<Figure, Tally>,
      }
    },
    () => areaOf(readSignedInUser()),
  )

  return { source, find, readDamaged, readRow, readPending, tally }
}

export type StoredRegister<
  Kept extends Stored,
  Row extends RegisterRow,
  Item extends ListedItem,
  Looks extends Traits,
  Filters,
  Figure extends string,
> = ReturnType<typeof createStoredRegister<Kept, Row, Item, Looks, Filters, Figure>>

import { messageOf } from '@/core/errors'
import { keepFinding } from '@/db/findings'
import { dbGetByIndex, dbGetMany, dbWalkIndex } from '@/db/operations'
import { STORES } from '@/db/schema'
import { isDamaged, LOCAL_PAGE_SIZE } from '@/records/registerList'
import { FEVER_C } from '@/records/temperature'
import { filterTest, isNarrowed, traitsOf, type RegisterFilters, type Traits } from './filters'
import { toRegisterEntry, type PrimaryRegisterEntry, type StoredScreening } from './registerEntry'

/* What the device holds of one point of entry's screenings: pages, counts and the damaged ones. */

const STORE = STORES.PRIMARY_SCREENINGS

const isListed = (record: StoredScreening) => !record.deleted_at && !isDamaged(record)

interface Summary extends Traits {
  key: string
  poe: string | null
}

/** In memory, so that filters and searches over tens of thousands of screenings answer at once. */
const summaries = keepFinding(STORE, (record): Summary | null =>
  isListed(record)
    ? { ...traitsOf(toRegisterEntry(record)), key: record.client_uuid, poe: record.poe_code }
    : null,
)

const summariesOf = async (poe: string): Promise<Summary[]> =>
  [...(await summaries()).found.values()].filter((summary) => summary.poe === poe)

const byCapture = (a: Traits, b: Traits) => b.captured - a.captured || 0

const newest = (poe: string) =>
  dbWalkIndex(STORE, {
    index: 'captured_at',
    direction: 'prev',
    limit: LOCAL_PAGE_SIZE,
    accept: (record) => record.poe_code === poe && isListed(record),
  })

async function matching(poe: string, filters: RegisterFilters, offset: number): Promise<StoredScreening[]> {
  const page = (await summariesOf(poe))
    .filter(filterTest(filters))
    .sort(byCapture)
    .slice(offset, offset + LOCAL_PAGE_SIZE)
  const records = await dbGetMany(
    STORE,
    page.map(({ key }) => key),
  )
  return records.filter((record) => record !== undefined)
}

/** A page of the device's screenings under the filters, newest first. */
export async function readIdbPage(
  poe: string | null | undefined,
  filters: RegisterFilters,
  offset: number,
): Promise<PrimaryRegisterEntry[]> {
  if (!poe) return []
  try {
    // The first page comes straight from the index: it must not wait until everything has been read once.
    const first = offset === 0 && !isNarrowed(filters) ? await newest(poe) : []
    const records = first.length === LOCAL_PAGE_SIZE ? first : await matching(poe, filters, offset)
    return records.map(toRegisterEntry)
  } catch (error) {
    console.warn('[PR] readIdbPage', messageOf(error))
    return []
  }
}

/** The keys of what waits to be uploaded, newest first. */
export async function pendingUploads(poe: string | null | undefined): Promise<string[]> {
  const pending = poe ? (await summariesOf(poe)).filter(({ sync }) => sync !== 'SYNCED') : []
  return pending.sort(byCapture).map(({ key }) => key)
}

export interface RegisterCounts {
  total: number
  pending: number
  symptomatic: number
  referred: number
  fever: number
  completed: number
  voided: number
}

function countsOf(traits: readonly Traits[]): RegisterCounts {
  const count = (test: (traits: Traits) => boolean) => traits.filter(test).length
  return {
    total: traits.length,
    pending: count(({ sync }) => sync !== 'SYNCED'),
    symptomatic: count(({ symptoms, status }) => symptoms && status !== 'VOIDED'),
    referred: count(({ referred, status }) => referred && status !== 'VOIDED'),
    fever: count(({ celsius }) => celsius !== null && celsius >= FEVER_C),
    completed: count(({ status }) => status === 'COMPLETED'),
    voided: count(({ status }) => status === 'VOIDED'),
  }
}

/** Counts over the device, or over the list while that holds more: server records may not be stored here. */
export async function countRegister(
  poe: string | null | undefined,
  list: () => readonly PrimaryRegisterEntry[],
): Promise<RegisterCounts> {
  const stored = poe ? await summariesOf(poe) : []
  return countsOf(stored.length < list().length ? list().map(traitsOf) : stored)
}

export async function readDamagedScreenings(poe: string | null | undefined): Promise<PrimaryRegisterEntry[]> {
  if (!poe) return []
  const failed: StoredScreening[] = await dbGetByIndex(STORE, 'sync_status', 'FAILED')
  return failed.filter((record) => record.poe_code === poe && isDamaged(record)).map(toRegisterEntry)
}

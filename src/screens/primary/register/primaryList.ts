import { readSignedInUser } from '@/access/session'
import { createRegisterList, type RegisterSource } from '@/records/registerList'
import { serverNow } from '@/sync/serverTime'
import { capturedAt, filterTest, traitsOf, type RegisterFilters } from './filters'
import { readDamagedScreenings, readIdbPage } from './localRegister'
import { entryFromServer, type PrimaryRegisterEntry, type ServerItem } from './registerEntry'
import { fetchServerPage } from './serverRegister'
import { writeServerItemsToIdb } from './storedCopies'

export function narrowEntries(
  entries: readonly PrimaryRegisterEntry[],
  filters: RegisterFilters,
): PrimaryRegisterEntry[] {
  const passes = filterTest(filters)
  return entries.filter((entry) => passes(traitsOf(entry)))
}

type Surroundings = Pick<
  RegisterSource<PrimaryRegisterEntry, ServerItem>,
  'isOnline' | 'recount' | 'onAnswer'
>

/** The list of the officer's point of entry, newest first, under filters that may change at any time. */
export const createPrimaryList = (filters: RegisterFilters, surroundings: Surroundings) =>
  createRegisterList<PrimaryRegisterEntry, ServerItem>({
    ...surroundings,
    logName: '[PR]',
    cursorKey: 'qt_pr_last_server_sync',
    serverNow,
    readLocalPage: (offset) => readIdbPage(readSignedInUser().poe_code, filters, offset),
    readDamaged: () => readDamagedScreenings(readSignedInUser().poe_code),
    fetchPage: (page, changedSince) => fetchServerPage(filters, page, changedSince),
    storeItems: writeServerItemsToIdb,
    rowOf: (item, held) => entryFromServer(item as ServerItem & { client_uuid: string }, held),
    compare: (a, b) => capturedAt(b) - capturedAt(a) || 0,
    narrow: (entries) => narrowEntries(entries, filters),
  })

import { dbWalkIndex } from '@/db/operations'
import { STORES } from '@/db/schema'
import { createMergedRegister } from '@/frames/register/mergedRegister'
import { storeScreeningItems, type ScreeningItem, type StoredScreening } from '@/records/screeningCopy'
import { FEVER_C } from '@/records/temperature'
import { filterTest, isNarrowed, traitsOf, type RegisterFilters, type Traits } from './filters'
import { entryFromServer, toRegisterEntry, type PrimaryRegisterEntry } from './registerEntry'
import { fetchServerPage } from './serverRegister'

/** The screenings of the officer's point of entry, newest first. */
export const primaryRegister = createMergedRegister<
  StoredScreening,
  PrimaryRegisterEntry,
  ScreeningItem,
  Traits,
  RegisterFilters
>({
  store: STORES.PRIMARY_SCREENINGS,
  logName: '[PR]',
  cursorKey: 'qt_pr_last_server_sync',
  toRow: toRegisterEntry,
  traitsOf,
  compare: (a, b) => b.captured - a.captured || 0,
  filterTest,
  isNarrowed,
  readFirst: (_poe, limit, accept) =>
    dbWalkIndex(STORES.PRIMARY_SCREENINGS, { index: 'captured_at', direction: 'prev', limit, accept }),
  fetchPage: fetchServerPage,
  storeItems: storeScreeningItems,
  rowFromServer: entryFromServer,
})

export interface RegisterCounts {
  total: number
  pending: number
  symptomatic: number
  referred: number
  fever: number
  completed: number
  voided: number
}

export function countsOf(screenings: readonly Traits[]): RegisterCounts {
  const count = (test: (traits: Traits) => boolean) => screenings.filter(test).length
  return {
    total: screenings.length,
    pending: count(({ sync }) => sync !== 'SYNCED'),
    symptomatic: count(({ symptoms, status }) => symptoms && status !== 'VOIDED'),
    referred: count(({ referred, status }) => referred && status !== 'VOIDED'),
    fever: count(({ celsius }) => celsius !== null && celsius >= FEVER_C),
    completed: count(({ status }) => status === 'COMPLETED'),
    voided: count(({ status }) => status === 'VOIDED'),
  }
}

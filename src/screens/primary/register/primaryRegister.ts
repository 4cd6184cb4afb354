import { dbWalkIndex } from '@/db/operations'
import { STORES } from '@/db/schema'
import { isBefore } from '@/frames/register/registerPeriods'
import { createStoredRegister } from '@/frames/register/storedRegister'
import { storeScreeningItems } from '@/records/screeningCopy'
import { filterTest, isNarrowed, NO_FILTERS, periodRange, traitsOf, type RegisterFilters } from './filters'
import { toRegisterEntry } from './registerEntry'
import { fetchServerPage } from './serverRegister'

const VALID = { record_status: 'COMPLETED' } as const

const FIGURES = {
  total: {},
  symptomatic: { ...VALID, symptoms_present: '1' },
  referred: { ...VALID, referral_created: '1' },
  fever: { fever_only: true },
  completed: VALID,
  voided: { record_status: 'VOIDED' },
} as const satisfies Record<string, Partial<RegisterFilters>>
export type RegisterFigure = keyof typeof FIGURES

/** The screenings that the officer answers for, newest first. */
export const primaryRegister = createStoredRegister({
  store: STORES.PRIMARY_SCREENINGS,
  logName: '[PR]',
  cursorKey: 'qt_pr_last_server_sync',
  toRow: toRegisterEntry,
  traitsOf,
  compare: (a, b) => b.captured - a.captured || 0,
  filterTest,
  isNarrowed,
  noFilters: { ...NO_FILTERS, from: '', to: '' },
  figures: FIGURES,
  readFirst: (_poe, limit, accept) =>
    dbWalkIndex(STORES.PRIMARY_SCREENINGS, { index: 'captured_at', direction: 'prev', limit, accept }),
  fetchPage: fetchServerPage,
  isLast: ({ captured_at }, filters) => isBefore(periodRange(filters), captured_at),
  storeItems: storeScreeningItems,
})

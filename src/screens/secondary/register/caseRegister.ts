import { dbWalkIndex } from '@/db/operations'
import { STORES } from '@/db/schema'
import { createStoredRegister } from '@/frames/register/storedRegister'
import { storeCaseItems, type StoredCase } from '@/records/caseCopy'
import {
  byRisk,
  filterTest,
  isNarrowed,
  NO_FILTERS,
  RISK_LABELS,
  traitsOf,
  type CaseFilters,
} from './caseFilters'
import { isEmptyCase, toCaseRow } from './caseRow'
import { fetchScreeningRecords } from './serverCases'

const STORE = STORES.SECONDARY_SCREENINGS

/** The gravest cases, risk by risk: a busy post stores tens of thousands. */
async function readGravest(
  poe: string | null,
  limit: number,
  accept: (record: StoredCase) => boolean,
): Promise<StoredCase[]> {
  const found: StoredCase[] = []
  if (!poe) return found
  for (const risk of Object.keys(RISK_LABELS)) {
    if (found.length === limit) break
    found.push(
      ...(await dbWalkIndex(STORE, {
        index: 'poe_code+risk_level+opened_at',
        // An array is greater than any text.
        range: IDBKeyRange.bound([poe, risk], [poe, risk, []]),
        direction: 'prev',
        limit: limit - found.length,
        accept,
      })),
    )
  }
  return found
}

const FIGURES = {
  total: {},
  critical: { risk: 'CRITICAL' },
  high: { risk: 'HIGH' },
  OPEN: { status: 'OPEN' },
  IN_PROGRESS: { status: 'IN_PROGRESS' },
  DISPOSITIONED: { status: 'DISPOSITIONED' },
  CLOSED: { status: 'CLOSED' },
} as const satisfies Record<string, Partial<CaseFilters>>

/** The secondary cases that the officer answers for, the gravest first. */
export const caseRegister = createStoredRegister({
  store: STORE,
  logName: '[SSR]',
  cursorKey: 'qb_ssr_last_server_sync',
  toRow: toCaseRow,
  isLeftOut: isEmptyCase,
  traitsOf,
  compare: byRisk,
  filterTest,
  isNarrowed,
  noFilters: { ...NO_FILTERS },
  figures: FIGURES,
  readFirst: readGravest,
  fetchPage: fetchScreeningRecords,
  storeItems: storeCaseItems,
})

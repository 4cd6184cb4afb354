import { dbWalkIndex } from '@/db/operations'
import { STORES } from '@/db/schema'
import { createMergedRegister } from '@/frames/register/mergedRegister'
import { storeCaseItems, type CaseItem, type StoredCase } from '@/records/caseCopy'
import {
  byRisk,
  filterTest,
  isNarrowed,
  RISK_LABELS,
  traitsOf,
  type CaseFilters,
  type CaseTraits,
} from './caseFilters'
import { isEmptyCase, rowFromItem, toCaseRow, type CaseRegisterRow } from './caseRow'
import { fetchScreeningRecords } from './serverCases'

const STORE = STORES.SECONDARY_SCREENINGS

/** The gravest cases, risk by risk: a busy post stores tens of thousands. */
async function readGravest(
  poe: string,
  limit: number,
  accept: (record: StoredCase) => boolean,
): Promise<StoredCase[]> {
  const found: StoredCase[] = []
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

/** The secondary cases of the officer's point of entry, the gravest first. */
export const caseRegister = createMergedRegister<
  StoredCase,
  CaseRegisterRow,
  CaseItem,
  CaseTraits,
  CaseFilters
>({
  store: STORE,
  logName: '[SSR]',
  cursorKey: 'qb_ssr_last_server_sync',
  toRow: toCaseRow,
  isLeftOut: (record) => record.is_partial === true && isEmptyCase(record),
  traitsOf,
  compare: byRisk,
  filterTest,
  isNarrowed,
  readFirst: readGravest,
  fetchPage: fetchScreeningRecords,
  storeItems: storeCaseItems,
  rowFromServer: rowFromItem,
})

interface CaseCounts {
  total: number
  pending: number
  critical: number
  high: number
  active: number
  OPEN: number
  IN_PROGRESS: number
  DISPOSITIONED: number
  CLOSED: number
}

export function countsOf(cases: readonly CaseTraits[]): CaseCounts {
  const count = (test: (traits: CaseTraits) => boolean) => cases.filter(test).length
  const withStatus = (status: string) => count((traits) => traits.status === status)
  const byStatus = {
    OPEN: withStatus('OPEN'),
    IN_PROGRESS: withStatus('IN_PROGRESS'),
    DISPOSITIONED: withStatus('DISPOSITIONED'),
    CLOSED: withStatus('CLOSED'),
  }
  return {
    ...byStatus,
    total: cases.length,
    pending: count(({ sync }) => sync !== 'SYNCED'),
    critical: count(({ risk }) => risk === 'CRITICAL'),
    high: count(({ risk }) => risk === 'HIGH'),
    active: byStatus.OPEN + byStatus.IN_PROGRESS,
  }
}

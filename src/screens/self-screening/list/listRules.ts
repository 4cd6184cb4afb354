import { DAY_MS } from '@/core/durations'
import { parseRecordTime } from '@/core/recordTime'
import type { SelfScreeningSummary } from '@/db/selfScreeningRecord'
import { upper } from '../passRules'

export interface SelfScreeningKpis {
  total: number
  flagged: number
  /** In whole percent. */
  flag_rate: number
  high: number
  arriving_soon: number
  used: number
  revoked: number
}

export const NO_FIGURES: SelfScreeningKpis = {
  total: 0,
  flagged: 0,
  flag_rate: 0,
  high: 0,
  arriving_soon: 0,
  used: 0,
  revoked: 0,
}

export interface ListFilter {
  risk: string | null
  pass: string | null
  flagged: boolean
  suspected: boolean
  search: string
}

export const NO_FILTER: ListFilter = { risk: null, pass: null, flagged: false, suspected: false, search: '' }

export const isFiltered = (filter: ListFilter): boolean => Object.values(filter).some(Boolean)

/** The server takes the filters along with the page that is asked for. */
export const listQuery = (page: number, { risk, pass, flagged, suspected, search }: ListFilter) => ({
  per_page: 50,
  page,
  risk,
  pass_status: pass,
  flagged_only: flagged || null,
  suspected_only: suspected || null,
  q: search.trim(),
})

export function filterSummaries(
  rows: readonly SelfScreeningSummary[],
  { risk, pass, flagged, suspected, search }: ListFilter,
): SelfScreeningSummary[] {
  const sought = search.trim().toLowerCase()
  return rows.filter(
    (row) =>
      (!risk || upper(row.risk_band) === risk) &&
      (!pass || upper(row.pass_status) === pass) &&
      (!flagged || Boolean(row.is_flagged)) &&
      (!suspected || Boolean(row.suspected_name)) &&
      (!sought ||
        [row.public_ref, row.name, row.poe_code, row.poe_name, row.suspected_name].some((text) =>
          text?.toLowerCase().includes(sought),
        )),
  )
}

function arrivesSoon({ expected_arrival_date: date }: SelfScreeningSummary, now: number): boolean {
  const day = date && parseRecordTime(`${date.slice(0, 10)} 00:00:00`)?.getTime()
  return Boolean(day) && (day as number) >= now - DAY_MS && (day as number) <= now + 7 * DAY_MS
}

/** The figures as far as the rows at hand know them. */
export function computeLocalKpis(rows: readonly SelfScreeningSummary[]): SelfScreeningKpis {
  const now = Date.now()
  const count = (matches: (row: SelfScreeningSummary) => unknown) => rows.filter(matches).length
  const flagged = count(({ is_flagged }) => is_flagged)
  return {
    total: rows.length,
    flagged,
    flag_rate: rows.length ? Math.round((flagged * 100) / rows.length) : 0,
    high: count(({ risk_band }) => upper(risk_band) === 'HIGH'),
    arriving_soon: count((row) => arrivesSoon(row, now)),
    used: count(({ pass_status }) => upper(pass_status) === 'USED'),
    revoked: count(({ pass_status }) => upper(pass_status) === 'REVOKED'),
  }
}

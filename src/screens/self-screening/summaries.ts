import { roleScope, type ScopedUser } from '@/access/scope'
import { readSignedInUser } from '@/access/session'
import { dbGet, dbGetAll, dbPut, dbPutBatch } from '@/db/operations'
import { STORES } from '@/db/schema'
import type { SelfScreeningRecord, SelfScreeningSummary } from '@/db/selfScreeningRecord'
import { findPoe } from '@/services/poe/poeNames'
import { upper } from './passRules'

/** A line of the server's list in the form in which the device keeps it. */
const storedSummary = (row: SelfScreeningSummary): SelfScreeningSummary => ({
  ...row,
  intended_poe_code: row.intended_poe_code || row.poe_code || null,
  risk_band: row.risk_band ?? null,
  pass_status: row.pass_status ?? null,
  created_at: row.created_at ?? null,
  is_flagged: row.is_flagged ? 1 : 0,
})

const summaryFromRecord = (reference: string, record: SelfScreeningRecord): SelfScreeningSummary => ({
  public_ref: reference,
  name: record.full_name || null,
  sex: record.sex || null,
  age_years: record.age_years ?? null,
  poe_code: record.poe_code || null,
  poe_name: record.poe_name || null,
  intended_poe_code: record.poe_code || null,
  expected_arrival_date: record.arrival || null,
  risk_band: record.risk_band || null,
  is_flagged: record.is_flagged ? 1 : 0,
  reason_labels: Array.isArray(record.reason_labels) ? record.reason_labels : [],
  suspected_name: record.suspected || null,
  suspected_confidence: record.suspected_confidence ?? null,
  pass_status: record.pass_status || null,
  has_alert: record.alert && upper(record.alert.status) !== 'CLOSED' ? 1 : 0,
  created_at: record.created_at || null,
})

/** What can be shown of a traveller before, or without, an answer of the server. */
export const toPartialRecord = (summary: SelfScreeningSummary): SelfScreeningRecord => ({
  public_ref: summary.public_ref,
  risk_band: summary.risk_band,
  is_flagged: summary.is_flagged,
  reason_labels: Array.isArray(summary.reason_labels) ? summary.reason_labels : [],
  suspected: summary.suspected_name || null,
  suspected_confidence: summary.suspected_confidence ?? null,
  suspected_diseases: [],
  full_name: summary.name || null,
  sex: summary.sex || null,
  age_years: summary.age_years ?? null,
  poe_name: summary.poe_name || null,
  poe_code: summary.poe_code || null,
  arrival: summary.expected_arrival_date || null,
  pass_status: summary.pass_status || null,
  alert: summary.has_alert ? { status: 'OPEN' } : null,
  created_at: summary.created_at || null,
  _partial: true,
})

/**
 * Whether an officer answers for the traveller's point of entry. The device keeps what everybody who ever
 * signed in on it has listed.
 */
function isSummaryInScope(summary: SelfScreeningSummary, user: ScopedUser): boolean {
  const { level, code } = roleScope(user)
  if (level === 'NATIONAL') return true
  const wanted = upper(code)
  const poeCode = upper(summary.intended_poe_code || summary.poe_code)
  if (!wanted || !poeCode) return false
  if (level === 'POE') return poeCode === wanted
  const poe = findPoe(poeCode)
  if (!poe) return false
  if (level === 'DISTRICT') return upper(poe.district) === wanted
  return (
    level === 'PHEOC' &&
    [poe.regional_cluster_or_rpheoc, poe.admin_level_1].some((name) => upper(name) === wanted)
  )
}

/** Those of one moment stay as they stand. */
export const newestFirst = (summaries: readonly SelfScreeningSummary[]): SelfScreeningSummary[] =>
  [...summaries].sort((one, other) => {
    const [left, right] = [one.created_at ?? '', other.created_at ?? '']
    return left === right ? 0 : left < right ? 1 : -1
  })

/** The summaries that the signed-in officer may see, the newest first. */
export async function readCachedSummaries(): Promise<SelfScreeningSummary[]> {
  const user = readSignedInUser()
  const stored = await dbGetAll(STORES.SELF_SCREENINGS_CACHE).catch(() => [])
  return newestFirst(stored.filter((summary) => isSummaryInScope(summary, user)))
}

export async function readCachedSummary(reference: string): Promise<SelfScreeningSummary | null> {
  const summary = await dbGet(STORES.SELF_SCREENINGS_CACHE, reference).catch(() => null)
  return summary && isSummaryInScope(summary, readSignedInUser()) ? summary : null
}

/** Kept for work without a network; a device that has no room goes on without. */
export const keepListed = (rows: readonly SelfScreeningSummary[]): Promise<void> =>
  dbPutBatch(
    STORES.SELF_SCREENINGS_CACHE,
    rows.filter(({ public_ref }) => public_ref).map(storedSummary),
  ).catch(() => {})

export const keepSummaryOf = (reference: string, record: SelfScreeningRecord): Promise<void> =>
  dbPut(STORES.SELF_SCREENINGS_CACHE, summaryFromRecord(reference, record)).catch(() => {})

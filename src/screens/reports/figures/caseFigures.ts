import { lastDays, periodStart } from '../data/period'
import type { CaseRow } from '../data/rows'
import { createRanking, percentOf, type Ranked } from './ranking'

export interface CaseFilters {
  period: string
  poe: string
  case_status?: string
  risk_level?: string
}

export const RISK_LEVELS = ['LOW', 'MEDIUM', 'HIGH', 'CRITICAL'] as const
const STATUSES = ['OPEN', 'IN_PROGRESS', 'DISPOSITIONED', 'CLOSED'] as const
type RiskLevel = (typeof RISK_LEVELS)[number]
type CaseStatus = (typeof STATUSES)[number]

const DISPOSITIONS = {
  RELEASED_NO_CONDITION: 'Released — no condition',
  RELEASED_UNDER_FOLLOWUP: 'Released — follow-up',
  REFERRED_HEALTH_FACILITY: 'Referred',
  ISOLATED_ADMITTED: 'Isolated',
  DECEASED_AT_POE: 'Deceased at POE',
} as const

const MINUTE_MS = 60_000
/** Up to how many minutes a bucket reaches. */
const BUCKETS = [
  ['<30m', 30],
  ['30-60m', 60],
  ['1-4h', 240],
  ['4-12h', 720],
  ['12-24h', 1440],
  ['>24h', Infinity],
] as const

interface LabelledCount {
  label: string
  count: number
  pct: number
}

export interface CaseFigures {
  total: number
  /** By exact status. */
  statuses: Record<CaseStatus, number>
  risks: Record<RiskLevel, number>
  /** Share of the dispositioned in per cent. */
  rate: number
  medianTime: string
  /** How many cases got that far. */
  stages: LabelledCount[]
  /** `risks` as in RISK_LEVELS; a case without a level counts as low there. */
  days: { date: string; total: number; severe: number; risks: number[] }[]
  buckets: { label: string; count: number }[]
  dispositions: LabelledCount[]
  syndromes: Ranked[]
  /** Shares are of the cases that tell where they come from. */
  origins: Ranked[]
  /** The marked ones are of high or critical risk. */
  poes: Ranked[]
  /** The cases themselves. */
  cases: readonly CaseRow[]
}

/** "25m", "3h" or "2d"; of an even number of cases the later of the two in the middle. */
export function medianTime(durations: readonly number[]): string {
  const known = Float64Array.from(durations.filter((duration) => duration > 0)).sort()
  if (!known.length) return '—'
  const minutes = Math.round(known[Math.floor(known.length / 2)]! / MINUTE_MS)
  if (minutes < 60) return `${minutes}m`
  return minutes < 1440 ? `${Math.round(minutes / 60)}h` : `${Math.round(minutes / 1440)}d`
}

export function caseTest({ period, poe, case_status, risk_level }: CaseFilters, now = Date.now()) {
  const start = periodStart(period, now)
  return (row: CaseRow): boolean =>
    (!start || row.time === null || row.time >= start) &&
    (!poe || row.poe === poe) &&
    (!case_status || row.status === case_status) &&
    (!risk_level || row.risk === risk_level)
}

/** Counts cases one by one, so that thousands of them can be counted in slices. */
export function countCases(filters: CaseFilters, now = Date.now()) {
  const passes = caseTest(filters, now)
  const cases: CaseRow[] = []
  const statuses = { OPEN: 0, IN_PROGRESS: 0, DISPOSITIONED: 0, CLOSED: 0 }
  const risks = { LOW: 0, MEDIUM: 0, HIGH: 0, CRITICAL: 0 }
  const dispositions = new Map<string, number>()
  const days = lastDays(14, now).map((date) => ({ date, total: 0, severe: 0, risks: [0, 0, 0, 0] }))
  const dayOf = new Map(days.map((day) => [day.date, day]))
  const durations: number[] = []
  const buckets = BUCKETS.map(([label]) => ({ label, count: 0 }))
  const syndromes = createRanking()
  const origins = createRanking()
  const poes = createRanking()

  function add(row: CaseRow): void {
    if (!passes(row)) return
    cases.push(row)
    const { time, duration } = row
    const risk = RISK_LEVELS.indexOf(row.risk as RiskLevel)
    const severe = risk >= 2
    if (risk >= 0) risks[row.risk as RiskLevel] += 1
    if (STATUSES.includes(row.status as CaseStatus)) statuses[row.status as CaseStatus] += 1
    dispositions.set(row.disposition, (dispositions.get(row.disposition) ?? 0) + 1)
    const day = dayOf.get(row.day)
    if (day) {
      day.total += 1
      day.severe += Number(severe)
      day.risks[Math.max(0, risk)]! += 1
    }
    if (duration !== null && duration >= 0) {
      durations.push(duration)
      buckets[BUCKETS.findIndex(([, minutes]) => duration <= minutes * MINUTE_MS)]!.count += 1
    }
    syndromes.add(row.syndrome || 'NO_SYNDROME', time)
    if (row.origin) origins.add(row.origin, time)
    poes.add(row.poe || 'Unknown', time, severe)
  }

  function result(): CaseFigures {
    const total = cases.length
    const share = (label: string, count: number) => ({ label, count, pct: percentOf(count, total) })
    const { IN_PROGRESS, DISPOSITIONED, CLOSED } = statuses
    return {
      total,
      statuses,
      risks,
      rate: percentOf(DISPOSITIONED, total),
      medianTime: medianTime(durations),
      stages: [
        share('Opened', total),
        share('In progress', IN_PROGRESS + DISPOSITIONED + CLOSED),
        share('Dispositioned', DISPOSITIONED + CLOSED),
        share('Closed', CLOSED),
      ],
      days,
      buckets,
      dispositions: Object.entries(DISPOSITIONS)
        .map(([code, label]) => share(label, dispositions.get(code) ?? 0))
        .filter(({ count }) => count),
      syndromes: syndromes.top(8),
      origins: origins.top(8),
      poes: poes.top(),
      cases,
    }
  }
  return { add, result }
}

/** The most frequent of the diseases that the engine suspected first. Shares are of all suspicions. */
export function rankDiseases(suspected: readonly string[]): Ranked[] {
  const diseases = createRanking()
  for (const disease of suspected) diseases.add(disease)
  return diseases.top(8)
}

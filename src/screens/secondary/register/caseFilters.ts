import { parseRecordTime } from '@/core/recordTime'
import { codeText } from '@/core/text'
import type { SyncStatus } from '@/db/recordTypes'
import {
  daysRange,
  monthRange,
  namedPeriod,
  rangeTest,
  requestDays,
  yearRange,
  type PeriodRange,
} from '@/frames/register/registerPeriods'
import type { ActiveChip } from '@/frames/register/RegisterFinder.vue'
import { searchTest, searchWords, type Searched } from '@/frames/register/search'
import { t } from '@/i18n/displayLanguage'
import { codesOfDisposition, type DispositionFilter } from '@/records/caseOutcome'
import type { CaseRegisterRow } from './caseRow'
import { codesOfSyndrome, shortSyndrome } from './registerCodes'

export const STATUS_LABELS = Object.freeze({
  OPEN: 'Open',
  IN_PROGRESS: 'In Progress',
  DISPOSITIONED: 'Dispositioned',
  CLOSED: 'Closed',
})
export const RISK_LABELS = Object.freeze({
  CRITICAL: 'Critical',
  HIGH: 'High',
  MEDIUM: 'Medium',
  LOW: 'Low',
})
export const SYNDROME_LABELS = Object.freeze({
  ILI: 'ILI',
  SARI: 'SARI',
  AWD: 'AWD',
  BLOODY_DIARRHEA: 'Bloody Diarrhoea',
  VHF: 'VHF',
  RASH_FEVER: 'Rash/Fever',
  JAUNDICE: 'Jaundice',
  NEUROLOGICAL: 'Neurological',
  MENINGITIS: 'Meningitis',
  OTHER: 'Other',
})
export const DISPOSITION_LABELS: Readonly<Record<DispositionFilter, string>> = Object.freeze({
  RELEASED: 'Released',
  DELAYED: 'Delayed',
  QUARANTINED: 'Quarantined',
  ISOLATED: 'Isolated',
  REFERRED: 'Referred',
  TRANSFERRED: 'Transferred',
  DENIED_BOARDING: 'Denied Boarding',
  DECEASED: 'Deceased',
})
export const PERIOD_LABELS = Object.freeze({
  all: 'All time',
  today: 'Today',
  week: 'This week',
  month: '30 days',
  custom: 'Custom',
})

export const MONTH_LABELS = Object.freeze([
  'Jan',
  'Feb',
  'Mar',
  'Apr',
  'May',
  'Jun',
  'Jul',
  'Aug',
  'Sep',
  'Oct',
  'Nov',
  'Dec',
] as const)

/** This year and the two before it. */
export const offeredYears = (now = new Date()): number[] =>
  [0, 1, 2].map((before) => now.getFullYear() - before)

export interface CaseFilters {
  status: keyof typeof STATUS_LABELS | null
  risk: keyof typeof RISK_LABELS | null
  syndrome: keyof typeof SYNDROME_LABELS | null
  disposition: DispositionFilter | null
  period: keyof typeof PERIOD_LABELS
  /** Calendar days, each may be empty. */
  from: string
  to: string
  /** From 0; go before the days. */
  month: number | null
  year: number | null
  unsynced: boolean
  search: string
}

export const NO_PERIOD = { period: 'all', from: '', to: '', month: null, year: null } as const

export const NO_FILTERS: Readonly<CaseFilters> = Object.freeze({
  ...NO_PERIOD,
  status: null,
  risk: null,
  syndrome: null,
  disposition: null,
  unsynced: false,
  search: '',
})

/** Neither the status nor the search text count. */
export const activeFilterCount = (filters: CaseFilters): number =>
  [
    filters.risk,
    filters.syndrome,
    filters.disposition,
    filters.period !== 'all',
    filters.month !== null,
    filters.year !== null,
    filters.unsynced,
  ].filter(Boolean).length

export const isNarrowed = (filters: CaseFilters): boolean =>
  activeFilterCount(filters) > 0 || filters.status !== null || filters.search !== ''

/** The chosen period on the device's clock and calendar. */
function periodRange(
  { period, from, to, month, year }: Omit<CaseFilters, 'search'>,
  now = new Date(),
): PeriodRange {
  if (period !== 'custom') return namedPeriod(period, now)
  if (month !== null) return monthRange(year ?? now.getFullYear(), month)
  return year === null ? daysRange(from, to) : yearRange(year)
}

/** The chosen period in words. */
function periodText({ period, from, to, month, year }: CaseFilters): string {
  if (from || to) return `${from || '…'} → ${to || '…'}`
  // Month and year narrow a custom one alone.
  if (period !== 'custom') return t(PERIOD_LABELS[period])
  if (month !== null) return [t(MONTH_LABELS[month]), year].filter(Boolean).join(' ')
  return year === null ? t(PERIOD_LABELS[period]) : String(year)
}

/** The filters that are set, as words, each with what takes it off. */
export function activeChips(filters: CaseFilters): ActiveChip[] {
  const { risk, syndrome, disposition, period, unsynced } = filters
  const chips: [isSet: unknown, label: string, clear: Partial<CaseFilters>][] = [
    [risk, risk ?? '', { risk: null }],
    [syndrome, codeText(syndrome), { syndrome: null }],
    [disposition, codeText(disposition), { disposition: null }],
    [period !== 'all', periodText(filters), NO_PERIOD],
    [unsynced, t('Unsynced only'), { unsynced: false }],
  ]
  return chips
    .filter(([isSet]) => isSet)
    .map(([, label, clear]) => ({ label, clear: () => void Object.assign(filters, clear) }))
}

/**
 * The filters as the server's register takes them. It compares one code with what a case says, word for word: what
 * may be said in several codes is asked for by each.
 */
export function filterQueries(filters: CaseFilters) {
  const syndromes = filters.syndrome ? codesOfSyndrome(filters.syndrome) : [null]
  const dispositions = filters.disposition ? codesOfDisposition(filters.disposition) : [null]
  return syndromes.flatMap((syndrome) =>
    dispositions.map((final_disposition) => ({
      case_status: filters.status,
      risk_level: filters.risk,
      syndrome,
      final_disposition,
      search: filters.search.trim(),
      sync_status: filters.unsynced ? 'UNSYNCED' : null,
      ...requestDays(periodRange(filters)),
    })),
  )
}

/** What the filters look at in a case. */
export interface CaseTraits extends Searched {
  sync: SyncStatus
  status: string
  risk: string | null
  syndrome: string | null
  disposition: string | null
  /** Milliseconds; the oldest of all when the time is missing. */
  opened: number
}

export const traitsOf = (row: CaseRegisterRow): CaseTraits => ({
  uuid: row.client_uuid.toLowerCase(),
  sync: row.sync_status,
  status: row.case_status,
  risk: row.risk_level,
  syndrome: shortSyndrome(row.syndrome_classification),
  disposition: row.final_disposition,
  opened: parseRecordTime(row.opened_at)?.getTime() ?? -Infinity,
  words: searchWords(
    row.traveler_full_name,
    row.opener_name,
    row.syndrome_classification,
    codeText(row.syndrome_classification),
    row.final_disposition,
    codeText(row.final_disposition),
    row.risk_level,
    row.poe_code,
    row.case_status,
    row.traveler_nationality_country_code,
  ),
})

/** The test that the filters make; built once for many cases. */
export function filterTest(filters: CaseFilters, now?: Date): (traits: CaseTraits) => boolean {
  const { status, risk, syndrome, disposition, unsynced } = filters
  const endings: readonly (string | null)[] = disposition ? codesOfDisposition(disposition) : []
  const isInPeriod = rangeTest(periodRange(filters, now))
  const isSought = searchTest(filters.search)
  return (traits) =>
    (!status || traits.status === status) &&
    (!risk || traits.risk === risk) &&
    (!syndrome || traits.syndrome === syndrome) &&
    (!disposition || endings.includes(traits.disposition)) &&
    (!unsynced || traits.sync !== 'SYNCED') &&
    isInPeriod(traits.opened) &&
    isSought(traits)
}

const RANKS: readonly (string | null)[] = ['CRITICAL', 'HIGH', 'MEDIUM', 'LOW']
const rankOf = ({ risk }: CaseTraits) => (RANKS.includes(risk) ? RANKS.indexOf(risk) : RANKS.length)

/** The gravest first, and among them the newest. */
export const byRisk = (a: CaseTraits, b: CaseTraits): number =>
  rankOf(a) - rankOf(b) || b.opened - a.opened || 0

import { localDay, parseRecordTime } from '@/core/recordTime'
import type { SyncStatus } from '@/db/recordTypes'
import { SERVER_PAGE_SIZE } from '@/records/registerList'
import { FEVER_C, toCelsius } from '@/records/temperature'
import type { PrimaryRegisterEntry } from './registerEntry'

export const PERIOD_LABELS = Object.freeze({
  all: 'All time',
  today: 'Today',
  yesterday: 'Yesterday',
  week: '7 days',
  month: '30 days',
  this_month: 'This month',
  last_month: 'Last month',
  this_year: 'This year',
  last_year: 'Last year',
  custom: 'Custom range',
})
export type Period = keyof typeof PERIOD_LABELS

export interface RegisterFilters {
  record_status: 'COMPLETED' | 'VOIDED' | null
  gender: 'MALE' | 'FEMALE' | null
  symptoms_present: '1' | '0' | null
  referral_created: '1' | '0' | null
  sync_status: SyncStatus | null
  period: Period
  /** Calendar days of the custom range, each may be empty. */
  from: string
  to: string
  /** °C */
  temp_min: 37.5 | 38.5 | null
  fever_only: boolean
  search: string
}

/** All of them unset. The custom days are not among them: they stay for the next time. */
export const NO_FILTERS: Readonly<Omit<RegisterFilters, 'from' | 'to'>> = Object.freeze({
  record_status: null,
  gender: null,
  symptoms_present: null,
  referral_created: null,
  sync_status: null,
  period: 'all',
  temp_min: null,
  fever_only: false,
  search: '',
})

/** How many are set; the search text does not count. */
export const activeFilterCount = (filters: RegisterFilters): number =>
  [
    filters.record_status,
    filters.gender,
    filters.symptoms_present,
    filters.referral_created,
    filters.sync_status,
    filters.period !== 'all',
    filters.temp_min,
    filters.fever_only,
  ].filter(Boolean).length

export const isNarrowed = (filters: RegisterFilters): boolean =>
  activeFilterCount(filters) > 0 || filters.search !== ''

interface Range {
  start: Date | null
  /** Belongs to the range as a whole. */
  lastDay: Date | null
}

/** The chosen period on the device's clock and calendar. */
export function periodRange(
  filters: Pick<RegisterFilters, 'period' | 'from' | 'to'>,
  now = new Date(),
): Range {
  const year = now.getFullYear()
  const month = now.getMonth()
  const today = now.getDate()
  const from = (start: Date | null, lastDay: Date | null = null): Range => ({ start, lastDay })
  const daysAgo = (days: number) => {
    const time = new Date(now)
    time.setDate(today - days)
    return time
  }
  switch (filters.period) {
    case 'today':
      return from(new Date(year, month, today))
    case 'yesterday': {
      const yesterday = new Date(year, month, today - 1)
      return from(yesterday, yesterday)
    }
    case 'week':
      return from(daysAgo(7))
    case 'month':
      return from(daysAgo(30))
    case 'this_month':
      return from(new Date(year, month, 1), new Date(year, month + 1, 0))
    case 'last_month':
      return from(new Date(year, month - 1, 1), new Date(year, month, 0))
    case 'this_year':
      return from(new Date(year, 0, 1))
    case 'last_year':
      return from(new Date(year - 1, 0, 1), new Date(year - 1, 11, 31))
    case 'custom': {
      const start = parseRecordTime(filters.from)
      return from(start, start && parseRecordTime(filters.to))
    }
    default:
      return from(null)
  }
}

const endOf = (day: Date) => new Date(day.getFullYear(), day.getMonth(), day.getDate() + 1).getTime() - 1
const utcDay = (time: number) => new Date(time).toISOString().slice(0, 10)

/** The period as the server takes it: UTC days, the custom ones as entered. */
export function requestDates(filters: RegisterFilters, now = new Date()) {
  const { start, lastDay } = periodRange(filters, now)
  if (filters.period === 'custom')
    return { date_from: start && localDay(start), date_to: lastDay && localDay(lastDay) }
  return { date_from: start && utcDay(start.getTime()), date_to: lastDay && utcDay(endOf(lastDay)) }
}

/** The filters as the server's register takes them. */
export function filterQuery(filters: RegisterFilters) {
  return {
    record_status: filters.record_status,
    gender: filters.gender,
    symptoms_present: filters.symptoms_present,
    referral_created: filters.referral_created,
    sync_status: filters.sync_status,
    temp_min: filters.temp_min ?? (filters.fever_only ? FEVER_C : null),
    search: filters.search.trim(),
    ...requestDates(filters),
  }
}

export const pageQuery = (page: number) => ({
  page,
  per_page: SERVER_PAGE_SIZE,
  sort_by: 'captured_at',
  sort_dir: 'desc',
})

/** What the filters look at in a screening. */
export interface Traits {
  uuid: string
  status: string
  gender: string | null
  sync: SyncStatus
  symptoms: boolean
  referred: boolean
  celsius: number | null
  /** Milliseconds; the oldest of all when the capture time is missing. */
  captured: number
  words: string
}

export const capturedAt = (entry: Pick<PrimaryRegisterEntry, 'captured_at'>): number =>
  parseRecordTime(entry.captured_at)?.getTime() ?? -Infinity

const celsiusOf = (
  entry: Pick<PrimaryRegisterEntry, 'temperature_c' | 'temperature_value' | 'temperature_unit'>,
) => entry.temperature_c ?? toCelsius(entry.temperature_value, entry.temperature_unit)

export function traitsOf(entry: PrimaryRegisterEntry): Traits {
  const { traveler_full_name, screener_name, device_id, poe_code, gender } = entry
  return {
    uuid: entry.client_uuid.toLowerCase(),
    status: entry.record_status,
    gender,
    sync: entry.sync_status,
    symptoms: entry.symptoms_present,
    referred: entry.referral_created,
    celsius: celsiusOf(entry),
    captured: capturedAt(entry),
    words: [traveler_full_name, screener_name, device_id, poe_code, gender].join('\n').toLowerCase(),
  }
}

/** The test that the filters make; built once for many screenings. */
export function filterTest(filters: RegisterFilters, now = new Date()): (traits: Traits) => boolean {
  const { record_status, gender, symptoms_present, referral_created, sync_status } = filters
  const { start, lastDay } = periodRange(filters, now)
  const earliest = start?.getTime() ?? -Infinity
  const latest = lastDay ? endOf(lastDay) : Infinity
  const coolest = Math.max(filters.temp_min ?? -Infinity, filters.fever_only ? FEVER_C : -Infinity)
  const sought = filters.search.trim().toLowerCase()
  return (traits) =>
    (!record_status || traits.status === record_status) &&
    (!gender || traits.gender === gender) &&
    (!sync_status || traits.sync === sync_status) &&
    (!symptoms_present || traits.symptoms === (symptoms_present === '1')) &&
    (!referral_created || traits.referred === (referral_created === '1')) &&
    traits.captured >= earliest &&
    traits.captured <= latest &&
    (traits.celsius ?? -Infinity) >= coolest &&
    (!sought || traits.words.includes(sought) || traits.uuid.startsWith(sought))
}

import { localDay, parseRecordTime, toRecordTime } from '@/core/recordTime'
import type { SyncStatus } from '@/db/recordTypes'
import {
  daysRange,
  namedPeriod,
  rangeTest,
  requestDays,
  type PeriodRange,
} from '@/frames/register/registerPeriods'
import { REGISTER_PAGE_SIZE } from '@/frames/register/registerList'
import type { PageRequest } from '@/frames/register/storedRegister'
import { searchTest, searchWords, type Searched } from '@/frames/register/search'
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

/** The chosen period on the device's clock and calendar. Without its first day a custom range is none. */
export const periodRange = (
  { period, from, to }: Pick<RegisterFilters, 'period' | 'from' | 'to'>,
  now?: Date,
): PeriodRange => (period === 'custom' ? daysRange(from, from && to) : namedPeriod(period, now))

export const requestDates = (filters: RegisterFilters, now?: Date) => requestDays(periodRange(filters, now))

/**
 * The days of the device's calendar: figures of all UTC days that hold a day would be those of two. While
 * today has not begun in UTC, the server has none of it yet.
 */
export function countedDates(filters: RegisterFilters, now = new Date()) {
  const { start, lastDay } = periodRange(filters, now)
  const utcToday = toRecordTime(now).slice(0, 10)
  const from = start && localDay(start)
  const isTooEarly = from === localDay(now) && from > utcToday
  return { date_from: isTooEarly ? utcToday : from, date_to: lastDay && localDay(lastDay) }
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

export const pageQuery = ({ page, size = REGISTER_PAGE_SIZE }: PageRequest) => ({
  page,
  per_page: size,
  sort_by: 'captured_at',
  sort_dir: 'desc',
})

/** What the filters look at in a screening. */
export interface Traits extends Searched {
  status: string
  gender: string | null
  sync: SyncStatus
  symptoms: boolean
  referred: boolean
  celsius: number | null
  /** Milliseconds; the oldest of all when the capture time is missing. */
  captured: number
}

const capturedAt = (entry: Pick<PrimaryRegisterEntry, 'captured_at'>): number =>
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
    words: searchWords(traveler_full_name, screener_name, device_id, poe_code, gender),
  }
}

/** The test that the filters make; built once for many screenings. */
export function filterTest(filters: RegisterFilters, now?: Date): (traits: Traits) => boolean {
  const { record_status, gender, symptoms_present, referral_created, sync_status } = filters
  const isInPeriod = rangeTest(periodRange(filters, now))
  const coolest = Math.max(filters.temp_min ?? -Infinity, filters.fever_only ? FEVER_C : -Infinity)
  const isSought = searchTest(filters.search)
  return (traits) =>
    (!record_status || traits.status === record_status) &&
    (!gender || traits.gender === gender) &&
    (!sync_status || traits.sync === sync_status) &&
    (!symptoms_present || traits.symptoms === (symptoms_present === '1')) &&
    (!referral_created || traits.referred === (referral_created === '1')) &&
    isInPeriod(traits.captured) &&
    (traits.celsius ?? -Infinity) >= coolest &&
    isSought(traits)
}

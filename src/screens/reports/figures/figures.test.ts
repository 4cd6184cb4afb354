/*
 * Feeds hand-written records through the same path as the reports: screeningRow or caseRow turns a
 * record into a row, the counter's add takes it, and result gives the figures to compare. The
 * clock is fixed, so periods and the fourteen charted days come out the same on every run. Most
 * tables and lists state only the figures that matter, and medianTime is also tested directly with
 * plain durations.
 */
import { describe, expect, it } from 'vitest'
import type { PrimaryScreening, SecondaryCase } from '@/db/recordTypes'
import { caseRow, screeningRow } from '../data/rows'
import { countCases, medianTime, type CaseFilters } from './caseFigures'
import { countScreenings, type ScreeningFigures, type ScreeningFilters } from './screeningFigures'

/**
 * Passed as `now` to both counters. The last charted day is therefore 2026-03-14 and the one
 * before it 2026-03-13, which the slices of the last two days rely on.
 */
const NOW = Date.parse('2026-03-14T15:00:00Z')
/**
 * Default time of a record that names none. It lies on the day of NOW and before it, so such a
 * record falls into every period used here.
 */
const TODAY = '2026-03-14 08:10:00'
const MINUTE = 60_000

/** Records as stored or received: some writers use other types than this device does. */
type Loose<T> = { [Field in keyof T]?: unknown }

/**
 * The record is spread after the default time, so an explicit `captured_at: null` wins and gives a
 * screening without a time. The filters likewise override a start that lets everything through.
 */
function screened(records: Loose<PrimaryScreening>[], filters: Partial<ScreeningFilters> = {}) {
  const { add, result } = countScreenings({ period: 'all', poe: '', ...filters }, NOW)
  for (const record of records) add(screeningRow({ captured_at: TODAY, ...record } as PrimaryScreening))
  return result()
}

/**
 * Numbers the cases c0, c1 and so on to give each its own id. As with screenings, a field set to
 * null replaces the default instead of falling back to it.
 */
function investigated(records: Loose<SecondaryCase>[], filters: Partial<CaseFilters> = {}) {
  const { add, result } = countCases({ period: 'all', poe: '', ...filters }, NOW)
  records.forEach((record, at) =>
    add(caseRow({ client_uuid: `c${at}`, opened_at: TODAY, ...record } as SecondaryCase)),
  )
  return result()
}

describe('one screening', () => {
  // Each entry holds a name, a record and the figures it must give. Numbers and flags appear as
  // text as well, because the row has to read both. The limit is inclusive: 38.5 °C counts as
  // febrile and 38.4 does not, and 101.3 °F is the same 38.5 °C.
  it.each<[string, Loose<PrimaryScreening>, Partial<ScreeningFigures>]>([
    ['symptoms as text', { symptoms_present: '1' }, { symptomatic: 1, asymptomatic: 0, rate: 100 }],
    ['no symptoms as text', { symptoms_present: '0' }, { symptomatic: 0, asymptomatic: 1 }],
    ['nobody said', {}, { total: 1, symptomatic: 0, asymptomatic: 0 }],
    ['just febrile', { temperature_value: 38.5 }, { febrile: 1 }],
    ['not quite febrile', { temperature_value: '38.4' }, { febrile: 0 }],
    ['febrile in °F', { temperature_value: 101.3, temperature_unit: 'F' }, { febrile: 1 }],
    ['not febrile in °F', { temperature_value: 101.2, temperature_unit: 'F' }, { febrile: 0 }],
    ['no reading', { temperature_value: '' }, { febrile: 0 }],
    ['a referral as true', { referral_created: true }, { referred: 1 }],
    ['gender in lower case', { gender: 'female' }, { male: 0, female: 1 }],
    ['no time', { captured_at: null }, { total: 1, peakHour: '—', peakHourCount: 0 }],
  ])('%s', (_name, record, figures) => {
    // toMatchObject ignores figures that an entry does not list, so a new figure leaves these
    // entries valid.
    expect(screened([record])).toMatchObject(figures)
  })
})

// Today keeps the two records of that day and the one without a time, since an unknown time passes
// any period. Seven days reach back to 2026-03-07 15:00:00, so the record one second older drops
// out. Symptoms "0" finds one record only: those that say nothing are neither with nor without.
it('narrows screenings by every filter', () => {
  const records: Loose<PrimaryScreening>[] = [
    { poe_code: 'A', traveler_direction: 'ENTRY', gender: 'MALE', symptoms_present: 1 },
    { poe_code: 'B', traveler_direction: 'EXIT', gender: 'FEMALE', symptoms_present: 0 },
    { captured_at: '2026-03-13 23:59:59' },
    { captured_at: '2026-03-07 14:59:59' },
    { captured_at: null },
  ]
  const found = (filters: Partial<ScreeningFilters>) => screened(records, filters).total
  expect(found({})).toBe(5)
  expect(found({ period: 'today' })).toBe(3)
  expect(found({ period: '7d' })).toBe(4)
  expect(found({ poe: 'A' })).toBe(1)
  expect(found({ direction: 'EXIT' })).toBe(1)
  expect(found({ symptoms: '0' })).toBe(1)
  expect(found({ symptoms: '1', gender: 'MALE' })).toBe(1)
})

// The first two records lie forty minutes apart across midnight UTC and must land on different
// days. Of the five, four are symptomatic, and that four is the whole for the symptom shares. The
// damaged list adds no symptom, but its traveller still belongs to the four.
it('counts a screening for its UTC day and ranks what symptomatic travellers reported', () => {
  const cough = '["cardinal:cough","cardinal:cough"]'
  const { days, symptoms, poes } = screened([
    { captured_at: '2026-03-13 23:30:00', symptoms_present: 1, quick_symptoms_json: '["cardinal:vomiting"]' },
    {
      captured_at: '2026-03-14 00:10:00',
      symptoms_present: 1,
      quick_symptoms_json: '["cardinal:skin_rash"]',
    },
    { symptoms_present: 1, quick_symptoms_json: cough, temperature_value: 39, poe_code: 'A' },
    { symptoms_present: 0, quick_symptoms_json: cough },
    { symptoms_present: 1, quick_symptoms_json: 'damaged' },
  ])
  expect(days).toHaveLength(14)
  expect(days.slice(-2)).toEqual([
    { date: '2026-03-13', total: 1, febrile: 0 },
    { date: '2026-03-14', total: 4, febrile: 1 },
  ])
  // Of two as frequent, the one reported last comes first.
  expect(symptoms.map(({ code, count, pct }) => [code, count, pct])).toEqual([
    ['cardinal:cough', 2, 50],
    ['cardinal:skin_rash', 1, 25],
    ['cardinal:vomiting', 1, 25],
  ])
  // Shares of places are of all five screenings, so the single one at A makes 20 %. Unknown has
  // four, of which the one without symptoms is not marked.
  expect(poes).toMatchObject([
    { code: 'Unknown', count: 4, marked: 3 },
    { code: 'A', count: 1, marked: 1, pct: 20 },
  ])
})

// A stage includes all cases that went further. With 3, 2, 1 and 4 cases, in progress is 2 + 1 + 4
// = 7, dispositioned 1 + 4 = 5 and closed 4.
it('follows cases through their stages', () => {
  const many = (count: number, case_status: string) => Array.from({ length: count }, () => ({ case_status }))
  const { stages, statuses, rate } = investigated([
    ...many(3, 'OPEN'),
    ...many(2, 'IN_PROGRESS'),
    ...many(1, 'DISPOSITIONED'),
    ...many(4, 'CLOSED'),
  ])
  expect(stages.map(({ count, pct }) => [count, pct])).toEqual([
    [10, 100],
    [7, 70],
    [5, 50],
    [4, 40],
  ])
  // Unlike the stage, status and rate take the exact status: 1 of 10, without the four closed
  // cases.
  expect([statuses.DISPOSITIONED, rate]).toEqual([1, 10])
})

// Zero minutes and exactly thirty both go into the first bucket, as its limit is inclusive; one
// second more goes into the second. The end before the opening and the open case go into none.
// Where both ends are given the disposition counts, so the fifth case took 24 hours and not five
// days. The median skips the zero and takes the middle of 30m, 30m 1s and 24h.
it('measures how long cases take', () => {
  const opened_at = '2026-03-14 08:00:00'
  const { buckets, medianTime } = investigated([
    { opened_at, dispositioned_at: opened_at },
    { opened_at, dispositioned_at: '2026-03-14 08:30:00' },
    { opened_at, closed_at: '2026-03-14 08:30:01' },
    { opened_at, dispositioned_at: '2026-03-14 07:00:00' },
    { opened_at, dispositioned_at: '2026-03-15 08:00:00', closed_at: '2026-03-19 08:00:00' },
    { opened_at },
  ])
  expect(buckets.map(({ count }) => count)).toEqual([2, 1, 0, 0, 1, 0])
  expect(medianTime).toBe('30m')
})

it.each<[number[], string]>([
  [[], '—'],
  [[0, -5], '—'],
  [[10, 20], '20m'],
  [[20, 5, 10], '10m'],
  [[59.4], '59m'],
  [[59.5], '1h'],
  [[89], '1h'],
  [[90], '2h'],
  [[1439], '24h'],
  [[2159], '1d'],
  [[2160], '2d'],
])('the median of %j minutes reads %s', (minutes, text) => {
  expect(medianTime(minutes.map((each) => each * MINUTE))).toBe(text)
})

// Country codes of two and three letters must meet in one group, and the nationality stands in
// where no start of the journey is given.
it('groups cases by risk, place and origin', () => {
  const figures = investigated([
    { risk_level: 'HIGH', poe_code: 'A', journey_start_country_code: 'gbr', syndrome_classification: 'ILI' },
    { risk_level: 'CRITICAL', poe_code: 'A', traveler_nationality_country_code: 'GB' },
    { final_disposition: 'QUARANTINED', journey_start_country_code: 'KE' },
    { final_disposition: 'ISOLATED_ADMITTED', opened_at: null, created_at: '2026-03-13 10:00:00' },
  ])
  expect(figures.risks).toEqual({ LOW: 0, MEDIUM: 0, HIGH: 1, CRITICAL: 1 })
  // Both places have two cases and the same newest time, so the place met first leads.
  expect(figures.poes).toMatchObject([
    { code: 'A', count: 2, marked: 2, pct: 50 },
    { code: 'Unknown', count: 2, marked: 0 },
  ])
  // Only three of the four cases tell an origin, so the shares are 2 of 3 and 1 of 3.
  expect(figures.origins).toMatchObject([
    { code: 'GB', count: 2, pct: 67 },
    { code: 'KE', count: 1, pct: 33 },
  ])
  expect(figures.syndromes[0]).toMatchObject({ code: 'NO_SYNDROME', count: 3, pct: 75 })
  // A disposition without a label, such as QUARANTINED, gets no line, yet its case stays in the
  // whole: 1 of 4 is 25 %.
  expect(figures.dispositions).toEqual([{ label: 'Isolated', count: 1, pct: 25 }])
  // Without a level a case is drawn among the low ones, and counted nowhere else.
  expect(figures.days.slice(-2)).toEqual([
    { date: '2026-03-13', total: 1, severe: 0, risks: [1, 0, 0, 0] },
    { date: '2026-03-14', total: 3, severe: 2, risks: [1, 0, 1, 1] },
  ])
})

// caseTest lets a null time pass, so the missing and the unreadable time must leave caseRow as
// different values for the total to be 1.
it('leaves a case without any opening time out of a period, and one with an unreadable time in it', () => {
  expect(investigated([{ opened_at: null }, { opened_at: 'soon' }], { period: '30d' }).total).toBe(1)
})

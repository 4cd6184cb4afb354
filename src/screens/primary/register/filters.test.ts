import { describe, expect, it } from 'vitest'
import type { StoredScreening } from '@/records/screeningCopy'
import {
  countedDates,
  filterTest,
  NO_FILTERS,
  periodRange,
  requestDates,
  traitsOf,
  type Period,
  type RegisterFilters,
} from './filters'
import { toRegisterEntry } from './registerEntry'

// Three hours ahead of UTC: local midnight lies on the day before.
process.env.TZ = 'Africa/Nairobi'

const filters = (chosen: Partial<RegisterFilters>): RegisterFilters => ({
  ...NO_FILTERS,
  from: '',
  to: '',
  ...chosen,
})
const NOW = new Date('2026-03-31T20:15:00+03:00')

describe('the period', () => {
  const CASES: [Period, first: string | null, last: string | null][] = [
    ['all', null, null],
    ['today', '2026-03-30', null],
    ['yesterday', '2026-03-29', '2026-03-30'],
    ['week', '2026-03-24', null],
    ['this_month', '2026-02-28', '2026-03-31'],
    ['last_month', '2026-01-31', '2026-02-28'],
    ['last_year', '2024-12-31', '2025-12-31'],
  ]
  it.each(CASES)('%s asks the server for %s to %s', (period, date_from, date_to) => {
    expect(requestDates(filters({ period }), NOW)).toEqual({ date_from, date_to })
  })

  it('asks for the whole of a custom range, and for none without its first day', () => {
    const days = { period: 'custom', from: '2026-03-01', to: '2026-03-02' } as const
    expect(requestDates(filters(days))).toEqual({ date_from: '2026-02-28', date_to: '2026-03-02' })
    expect(countedDates(filters(days))).toEqual({ date_from: '2026-03-01', date_to: '2026-03-02' })
    expect(periodRange(filters({ ...days, from: '' }))).toEqual({ start: null, lastDay: null })
  })

  it('counts no day that has not begun for the server', () => {
    const dates = (time: string) =>
      countedDates(filters({ period: 'today' }), new Date(`2026-03-31T${time}+03:00`))
    expect([dates('01:30').date_from, dates('03:30').date_from]).toEqual(['2026-03-30', '2026-03-31'])
    const later = { period: 'custom', from: '2026-04-05', to: '2026-04-05' } as const
    expect(countedDates(filters(later), new Date('2026-03-31'))).toMatchObject({ date_from: later.from })
  })
})

describe('a screening', () => {
  const traits = (fields: Partial<StoredScreening> | Record<string, unknown>) =>
    traitsOf(
      toRegisterEntry({
        client_uuid: 'ab12-9',
        record_status: 'COMPLETED',
        sync_status: 'SYNCED',
        gender: 'FEMALE',
        traveler_full_name: 'Amina Okoro',
        captured_at: '2026-03-31 16:00:00',
        symptoms_present: 1,
        referral_created: 0,
        temperature_value: 99.5,
        temperature_unit: 'F',
        ...fields,
      } as StoredScreening),
    )

  const CASES: [string, Partial<RegisterFilters>, fields: object, passes: boolean][] = [
    ['of the last evening of this month', { period: 'this_month' }, {}, true],
    ['of local midnight', { period: 'today' }, { captured_at: '2026-03-30 21:00:00' }, true],
    ['of the second before', { period: 'today' }, { captured_at: '2026-03-30 20:59:59' }, false],
    ['without a capture time', { period: 'today' }, { captured_at: null }, false],
    ['without a capture time, in all time', {}, { captured_at: null }, true],
    ['of 37.5 °C in Fahrenheit', { fever_only: true }, {}, true],
    ['that was not measured', { temp_min: 37.5 }, { temperature_value: null }, false],
    ['of 37.5 °C among the high ones', { temp_min: 38.5, fever_only: true }, {}, false],
    ['that was not referred', { referral_created: '0', symptoms_present: '1' }, {}, true],
    ['by a part of the name', { search: ' OKO ' }, {}, true],
    ['by the names in another order', { search: 'okoro ami' }, {}, true],
    [
      'by the end of a double name',
      { search: 'rashid ami' },
      { traveler_full_name: 'Amina Al-Rashid' },
      true,
    ],
    [
      'by a double name stored without its hyphen',
      { search: 'al-rashid' },
      { traveler_full_name: 'Amina Al Rashid' },
      true,
    ],
    ['by a name and a stranger', { search: 'okoro tomas' }, {}, false],
    ['by the start of its id', { search: 'AB12' }, {}, true],
    ['by the middle of its id', { search: '12-9' }, {}, false],
    ['by nothing but blanks', { search: '  ' }, {}, true],
  ]
  it.each(CASES)('%s: %j', (_name, chosen, fields, passes) => {
    expect(filterTest(filters(chosen), NOW)(traits(fields))).toBe(passes)
  })
})

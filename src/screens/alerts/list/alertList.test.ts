import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { AlertView } from '@/db/alertTypes'
import { durationText } from '../alertWords'
import { minutesText } from './alertFacts'
import {
  closeReasonOf,
  countAlerts,
  dayLabel,
  filterAlerts,
  groupByDay,
  notesOf,
  ofPeriod,
  OVERDUE,
  periodDays,
} from './alertList'

const alertOf = (fields: Partial<AlertView>): AlertView => ({
  id: 1,
  status: 'OPEN',
  risk_level: 'HIGH',
  ...fields,
})

beforeEach(() => void vi.useFakeTimers({ now: new Date('2026-03-10T23:30:00Z') }))
afterEach(() => void vi.useRealTimers())

const ALERTS = [
  alertOf({ id: 1, created_at: '2026-03-10 20:00:00', alert_code: 'AWD_1', overdue_24h: 1 }),
  alertOf({ id: 2, created_at: '2026-03-09 02:00:00', risk_level: 'CRITICAL', traveler_name: 'Ilse Marrow' }),
  alertOf({ id: 3, created_at: '2026-03-10 01:00:00', status: 'CLOSED', overdue_24h: true }),
  alertOf({ id: 4, poe_code: 'QL-1' }),
]
const idsOf = (alerts: readonly AlertView[]) => alerts.map(({ id }) => id)

it('counts what still needs somebody, and finds it', () => {
  expect(countAlerts(ALERTS)).toEqual({ total: 4, open: 3, critical: 1, high: 2, overdue: 1, closed: 1 })
  const found = (filter: object) =>
    idsOf(filterAlerts(ALERTS, { status: null, risk: null, search: '', ...filter }))
  expect(found({ risk: OVERDUE })).toEqual([1])
  expect(found({ status: 'CLOSED', risk: 'HIGH' })).toEqual([3])
  expect(found({ search: ' marrow ' })).toEqual([2])
  expect(found({ search: 'ql-1' })).toEqual([4])
})

it("groups by the days of the phone's calendar, in the order of the alerts", () => {
  vi.stubEnv('TZ', 'Africa/Kigali')
  const atNight = alertOf({ id: 5, created_at: '2026-03-10 22:30:00' })
  expect(groupByDay([...ALERTS, atNight]).map(({ date, alerts }) => [date, ...idsOf(alerts)])).toEqual([
    ['2026-03-11', 5],
    ['2026-03-10', 1, 3],
    ['2026-03-09', 2],
  ])
  expect([dayLabel('2026-03-11'), dayLabel('2026-03-10')]).toEqual(['Today', 'Yesterday'])
  vi.unstubAllEnvs()
  const sunday = new Date(2026, 2, 1).toLocaleDateString([], { weekday: 'long' })
  expect(dayLabel('2026-03-01')).toContain(sunday)
})

it('asks the server for more than the days of a period, and shows those', () => {
  expect(periodDays('7d')).toEqual({ date_from: '2026-03-02', date_to: '2026-03-12' })
  const old = ['2026-03-02 23:59:59', '2026-03-03 00:00:00', ''].map((created_at, id) =>
    alertOf({ id, created_at }),
  )
  expect([idsOf(ofPeriod(old, '7d')), idsOf(ofPeriod(old, 'all'))]).toEqual([
    [1, 2],
    [0, 1, 2],
  ])
  expect(periodDays('all')).toEqual({})
})

it.each([
  ['Seen twice [CLOSED: negative test ] since', undefined, 'Seen twice  since', 'negative test'],
  ['No marker [CLOSED:]', undefined, 'No marker [CLOSED:]', ''],
  [null, 'Given by the wizard', '', 'Given by the wizard'],
])('tells notes from the reason for closing in %j', (alert_details, close_reason_text, notes, reason) => {
  const alert = alertOf({ alert_details, close_reason_text })
  expect([notesOf(alert), closeReasonOf(alert)]).toEqual([notes, reason])
})

it('writes times in the unit that says most', () => {
  expect([null, 0.5, 5, 5.26, 36].map(durationText)).toEqual(['—', '30m', '5h', '5.3h', '1.5d'])
  const from = '2026-03-10 00:00:00'
  expect(
    ['2026-03-10 00:45:00', '2026-03-10 01:30:00', '2026-03-12 00:00:00', ''].map((to) =>
      minutesText(from, to),
    ),
  ).toEqual(['45 min', '1.5 h', '2.0 d', '—'])
})

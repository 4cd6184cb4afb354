import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { AlertView } from '@/db/alertTypes'
import { casesOf, isOverdue, timeLeftText } from './responseWindow'

const NOW = Date.parse('2026-03-10T12:00:00Z')
const ago = (hours: number) => new Date(NOW - hours * 3_600_000).toISOString().slice(0, 19).replace('T', ' ')
const alertOf = (fields: Partial<AlertView>): AlertView => ({
  id: 1,
  status: 'OPEN',
  risk_level: 'HIGH',
  ...fields,
})

beforeEach(() => void vi.useFakeTimers({ now: NOW }))
afterEach(() => void vi.useRealTimers())

it.each<[string, Partial<AlertView>, string, boolean, boolean]>([
  ['19 hours old', { created_at: ago(19) }, '5h left', false, true],
  ['25 hours old', { created_at: ago(25) }, 'OVERDUE', true, true],
  [
    'taken late',
    { created_at: ago(25), acknowledged_at: ago(2), status: 'ACKNOWLEDGED' },
    '6.9d left',
    true,
    true,
  ],
  ['nearly due', { created_at: ago(23.5) }, '30m left', false, true],
  ['without a time', {}, '1.0d left', false, false],
  ['with an unreadable time', { created_at: 'yesterday' }, '—', false, false],
  ['marked by the server', { created_at: ago(1), overdue_24h: 1 }, '23h left', true, true],
  ['closed', { created_at: ago(90), overdue_24h: 1, status: 'CLOSED' }, 'OVERDUE', false, false],
])('counts the time left of an alert %s', (_, fields, left, overdue, isAtRisk) => {
  const alert = alertOf(fields)
  expect([timeLeftText(alert), isOverdue(alert), casesOf('sla', [alert], 3).length > 0]).toEqual([
    left,
    overdue,
    isAtRisk,
  ])
})

it('puts the gravest first and keeps the closed among my own', () => {
  const alerts = [
    alertOf({ id: 1, risk_level: 'LOW', acknowledged_by_user_id: 3 }),
    alertOf({ id: 2, status: 'CLOSED', current_owner_user_id: 3 }),
    alertOf({ id: 3, risk_level: 'CRITICAL' }),
  ]
  const ids = (tab: 'open' | 'mine', userId = 3) => casesOf(tab, alerts, userId).map(({ id }) => id)
  expect([ids('open'), ids('mine'), ids('mine', 0)]).toEqual([[3, 1], [2, 1], []])
})

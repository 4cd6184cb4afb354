import { describe, expect, it } from 'vitest'
import {
  ageLabel,
  criticalNotice,
  homeFigures,
  identityOf,
  ringColour,
  symptomaticPercent,
  syncHealth,
} from './homeFigures'

it('shows the live counter first, a real 0 as 0, and dashes while nothing is known', () => {
  const summary = { screening_today: { total: 12, symptomatic: 3 }, referral_queue: { open: 4 } }
  expect(homeFigures(summary, { screened_today: 0, open_referrals: null })).toMatchObject({
    screened: 0,
    symptomatic: 3,
    referrals: 4,
  })
  expect(homeFigures(null, null)).toMatchObject({
    screened: '—',
    symptomatic: '—',
    alerts: '—',
    status: null,
  })
})

it.each([
  [10, 3, 30, '#EF4444'],
  [8, 1, 13, '#60A5FA'],
  [0, 2, 0, '#34D399'],
  ['—', '—', 0, '#34D399'],
])('%s screened with %s symptomatic is %i %%', (screened, symptomatic, percent, colour) => {
  expect(symptomaticPercent({ screened, symptomatic })).toBe(percent)
  expect(ringColour(percent)).toBe(colour)
})

describe('the critical strip', () => {
  it.each([
    [2, 1, null, '2 CRITICAL alerts require immediate attention'],
    [0, 1, null, '1 CRITICAL referral awaiting secondary screening'],
    [0, 0, { queue_critical: true }, 'Critical situation detected'],
    [0, 0, {}, null],
    ['—' as const, '—' as const, null, null],
  ])('with %s alerts and %s referrals', (criticalAlerts, criticalReferrals, live, text) => {
    expect(criticalNotice({ criticalAlerts, criticalReferrals }, live)).toBe(text)
  })
})

it.each([
  [0, 0, 100, 'ok'],
  [0, 40, 100, 'ok'],
  [1, 4000, 99, 'warning'],
  [3, 0, 0, 'critical'],
])(
  'with %i waiting and %i sent the sync bar is full only when nothing waits',
  (pending, synced, percent, tone) => {
    expect(syncHealth(pending, synced)).toEqual({ percent, tone })
  },
)

it.each([
  [null, ''],
  [0.5, 'now'],
  [59, '59m'],
  [60, '1h'],
  [1439, '23h'],
  [1440, '1d'],
])('an event of %s minutes reads %s', (minutes, text) => {
  expect(ageLabel(minutes)).toBe(text)
})

it('names the place and the role', () => {
  expect(identityOf({ role_key: 'NATIONAL_ADMIN' })).toEqual({
    place: 'Quelari — National',
    role: 'National Admin',
  })
  expect(identityOf({})).toEqual({ place: 'DIZ Idavirodu', role: 'Tavrin Officer' })
})

import { beforeEach, expect, test, vi } from 'vitest'
import type { SelfScreeningSummary } from '@/db/selfScreeningRecord'
import { BUILTIN_POE_BUNDLE } from '@/services/poe/builtinBundle'
import {
  keepListed,
  keepSummaryOf,
  readCachedSummaries,
  readCachedSummary,
  toPartialRecord,
} from './summaries'

const AIRPORT = 'QL-ORVANECI-001'
const BORDER = 'QL-BELLMORR-001'
const FAR = 'QL-AMBREL-001'

const row = (public_ref: string, poe_code: string, more: object = {}) =>
  ({ public_ref, poe_code, name: public_ref, reason_labels: [], ...more }) as unknown as SelfScreeningSummary

let signedIn: object = {}
beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  vi.stubGlobal('POE_MAIN', BUILTIN_POE_BUNDLE)
  vi.stubGlobal('sessionStorage', { getItem: () => JSON.stringify(signedIn) })
})

test('on a shared phone everybody finds the travellers of their own scope, the newest first', async () => {
  await keepListed([
    row('old', AIRPORT, { created_at: '2026-03-01 10:00:00' }),
    row('undated', AIRPORT),
    row('new', AIRPORT.toLowerCase(), { created_at: '2026-03-02 10:00:00' }),
    row('border', BORDER),
    row('far', FAR),
    row('unknown', 'XX-1'),
  ])
  const seen = async (user: object) => {
    signedIn = { id: 1, ...user }
    return (await readCachedSummaries()).map(({ public_ref }) => public_ref)
  }
  expect(await seen({ role_key: 'POE_PRIMARY', poe_code: AIRPORT })).toEqual(['new', 'old', 'undated'])
  expect(await readCachedSummary('far')).toBeNull()
  expect(await readCachedSummary('old')).toMatchObject({
    name: 'old',
    intended_poe_code: AIRPORT,
    is_flagged: 0,
  })
  expect(await seen({ role_key: 'DISTRICT_SUPERVISOR', district_code: 'Bellmorra' })).toEqual(['border'])
  expect(await seen({ role_key: 'PHEOC_OFFICER', province_code: 'Orvane' })).toHaveLength(4)
  expect(await seen({ role_key: 'NATIONAL_ADMIN' })).toHaveLength(6)
  expect(await seen({ role_key: 'POE_PRIMARY', poe_code: null })).toEqual([])
  expect(await seen({})).toEqual([])
})

test('what a decision left of the alert opens again as it was', async () => {
  signedIn = { id: 1, role_key: 'POE_PRIMARY', poe_code: AIRPORT }
  const statusAfter = async (status: string) => {
    await keepSummaryOf('flagged', {
      full_name: 'Ada Merrow',
      poe_code: AIRPORT,
      alert: { status },
      age_years: 0,
    })
    const record = toPartialRecord((await readCachedSummary('flagged'))!)
    expect(record).toMatchObject({ full_name: 'Ada Merrow', age_years: 0, _partial: true })
    return record.alert
  }
  expect(await statusAfter('ACKNOWLEDGED')).toEqual({ status: 'OPEN' })
  expect(await statusAfter('CLOSED')).toBeNull()
})

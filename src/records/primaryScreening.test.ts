// @vitest-environment happy-dom
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { dbCount, dbGet, dbGetByIndex, dbPut } from '@/db/operations'
import { STORES } from '@/db/schema'
import { captureScreening, referralPriority, voidScreening, type CaptureValues } from './primaryScreening'

const officer = { id: 7, role_key: 'POE_PRIMARY', poe_code: 'QL-KESTREL-001', username: 'amina' }
const traveller: CaptureValues = {
  direction: 'ENTRY',
  gender: 'FEMALE',
  temperature: '38.62',
  symptomsPresent: true,
  name: '  Jane Doe ',
  signs: ['cough', 'temperature'],
}

beforeEach(() => void vi.spyOn(console, 'log').mockImplementation(() => {}))

it.each([
  [38.5, 'CRITICAL'],
  [38.4, 'HIGH'],
  [37.5, 'HIGH'],
  [37.4, 'NORMAL'],
  [null, 'NORMAL'],
])('refers %s °C with priority %s', (temperature, priority) => {
  expect(referralPriority(temperature)).toBe(priority)
})

describe('a symptomatic traveller', () => {
  it('is stored with a referral that points at the screening', async () => {
    const { screening, referral } = await captureScreening(officer, traveller)
    expect(await dbGet(STORES.PRIMARY_SCREENINGS, screening.client_uuid)).toMatchObject({
      traveler_full_name: 'Jane Doe',
      temperature_value: 38.62,
      quick_symptoms_json: '["cardinal:cough","cardinal:temperature"]',
      referral_created: 1,
      created_by_user_id: 7,
    })
    expect(await dbGetByIndex(STORES.NOTIFICATIONS, 'primary_screening_id', screening.client_uuid)).toEqual([
      referral,
    ])
    expect(referral?.reason_text).toBe(
      'Symptoms present. Direction: ENTRY. Sex: FEMALE. Temp: 38.6°C. Priority: CRITICAL. ' +
        'Traveler: Jane Doe. POE: QL-KESTREL-001. Officer: amina.',
    )
  })

  it('can be voided, which closes the open referral and leaves a closed one alone', async () => {
    const { screening, referral } = await captureScreening(officer, traveller)
    const closed = { ...referral!, client_uuid: 'earlier', status: 'CLOSED' as const, closed_at: 'before' }
    await dbPut(STORES.NOTIFICATIONS, closed)

    expect(await voidScreening(screening.client_uuid, '  too short ')).toBe(false)
    expect(await voidScreening(screening.client_uuid, 'Entered twice by mistake')).toBe(true)
    expect(await dbGet(STORES.PRIMARY_SCREENINGS, screening.client_uuid)).toMatchObject({
      record_status: 'VOIDED',
      sync_status: 'UNSYNCED',
      record_version: 2,
    })
    expect(await dbGet(STORES.NOTIFICATIONS, referral!.client_uuid)).toMatchObject({ status: 'CLOSED' })
    expect(await dbGet(STORES.NOTIFICATIONS, 'earlier')).toEqual(closed)
  })
})

it('stores a cleared traveller alone, with nothing made up', async () => {
  const before = await dbCount(STORES.NOTIFICATIONS)
  const { screening } = await captureScreening(officer, {
    ...traveller,
    symptomsPresent: false,
    temperature: '',
    name: '   ',
    signs: [],
  })
  expect(screening).toMatchObject({
    traveler_full_name: null,
    temperature_value: null,
    temperature_unit: null,
    quick_symptoms_json: null,
    referral_created: 0,
  })
  expect(await dbCount(STORES.NOTIFICATIONS)).toBe(before)
})

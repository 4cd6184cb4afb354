import { beforeEach, expect, it } from 'vitest'
import { dbDelete, dbGet, dbGetAll, dbPut } from '@/db/operations'
import { asServerCopy, hasUnsentWork } from '@/db/serverCopy'
import { storeScreeningItems, type ScreeningItem, type StoredScreening } from './screeningCopy'

const STORE = 'primary_screenings'

const item = (fields: ScreeningItem = {}): ScreeningItem => ({
  client_uuid: 'u1',
  id: 7,
  record_version: 3,
  record_status: 'COMPLETED',
  traveler_full_name: 'From Server',
  symptoms_present: true,
  referral_created: false,
  temperature_value: 0,
  captured_at: '2026-03-01T10:00:00+03:00',
  secondary_case_status: 'OPEN',
  quick_symptoms_json: null,
  ...fields,
})
const held = (fields: Partial<StoredScreening> = {}) =>
  asServerCopy({
    client_uuid: 'u1',
    record_version: 2,
    record_status: 'COMPLETED',
    quick_symptoms_json: '["cardinal:cough"]',
    ...fields,
  }) as StoredScreening
const VOIDED = { record_status: 'VOIDED', void_reason: 'Captured twice' } as const

beforeEach(async () => {
  for (const { client_uuid } of await dbGetAll(STORE)) await dbDelete(STORE, client_uuid)
})

it('stores an unknown screening as the device writes it, and never sends it back', async () => {
  const [stored] = await storeScreeningItems([item()])
  expect(stored).toMatchObject({
    id: 7,
    server_id: 7,
    temperature_value: 0,
    symptoms_present: 1,
    referral_created: 0,
    captured_at: '2026-03-01 07:00:00',
    device_id: 'SERVER',
  })
  expect(hasUnsentWork(stored!)).toBe(false)
  expect(await dbGet(STORE, 'u1')).toEqual(stored)
  const [feverish] = await storeScreeningItems([item({ client_uuid: 'u2', temperature_value: '38.90' })])
  expect(feverish).toMatchObject({ temperature_value: 38.9 })
})

it('tells what became of a referral though the screening itself is as it was', async () => {
  await dbPut(STORE, held({ record_version: 3, secondary_case_status: 'OPEN' }))
  await storeScreeningItems([item({ secondary_case_status: 'CLOSED' })])
  expect(await dbGet(STORE, 'u1')).toMatchObject({
    secondary_case_status: 'CLOSED',
    // The server never received them.
    quick_symptoms_json: '["cardinal:cough"]',
  })
})

it.each<[string, Partial<StoredScreening>]>([
  ['that waits to be sent', { sync_status: 'UNSYNCED' }],
  ['that was refused', { sync_status: 'FAILED', sync_attempt_count: 1 }],
  ['whose void waits', { ...VOIDED, sync_status: 'UNSYNCED' }],
])('leaves a screening %s', async (_name, fields) => {
  const own = { ...held(), ...fields }
  await dbPut(STORE, own)
  expect(await storeScreeningItems([item()])).toEqual([own])
  expect(await dbGet(STORE, 'u1')).toEqual(own)
})

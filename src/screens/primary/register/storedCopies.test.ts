import { describe, expect, it } from 'vitest'
import { isUpToDate } from '@/sync/recordState'
import { entryFromServer, toRegisterEntry, type ServerItem, type StoredScreening } from './registerEntry'
import { storedFromDetail, storedFromItem } from './storedCopies'

const item = (fields: ServerItem = {}): ServerItem & { client_uuid: string } => ({
  client_uuid: 'u1',
  id: 7,
  record_version: 3,
  record_status: 'COMPLETED',
  traveler_full_name: 'From Server',
  symptoms_present: true,
  referral_created: false,
  temperature_value: 0,
  screener_name: 'Priya Lorne',
  void_reason: null,
  ...fields,
})
const local = (fields: Partial<StoredScreening> = {}): StoredScreening =>
  ({
    client_uuid: 'u1',
    sync_status: 'SYNCED',
    record_version: 2,
    record_status: 'COMPLETED',
    traveler_full_name: 'From Device',
    quick_symptoms_json: '["cardinal:cough"]',
    sync_attempt_count: 1,
    ...fields,
  }) as StoredScreening
const VOIDED = { record_status: 'VOIDED', void_reason: 'Captured twice' } as const

describe('a server item over a stored screening', () => {
  const CASES: [string, Partial<StoredScreening>, becomes: Partial<StoredScreening> | null][] = [
    ['as new as the item', { record_version: 3 }, null],
    ['that is damaged', { sync_status: 'FAILED', sync_attempt_count: 4 }, null],
    ['at rest', {}, { sync_status: 'SYNCED', traveler_full_name: 'From Server', symptoms_present: 1 }],
    [
      'that the engine has tried often',
      { sync_status: 'UNSYNCED', sync_attempt_count: 9 },
      { record_version: 3 },
    ],
    ['that waits to be sent', { sync_status: 'UNSYNCED' }, { sync_status: 'UNSYNCED' }],
    ['that failed before', { sync_status: 'FAILED' }, { sync_status: 'SYNCED' }],
    ['with an unsent void', { ...VOIDED, sync_status: 'UNSYNCED' }, { ...VOIDED, sync_status: 'UNSYNCED' }],
    ['with a void that failed', { ...VOIDED, sync_status: 'FAILED' }, { ...VOIDED, sync_status: 'FAILED' }],
    ['with a void that arrived', { ...VOIDED, sync_status: 'SYNCED' }, { record_status: 'COMPLETED' }],
  ]
  it.each(CASES)('%s', (_name, fields, becomes) => {
    const next = storedFromItem(item(), local(fields))
    if (becomes === null) expect(next).toBeNull()
    else expect(next).toMatchObject({ quick_symptoms_json: '["cardinal:cough"]', ...becomes })
  })

  it('shows the same in the list as it stores', () => {
    for (const [, fields, becomes] of CASES.filter(([, , becomes]) => becomes?.sync_status)) {
      const held = toRegisterEntry(local(fields))
      expect(entryFromServer(item(), held).sync_status).toBe(becomes!.sync_status)
    }
  })
})

it('stores an unknown screening whole, as a copy that is never sent back', () => {
  const stored = storedFromItem(
    item({ captured_at: '2026-03-01T10:00:00+03:00', traveler_direction: 'EXIT' }),
  )!
  expect(stored).toMatchObject({
    id: 7,
    server_id: 7,
    temperature_value: 0,
    symptoms_present: 1,
    referral_created: 0,
    captured_at: '2026-03-01 07:00:00',
    traveler_direction: 'EXIT',
    device_id: 'SERVER',
  })
  expect(isUpToDate(stored)).toBe(true)
})

describe('the detail answer', () => {
  it('is laid over the record, but for its key and what the answer leaves empty', () => {
    const answer = { ...item({ client_uuid: 'other' }), can_void: true, traveler_full_name: null, alert: {} }
    const next = storedFromDetail(answer, local())
    expect(next).toMatchObject({ client_uuid: 'u1', traveler_full_name: 'From Device', can_void: true })
    expect(next.symptoms_present).toBe(1)
    expect(next).not.toHaveProperty('alert')
  })

  it('changes nothing when the device has gone on', () => {
    const newer = local({ record_version: 4 })
    expect(storedFromDetail(item(), newer)).toBe(newer)
  })
})

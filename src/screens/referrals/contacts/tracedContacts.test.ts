import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { dbDelete, dbGet, dbGetAll, dbPut } from '@/db/operations'
import type { SecondaryCase } from '@/db/recordTypes'
import * as operations from '@/db/operations'
import {
  caseNamed,
  isIdentifying,
  isUnsaved,
  newRow,
  saveTracedContacts,
  type ContactValues,
} from './tracedContacts'

const STORE = 'traced_contacts'

beforeEach(() => {
  vi.stubGlobal('sessionStorage', { getItem: () => JSON.stringify({ id: 6, country_code: 'QL' }) })
})
afterEach(async () => {
  for (const { client_uuid } of await dbGetAll(STORE)) await dbDelete(STORE, client_uuid)
})

const rowWith = (values: Partial<ContactValues>) => {
  const row = newRow(1)
  Object.assign(row.values, values)
  return row
}

it.each([
  [{ sex: 'FEMALE', date_of_birth: '1988-07-02', notes: 'window seat', surname: ' ' }, false],
  [{ destination_district_id: 3 }, true],
  [{ phone: '+999 991' }, true],
] as const)('whether %j leads to a person: %s', (values, isEnough) => {
  expect(isIdentifying(rowWith(values).values)).toBe(isEnough)
})

it('saves who can be found, with the case, and says of each row what became of it', async () => {
  const rows = [
    rowWith({ surname: ' Okoro ', nationality_country_code: 'qt' }),
    rowWith({ seat_number: '14C' }),
  ]
  expect(await saveTracedContacts(rows, '315')).toEqual({ saved: 1, failed: 0 })
  expect(await dbGetAll(STORE)).toMatchObject([
    {
      client_uuid: rows[0]!.uuid,
      created_by_user_id: 6,
      secondary_screening_id: '315',
      surname: 'Okoro',
      first_names: null,
      nationality_country_code: 'QT',
      sync_status: 'UNSYNCED',
      record_version: 1,
    },
  ])
  expect(rows.map(({ status }) => status?.text)).toEqual([
    'Saved — queued for DRRT flag.',
    'Skipped — no identifying detail.',
  ])
})

it('saves a change above the version that is being uploaded', async () => {
  const row = rowWith({ surname: 'Okoro' })
  await saveTracedContacts([row], null)
  const stored = (await dbGet(STORE, row.uuid!))!
  await dbPut(STORE, { ...stored, record_version: 2, sync_attempt_count: 1 })
  row.values.surname = 'Okoro-Banda'
  await saveTracedContacts([row], null)
  expect(await dbGetAll(STORE)).toMatchObject([{ surname: 'Okoro-Banda', record_version: 3 }])
})

it('empties a saved contact whom its officer has emptied', async () => {
  const row = rowWith({ surname: 'Okoro', phone: '+999 991' })
  await saveTracedContacts([row], null)
  Object.assign(row.values, { surname: '', phone: '' })
  expect(isUnsaved(row)).toBe(true)
  await saveTracedContacts([row], null)
  expect(await dbGetAll(STORE)).toMatchObject([{ surname: null, phone: null, sync_status: 'UNSYNCED' }])
  expect([isUnsaved(row), row.status?.text]).toEqual([false, 'Skipped — no identifying detail.'])
})

it('keeps a row that could not be stored, to be saved under the same id', async () => {
  const row = rowWith({ surname: 'Okoro' })
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const full = vi.spyOn(operations, 'inTransaction').mockRejectedValueOnce(new Error('Disk full'))
  expect(await saveTracedContacts([row], null)).toEqual({ saved: 0, failed: 1 })
  expect(full).toHaveBeenCalled()
  expect(isUnsaved(row)).toBe(true)
  const { uuid } = row
  await saveTracedContacts([row], null)
  expect([isUnsaved(row), (await dbGetAll(STORE)).map(({ client_uuid }) => client_uuid)]).toEqual([
    false,
    [uuid],
  ])
})

it('ties contacts to a case by its own name, where the address came with a number', async () => {
  await dbPut('secondary_screenings', { client_uuid: 'held-here' } as SecondaryCase)
  const answerWith = (client_uuid: string) =>
    vi.stubGlobal('fetch', async () => Response.json({ success: true, data: { id: 42, client_uuid } }))
  answerWith('held-here')
  expect(await caseNamed('42')).toBe('held-here')
  // A case that only the server holds could not be found by its name when the contact is sent.
  answerWith('elsewhere')
  expect([await caseNamed('42'), await caseNamed('held-here')]).toEqual(['42', 'held-here'])
})

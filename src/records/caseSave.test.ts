import { beforeEach, expect, it, vi } from 'vitest'
import { makeRecordEnvelope } from '@/db/envelope'
import { dbGet, dbGetByIndex, dbPut } from '@/db/operations'
import type { CaseAlert, CaseSymptom, ReferralNotification, SecondaryCase } from '@/db/recordTypes'
import { openCaseOn, saveCase } from './caseSave'

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
})

const newCase = (fields: Partial<SecondaryCase> = {}) =>
  makeRecordEnvelope(null, { case_status: 'IN_PROGRESS', notification_id: 'r', ...fields }) as SecondaryCase

const newAlert = (secondary_screening_id: unknown, fields: object = {}) =>
  makeRecordEnvelope(null, { secondary_screening_id, alert_code: 'VHF', ...fields }) as CaseAlert

it('keeps what others wrote to the case meanwhile, and goes above their version', async () => {
  const held = newCase()
  await dbPut('secondary_screenings', {
    ...held,
    record_version: 7,
    id: 12,
    traveler_full_name: 'Jane Doe',
    sync_status: 'FAILED',
    _4xx_streak: 2,
    form_draft: { 1: { to: 'of a colleague' } },
  })
  const form_draft = { 2: { to: 'of this officer' } }
  const { record } = await saveCase({ held, fields: { temperature_value: 38, form_draft } })
  expect(Object.keys(record.form_draft!)).toEqual(['1', '2'])
  expect(record).toMatchObject({ record_version: 8, id: 12, traveler_full_name: 'Jane Doe' })
  expect(record).toMatchObject({ temperature_value: 38, sync_status: 'UNSYNCED', _4xx_streak: 0 })
  expect(await dbGet('secondary_screenings', held.client_uuid)).toEqual(record)
})

it('stores a case, its lists, its referral and its alert together or not at all', async () => {
  const held = newCase()
  await dbPut('secondary_screenings', held)
  const symptom = { symptom_code: 'fever', is_present: 1 } as CaseSymptom
  const save = {
    held,
    fields: { case_status: 'DISPOSITIONED' as const },
    // A row without its key can't be stored.
    lists: { symptoms: [symptom] },
    referral: { held: { client_uuid: 'r' } as ReferralNotification, fields: { status: 'CLOSED' as const } },
    alert: newAlert(held.client_uuid),
  }
  await expect(saveCase(save)).rejects.toThrow()
  expect(await dbGet('secondary_screenings', held.client_uuid)).toEqual(held)
  expect(await dbGet('notifications', 'r')).toBeNull()

  const transactions = vi.spyOn(IDBDatabase.prototype, 'transaction')
  await saveCase({
    ...save,
    lists: { symptoms: Array.from({ length: 300 }, (_, at) => ({ ...symptom, client_uuid: `s${at}` })) },
  })
  expect(transactions).toHaveBeenCalledTimes(1)
  expect(transactions.mock.lastCall).toContainEqual({ durability: 'strict' })
  expect(await dbGetByIndex('secondary_symptoms', 'secondary_screening_id', held.client_uuid)).toHaveLength(
    300,
  )
  expect(await dbGet('notifications', 'r')).toMatchObject({ status: 'CLOSED' })
})

it.each([
  ['raised here', (held: SecondaryCase) => newAlert(held.client_uuid), false],
  ["a stranger's, whose case has the same number", () => newAlert(12), true],
  ['deleted since', (held) => newAlert(held.client_uuid, { deleted_at: '2026-03-01 10:00:00' }), true],
])('gives a case one alert: beside one %s', async (_name, other, isRaised) => {
  const held = newCase({ id: 12, notification_id: null })
  const present = other(held)
  await dbPut('alerts', present)
  const { alert } = await saveCase({ held, fields: {}, alert: newAlert(held.client_uuid) })
  expect(alert !== null).toBe(isRaised)
  await dbPut('alerts', { ...present, secondary_screening_id: 'gone' })
})

it('gives a referral one case, however many open it at once', async () => {
  const referral = { client_uuid: 'one', primary_screening_id: 's1', status: 'OPEN' } as ReferralNotification
  const change = { held: referral, fields: { status: 'IN_PROGRESS' as const } }
  const opened = await Promise.all([1, 2].map(() => openCaseOn(change, newCase({ notification_id: 'one' }))))
  expect(opened.map(({ isNew }) => isNew)).toEqual([true, false])
  expect(opened[1]!.record).toEqual(opened[0]!.record)
  // A copy from the server names the screening.
  await dbPut('secondary_screenings', newCase({ notification_id: null, primary_screening_id: 's2' }))
  const other = { ...referral, client_uuid: 'other', primary_screening_id: 's2' }
  expect(await openCaseOn({ ...change, held: other }, newCase())).toMatchObject({ isNew: false })
})

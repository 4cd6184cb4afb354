import { expect, it } from 'vitest'
import { dbGetAll, dbPut } from '@/db/operations'
import type { ReferralNotification } from '@/db/recordTypes'
import type { StoredScreening } from '@/records/screeningCopy'
import { takeAnswer } from './recordDetail'

const NOTIFICATION = {
  client_uuid: 'n1',
  status: 'IN_PROGRESS',
  priority: 'HIGH',
  opened_at: '2026-03-01 10:00:00',
}

it('makes no referral of the few fields that an answer carries', async () => {
  await takeAnswer('u1', { notification: NOTIFICATION })
  expect(await dbGetAll('notifications')).toEqual([])
})

it.each([
  ['OPEN', 'IN_PROGRESS'],
  ['CLOSED', 'CLOSED'],
])('moves a stored referral on from %s to %s, never back', async (status, becomes) => {
  const stored = { client_uuid: 'n1', status, reason_text: 'Fever' } as ReferralNotification
  await dbPut('notifications', stored)
  await takeAnswer('u1', { notification: NOTIFICATION })
  expect(await dbGetAll('notifications')).toMatchObject([{ status: becomes, reason_text: 'Fever' }])
})

it('shows an unsent record as this device has it, with what only the server knows beside it', async () => {
  const record = { client_uuid: 'u1', id: 7, sync_status: 'UNSYNCED', gender: 'MALE' } as StoredScreening
  await dbPut('primary_screenings', record)
  const shown = await takeAnswer('u1', { record_version: 5, gender: 'FEMALE', notification: NOTIFICATION })
  expect(shown).toMatchObject({ gender: 'MALE', sync_status: 'UNSYNCED', notification: NOTIFICATION })
})

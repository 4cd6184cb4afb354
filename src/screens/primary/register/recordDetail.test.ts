import { expect, it } from 'vitest'
import { dbGetAll, dbPut } from '@/db/operations'
import type { ReferralNotification, SecondaryCase } from '@/db/recordTypes'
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

it('leaves a referral open whose traveller is being examined here', async () => {
  const examined = {
    client_uuid: 'c1',
    notification_id: 'n1',
    case_status: 'IN_PROGRESS',
    saved_by_user_ids: [6],
  }
  await dbPut('notifications', { client_uuid: 'n1', status: 'IN_PROGRESS' } as ReferralNotification)
  await dbPut('secondary_screenings', examined as SecondaryCase)
  await takeAnswer('u1', { notification: { ...NOTIFICATION, status: 'CLOSED' } })
  expect(await dbGetAll('notifications')).toMatchObject([{ status: 'IN_PROGRESS' }])
})

it('shows an unsent record as this device has it, with what only the server knows beside it', async () => {
  const record = { client_uuid: 'u1', id: 7, sync_status: 'UNSYNCED', gender: 'MALE' } as StoredScreening
  await dbPut('primary_screenings', record)
  const shown = await takeAnswer('u1', { record_version: 5, gender: 'FEMALE', notification: NOTIFICATION })
  expect(shown).toMatchObject({ gender: 'MALE', sync_status: 'UNSYNCED', notification: NOTIFICATION })
})

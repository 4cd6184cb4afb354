import { expect, it } from 'vitest'
import { dbGet, dbPut } from '@/db/operations'
import type { SecondaryCase } from '@/db/recordTypes'
import { captureScreening } from './primaryScreening'
import { removeScreening } from './screeningRemoval'

it.each([false, true])(
  'takes the referral along, unless the traveller is examined: %s',
  async (isExamined) => {
    const { screening, referral } = await captureScreening(
      { id: 5 },
      {
        direction: 'ENTRY',
        gender: 'FEMALE',
        temperature: '39',
        symptomsPresent: true,
        name: 'Jane',
        signs: [],
      },
    )
    const { client_uuid } = screening
    await dbPut('primary_screenings', { ...screening, sync_status: 'FAILED', sync_attempt_count: 4 })
    if (isExamined)
      await dbPut('secondary_screenings', {
        client_uuid: 'case',
        notification_id: 'from elsewhere',
        primary_screening_id: client_uuid,
      } as SecondaryCase)
    expect(await removeScreening(client_uuid)).toBe(!isExamined)
    const left = [
      await dbGet('primary_screenings', client_uuid),
      await dbGet('notifications', referral!.client_uuid),
    ]
    if (isExamined)
      expect(left).toMatchObject([{ sync_status: 'UNSYNCED', sync_attempt_count: 0 }, { status: 'OPEN' }])
    else expect(left).toEqual([null, null])
  },
)

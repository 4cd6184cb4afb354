/*
 * Checks the totals of loadMyActivity against screenings stored through the real database
 * operations, with one row for each rule of counting.
 */
import { expect, it } from 'vitest'
import { dbPut } from '@/db/operations'
import type { PrimaryScreening } from '@/db/recordTypes'
import { loadMyActivity } from './myActivity'

it('counts what the officer screened on this phone and elsewhere, without what was voided', async () => {
  const sick = { symptoms_present: 1, referral_created: 1 }
  // Four rows count for officer 7. The first two share a day, the third opens a second one, and
  // the fourth has no time and so adds no day. The last belongs to officer 8, whose
  // created_by_user_id outranks the other field.
  const screenings = [
    { created_by_user_id: 7, captured_at: '2026-03-01 23:50:00', ...sick },
    { captured_by_user_id: 7, captured_at: '2026-03-01 10:00:00' },
    { created_by_user_id: 7, captured_at: '2026-03-02 00:10:00', symptoms_present: 1 },
    { created_by_user_id: 7, captured_at: null },
    { created_by_user_id: 7, captured_at: '2026-03-03 10:00:00', record_status: 'VOIDED', ...sick },
    { created_by_user_id: 7, captured_at: '2026-03-04 10:00:00', deleted_at: '2026-03-05 10:00:00' },
    { created_by_user_id: 8, captured_by_user_id: 7, captured_at: '2026-03-06 10:00:00' },
  ]
  // The spread comes last so that a row's own VOIDED replaces COMPLETED.
  for (const [at, screening] of screenings.entries())
    await dbPut('primary_screenings', {
      client_uuid: `s${at}`,
      record_status: 'COMPLETED',
      ...screening,
    } as PrimaryScreening)

  expect(await loadMyActivity(7)).toEqual({
    screenings_total: 4,
    symptomatic: 2,
    referrals: 1,
    active_days: 2,
  })
})

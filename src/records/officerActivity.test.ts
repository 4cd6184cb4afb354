// @vitest-environment happy-dom
import { expect, it, vi } from 'vitest'
import { dbPut } from '@/db/operations'
import type { PrimaryScreening } from '@/db/recordTypes'
import { nowTimestamp } from '@/core/recordTime'
import { countActivityAhead, showActivityOf, type OfficerActivity } from './officerActivity'
import { voidScreening } from './primaryScreening'

/** All that the officer gets to see, one after the other. */
async function shownTo(officer: number): Promise<OfficerActivity[]> {
  const shown: OfficerActivity[] = []
  await showActivityOf(officer, (activity) => shown.push(activity))
  return shown
}

it('counts what the officer screened on this phone and elsewhere, without what was voided', async () => {
  const sick = { symptoms_present: 1, referral_created: 1 }
  const screenings = [
    { created_by_user_id: 7, captured_at: '2026-03-01 23:50:00', ...sick },
    { captured_by_user_id: 7, captured_at: '2026-03-01 10:00:00' },
    { created_by_user_id: 7, captured_at: '2026-03-02 00:10:00', symptoms_present: 1 },
    { created_by_user_id: 7, captured_at: null },
    { created_by_user_id: 7, captured_at: '2026-03-03 10:00:00', record_status: 'VOIDED', ...sick },
    { created_by_user_id: 7, captured_at: '2026-03-04 10:00:00', deleted_at: '2026-03-05 10:00:00' },
    { created_by_user_id: 8, captured_by_user_id: 7, captured_at: '2026-03-06 10:00:00' },
  ]
  for (const [at, screening] of screenings.entries())
    await dbPut('primary_screenings', {
      client_uuid: `s${at}`,
      record_status: 'COMPLETED',
      ...screening,
    } as PrimaryScreening)

  const figures = { screenings_total: 4, symptomatic: 2, referrals: 1, active_days: 2 }
  expect(await shownTo(7)).toEqual([figures])

  // From now on only the latest days are read.
  await dbPut('primary_screenings', {
    client_uuid: 'today',
    created_by_user_id: 7,
    captured_at: nowTimestamp(),
  } as PrimaryScreening)
  const more = { ...figures, screenings_total: 5, active_days: 3 }
  expect(await shownTo(7)).toEqual([more])
  expect((await shownTo(8))[0]).toMatchObject({ screenings_total: 1 })

  await voidScreening('s2', 'Entered twice by mistake')
  const fewer = { ...more, screenings_total: 4, symptomatic: 1, active_days: 2 }
  expect(await shownTo(7)).toEqual([more, fewer])
  expect(await shownTo(7)).toEqual([fewer])

  // Weeks later those days have joined the others.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 6 * 86_400_000 })
  await countActivityAhead()
  expect(await shownTo(7)).toEqual([fewer])
  vi.useRealTimers()
})

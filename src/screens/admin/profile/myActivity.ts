/*
 * Adds up one officer's screenings by walking the whole local store page by page, so that only one
 * page of records is held at a time. Totals and the set of days grow across the pages and are
 * joined at the end.
 */
import { isFlagSet } from '@/core/text'
import { dbGetAfter } from '@/db/operations'
import type { PrimaryScreening } from '@/db/recordTypes'
import { STORES } from '@/db/schema'

export interface MyActivity {
  screenings_total: number
  symptomatic: number
  referrals: number
  active_days: number
}

type Counted = PrimaryScreening & { captured_by_user_id?: number | null }

const READ_AT_ONCE = 500

/** Screenings made on this phone name their officer in one field, copies from the server in another. */
const officerOf = (screening: Counted) => screening.created_by_user_id || screening.captured_by_user_id

/** What an officer has screened, as far as this device knows. */
export async function loadMyActivity(userId: number): Promise<MyActivity> {
  const counts = { screenings_total: 0, symptomatic: 0, referrals: 0 }
  const days = new Set<string>()
  let last: IDBValidKey | null = null
  do {
    // The type is written out because page depends on last and last on page, a circle that
    // TypeScript can't infer.
    const page: Awaited<ReturnType<typeof dbGetAfter<typeof STORES.PRIMARY_SCREENINGS>>> = await dbGetAfter(
      STORES.PRIMARY_SCREENINGS,
      last,
      READ_AT_ONCE,
    )
    for (const screening of page.records) {
      // Both sides become numbers, so an id kept as "7" still equals 7.
      if (Number(officerOf(screening)) !== Number(userId)) continue
      if (screening.deleted_at || screening.record_status === 'VOIDED') continue
      counts.screenings_total += 1
      if (isFlagSet(screening.symptoms_present)) counts.symptomatic += 1
      if (isFlagSet(screening.referral_created)) counts.referrals += 1
      // The first ten characters are the date, so two screenings of one day enter the set once.
      if (screening.captured_at) days.add(screening.captured_at.slice(0, 10))
    }
    // The next page starts after this key; null ends the loop.
    last = page.last
  } while (last !== null)
  return { ...counts, active_days: days.size }
}

import { DAY_MS } from '@/core/durations'
import { toRecordTime } from '@/core/recordTime'
import { readJson, writeJson } from '@/core/storage'
import { isFlagSet } from '@/core/text'
import { dbCount, dbGetByIndex } from '@/db/operations'
import { readThrough } from '@/db/readThrough'
import type { PrimaryScreening } from '@/db/recordTypes'
import { STORES } from '@/db/schema'

/*
 * What each officer has screened, as far as this device knows. A year of screenings takes an old phone many
 * seconds to read, so the sums of all but the latest days are kept.
 */

export interface OfficerActivity {
  screenings_total: number
  symptomatic: number
  referrals: number
  active_days: number
}
type Sums = Readonly<Record<string, OfficerActivity>>

interface Kept {
  /** The first day that is not in the sums. */
  until: string
  /** How many records they were counted from. */
  records: number
  countedAt: number
  officers: Sums
}

const KEPT_KEY = 'officer_activity_v1'
const READ_AFRESH_DAYS = 3
/** What other devices have changed since is found then at the latest. */
const RECOUNT_AFTER_MS = 7 * DAY_MS

const readKept = () => readJson<Kept | null>(KEPT_KEY)
const firstRecentDay = () => toRecordTime(new Date(Date.now() - READ_AFRESH_DAYS * DAY_MS)).slice(0, 10)

type Counted = PrimaryScreening & { captured_by_user_id?: number | null }
const NONE: OfficerActivity = { screenings_total: 0, symptomatic: 0, referrals: 0, active_days: 0 }

function createTally() {
  const officers: Record<string, OfficerActivity> = {}
  const days = new Set<string>()
  const tally = {
    officers,
    records: 0,
    add(screening: Counted): void {
      tally.records += 1
      // Screenings made on this phone name their officer in one field, copies from the server in another.
      const officer = screening.created_by_user_id || screening.captured_by_user_id
      if (!officer || screening.deleted_at || screening.record_status === 'VOIDED') return
      const sums = (officers[officer] ??= { ...NONE })
      sums.screenings_total += 1
      if (isFlagSet(screening.symptoms_present)) sums.symptomatic += 1
      if (isFlagSet(screening.referral_created)) sums.referrals += 1
      const day = screening.captured_at && `${officer} ${screening.captured_at.slice(0, 10)}`
      if (!day || days.has(day)) return
      days.add(day)
      sums.active_days += 1
    },
  }
  return tally
}

/** The sums of two stretches of days that share none. */
const together = (one: OfficerActivity = NONE, other: OfficerActivity = NONE): OfficerActivity => ({
  screenings_total: one.screenings_total + other.screenings_total,
  symptomatic: one.symptomatic + other.symptomatic,
  referrals: one.referrals + other.referrals,
  active_days: one.active_days + other.active_days,
})

async function countAll(patiently: boolean): Promise<Kept> {
  const until = firstRecentDay()
  const tally = createTally()
  const add = (screening: Counted) => {
    if (!(screening.captured_at >= until)) tally.add(screening)
  }
  await readThrough(STORES.PRIMARY_SCREENINGS, add, { patiently })
  const kept = { until, records: tally.records, countedAt: Date.now(), officers: tally.officers }
  writeJson(KEPT_KEY, kept)
  return kept
}

/** The kept sums, with the days that are recent no longer; those that still are come beside them. */
async function countRecent(kept: Kept) {
  const from = IDBKeyRange.lowerBound(kept.until)
  const screenings = await dbGetByIndex(STORES.PRIMARY_SCREENINGS, 'captured_at', from)
  const until = firstRecentDay()
  const [passed, recent] = [createTally(), createTally()]
  for (const screening of screenings) (screening.captured_at < until ? passed : recent).add(screening)
  if (until <= kept.until) return { kept, recent }
  const officers = Object.fromEntries(
    Object.keys({ ...kept.officers, ...passed.officers }).map((officer) => [
      officer,
      together(kept.officers[officer], passed.officers[officer]),
    ]),
  )
  const next = { ...kept, until, records: kept.records + passed.records, officers }
  writeJson(KEPT_KEY, next)
  return { kept: next, recent }
}

/** Shows an officer's figures; once more where the kept sums turn out to be old. */
export async function showActivityOf(
  userId: number,
  show: (activity: OfficerActivity) => void,
): Promise<void> {
  const counted = await countRecent(readKept() ?? (await countAll(false)))
  const recent = counted.recent.officers[userId]
  show(together(counted.kept.officers[userId], recent))

  const { records, countedAt } = counted.kept
  const older = (await dbCount(STORES.PRIMARY_SCREENINGS)) - counted.recent.records
  if (older === records && Math.abs(Date.now() - countedAt) < RECOUNT_AFTER_MS) return
  const { kept, recent: latest } = await countRecent(await countAll(true))
  show(together(kept.officers[userId], latest.officers[userId]))
}

/** Done in idle moments, so that nobody waits for it. */
export async function countActivityAhead(): Promise<void> {
  await countRecent(readKept() ?? (await countAll(true)))
}

/** A screening of the days whose sums are kept was voided here. */
export function doubtActivity({ captured_at }: Pick<PrimaryScreening, 'captured_at'>): void {
  const kept = readKept()
  if (kept && !(captured_at >= kept.until)) writeJson(KEPT_KEY, { ...kept, countedAt: 0 })
}

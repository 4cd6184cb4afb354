import { keepFinding } from '@/db/findings'
import { dbCount, dbCountByIndex, dbGetByIndex } from '@/db/operations'
import type { PrimaryScreening } from '@/db/recordTypes'
import { STORES } from '@/db/schema'

export interface CaptureFigures {
  today: number
  symptomatic: number
  synced: number
  /** Of every day, void ones too: whatever still has to reach the server. */
  pending: number
  queue: number
}

export const NO_FIGURES: CaptureFigures = { today: 0, symptomatic: 0, synced: 0, pending: 0, queue: 0 }

/** The key range of times on these UTC days. */
export const daysRange = (first: string, last = first): IDBKeyRange =>
  IDBKeyRange.bound(first, `${last}\uffff`)

const keepDay = (day: string) =>
  keepFinding(
    STORES.PRIMARY_SCREENINGS,
    (screening: PrimaryScreening) =>
      screening.captured_at?.startsWith(day) && screening.record_status !== 'VOIDED'
        ? {
            poe: screening.poe_code,
            isSymptomatic: screening.symptoms_present === 1,
            isSynced: screening.sync_status === 'SYNCED',
          }
        : null,
    { index: 'captured_at', ranges: [daysRange(day)] },
  )

let kept: { day: string; find: ReturnType<typeof keepDay> } | null = null

function screeningsOf(day: string) {
  if (kept?.day !== day) {
    kept?.find.stop()
    kept = { day, find: keepDay(day) }
  }
  return kept.find()
}

const openReferrals = keepFinding(
  STORES.NOTIFICATIONS,
  (referral) => (referral.status === 'OPEN' && !referral.deleted_at ? referral.poe_code : null),
  { index: 'status', ranges: ['OPEN'] },
)

async function countPending(poe: string): Promise<number> {
  const store = STORES.PRIMARY_SCREENINGS
  const states = ['UNSYNCED', 'FAILED']
  const [all, own] = await Promise.all([dbCount(store), dbCountByIndex(store, 'poe_code', poe)])
  const counts = await Promise.all(
    states.map(async (state) =>
      all === own
        ? dbCountByIndex(store, 'sync_status', state)
        : (await dbGetByIndex(store, 'sync_status', state)).filter(({ poe_code }) => poe_code === poe).length,
    ),
  )
  return counts.reduce((sum, count) => sum + count, 0)
}

/** The figures of a point of entry; `day` is the UTC date that counts as today. */
export async function readFigures(poe: string, day: string): Promise<CaptureFigures> {
  const [screenings, referrals, pending] = await Promise.all([
    screeningsOf(day),
    openReferrals(),
    countPending(poe),
  ])
  const own = [...screenings.found.values()].filter((screening) => screening.poe === poe)
  return {
    today: own.length,
    symptomatic: own.filter(({ isSymptomatic }) => isSymptomatic).length,
    synced: own.filter(({ isSynced }) => isSynced).length,
    pending,
    queue: [...referrals.found.values()].filter((each) => each === poe).length,
  }
}

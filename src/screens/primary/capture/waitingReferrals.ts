import { dbGetByIndex, dbGetMany } from '@/db/operations'
import type { PrimaryScreening, ReferralNotification } from '@/db/recordTypes'
import { STORES } from '@/db/schema'
import { poeAliases } from '@/frames/referrals/queueScope'
import { urgencyRank } from '@/records/referralOrder'

interface Traveller {
  traveler_full_name?: string | null
  traveler_direction?: string | null
  gender?: string | null
  temperature_value?: number | null
  temperature_unit?: string | null
  quick_symptoms_json?: string | null
}

export interface QueuedReferral {
  referral: ReferralNotification
  /** As the screening tells it when this device has that, else as the referral does. */
  traveller: Traveller
}

/** The most urgent first, then the latest. */
function inOrder(one: ReferralNotification, other: ReferralNotification): number {
  const urgency = urgencyRank(one.priority) - urgencyRank(other.priority)
  if (urgency) return urgency
  const [earlier, later] = [other.created_at ?? '', one.created_at ?? '']
  return earlier === later ? 0 : earlier > later ? 1 : -1
}

/** A referral that came from the server may name its screening by the server's id. */
async function screeningsByName(
  names: readonly string[],
  poe: string,
): Promise<Map<string, PrimaryScreening>> {
  const screenings = await dbGetMany(STORES.PRIMARY_SCREENINGS, names)
  const found = new Map<string, PrimaryScreening>()
  names.forEach((name, at) => screenings[at] && found.set(name, screenings[at]))
  if (names.some((name) => name && !found.has(name))) {
    const symptomatic = await dbGetByIndex(STORES.PRIMARY_SCREENINGS, 'symptoms_present', 1)
    for (const screening of symptomatic)
      if (screening.id && screening.poe_code === poe) found.set(String(screening.id), screening)
  }
  return found
}

/** The head of a point of entry's queue, and how many referrals it holds in all. */
export async function readReferralQueue(
  poe: string,
  status: 'OPEN' | 'ALL',
  limit: number,
): Promise<{ total: number; queue: QueuedReferral[] }> {
  const aliases = poeAliases(poe)
  const referrals =
    status === 'OPEN'
      ? await dbGetByIndex(STORES.NOTIFICATIONS, 'status', 'OPEN')
      : await Promise.all(aliases.map((name) => dbGetByIndex(STORES.NOTIFICATIONS, 'poe_code', name)))
  const own = referrals
    .flat()
    .filter(({ poe_code, deleted_at }) => aliases.includes(poe_code!) && !deleted_at)
  const head = own.sort(inOrder).slice(0, limit)
  const names = head.map(({ primary_screening_id }) => String(primary_screening_id ?? ''))
  const screenings = await screeningsByName(names, poe)
  const queue = head.map((referral, at) => ({ referral, traveller: screenings.get(names[at]!) ?? referral }))
  return { total: own.length, queue }
}

import { keepFinding } from '@/db/findings'
import { dbGetByIndex } from '@/db/operations'
import type { ReferralNotification, SecondaryCase } from '@/db/recordTypes'
import { STORES } from '@/db/schema'
import { serverIdOf } from '@/db/serverCopy'

export type ReferralName = Pick<ReferralNotification, 'client_uuid' | 'id' | 'server_id'>

/** All values under which a case may name its referral. Copies from the server carry the server's number. */
export const namesOfReferral = ({ client_uuid, id, server_id }: ReferralName): (string | number)[] => {
  const names = [client_uuid, id, server_id].filter((name) => name != null && name !== '')
  // An index tells 7 from "7".
  const forms = names.flatMap((name) => (/^\d+$/.test(String(name)) ? [Number(name), String(name)] : [name]))
  return [...new Set(forms as (string | number)[])]
}

/** The cases opened on a referral, deleted ones too, each once. What can't be read counts as none. */
export async function casesOfReferral(referral: ReferralName): Promise<SecondaryCase[]> {
  const found = await Promise.all(
    namesOfReferral(referral).map((name) =>
      dbGetByIndex(STORES.SECONDARY_SCREENINGS, 'notification_id', name).catch(() => []),
    ),
  )
  return [...new Map(found.flat().map((each) => [each.client_uuid, each])).values()]
}

const numbered = keepFinding(STORES.NOTIFICATIONS, (referral) => {
  const number = serverIdOf(referral)
  return number === null
    ? null
    : { number: String(number), screening: referral.primary_uuid ?? referral.primary_screening_id }
})

/** A referral of this device, and the screening that it came from. */
export interface KnownReferral {
  uuid: string
  screening: string | null
}

/** The device's referrals by the server's numbers; none where they can't be read. */
export async function knownReferrals(): Promise<ReadonlyMap<string, KnownReferral>> {
  const { found } = await numbered().catch(() => ({ found: new Map<IDBValidKey, never>() }))
  return new Map(
    [...found].map(([uuid, { number, screening }]) => [number, { uuid: String(uuid), screening }]),
  )
}

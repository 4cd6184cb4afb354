import type { ScopeCodes } from '@/db/recordTypes'
import { seenBy } from './scope'
import { readSignedInUser } from './session'

const known = new Map<string, ScopeCodes>()
let latest: ScopeCodes | null = null

const isOf = (place: ScopeCodes, record: Partial<ScopeCodes>): boolean =>
  place.poe_code === record.poe_code &&
  place.district_code === record.district_code &&
  place.pheoc_code === record.pheoc_code &&
  place.province_code === record.province_code &&
  place.country_code === record.country_code

/** One object for all records of a place, so that whoever keeps thousands of them asks about each place once. */
export function placeOf(record: Partial<ScopeCodes>): ScopeCodes {
  // Most follow one of the same place.
  if (latest && isOf(latest, record)) return latest
  const { country_code = null, province_code = null, pheoc_code = null } = record
  const { district_code = null, poe_code = null } = record
  const codes = { country_code, province_code, pheoc_code, district_code, poe_code }
  const name = Object.values(codes).join('|')
  latest = known.get(name) ?? codes
  known.set(name, latest)
  return latest
}

/** Those in which a user sees the records. */
export const placesOfUser = (user = readSignedInUser()): ReadonlySet<ScopeCodes> =>
  new Set([...known.values()].filter(seenBy(user)))

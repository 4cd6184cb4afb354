import type { ScopeCodes } from '@/db/recordTypes'
import { isInUserScope } from './scope'
import { readSignedInUser } from './session'

const known = new Map<string, ScopeCodes>()

/** One object for all records of a place, so that whoever keeps thousands of them asks about each place once. */
export function placeOf(record: Partial<ScopeCodes>): ScopeCodes {
  const { country_code = null, province_code = null, pheoc_code = null } = record
  const { district_code = null, poe_code = null } = record
  const name = [country_code, province_code, pheoc_code, district_code, poe_code].join('|')
  const place = known.get(name)
  if (place) return place
  const codes = { country_code, province_code, pheoc_code, district_code, poe_code }
  known.set(name, codes)
  return codes
}

/** Those in which a user sees the records. */
export const placesOfUser = (user = readSignedInUser()): ReadonlySet<ScopeCodes> =>
  new Set([...known.values()].filter((place) => isInUserScope(place, user)))

import type { ScopeCodes } from '@/db/recordTypes'
import type { Database } from '../store/database'
import { findPoe } from './geography'
import { NO_CODES } from './scope'

/** The geographic codes of a point of entry; none for an unknown one. */
export function codesOfPoe(database: Database, poeCode: string | null): ScopeCodes {
  const poe = findPoe(database, poeCode)
  if (!poe) return NO_CODES
  return {
    country_code: poe.country,
    province_code: poe.admin_level_1,
    pheoc_code: poe.regional_cluster_or_rpheoc,
    district_code: poe.district,
    poe_code: poe.poe_code,
  }
}

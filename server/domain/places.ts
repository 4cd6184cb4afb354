import type { ScopeCodes } from '@/db/recordTypes'
import { BUILTIN_POE_BUNDLE } from '@/services/poe/builtinBundle'
import { NO_CODES } from './scope'

/** The geographic codes of a point of entry; none for an unknown one. */
export function codesOfPoe(poeCode: string | null): ScopeCodes {
  const poe = BUILTIN_POE_BUNDLE.poes.find((entry) => entry.poe_code === poeCode)
  if (!poe) return NO_CODES
  return {
    country_code: poe.country,
    province_code: poe.admin_level_1,
    pheoc_code: poe.regional_cluster_or_rpheoc,
    district_code: poe.district,
    poe_code: poe.poe_code,
  }
}

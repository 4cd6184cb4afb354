import { readSignedInUser } from '@/access/session'
import { findPoe } from '@/services/poe/poeNames'
import type { CaseFormState } from '../caseFormState'

/** Travellers mostly stay in the district where they enter. */
export function defaultDestinationDistrict(state: CaseFormState): void {
  const { profile, notification, primaryScreening } = state
  if (profile.destination_district_code) return
  const poe = readSignedInUser().poe_code || notification?.poe_code || primaryScreening?.poe_code
  const district = findPoe(poe)?.district
  if (!district) return
  profile.destination_district_code = district
  state.destinationAutoFilled = true
}

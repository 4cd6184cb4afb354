import { readSignedInUser } from '@/access/session'
import type { CaseFormState } from '../caseFormState'

/** Travellers mostly stay in the district where they enter. */
export function defaultDestinationDistrict(state: CaseFormState): void {
  const { profile, notification, primaryScreening } = state
  if (profile.destination_district_code) return
  const poe = readSignedInUser().poe_code || notification?.poe_code || primaryScreening?.poe_code
  if (!poe) return
  const entry = globalThis.POE_MAIN?.poes.find(
    ({ poe_code, id, poe_name }) => poe_code === poe || String(id) === poe || poe_name === poe,
  )
  if (!entry?.district) return
  profile.destination_district_code = entry.district
  state.destinationAutoFilled = true
}

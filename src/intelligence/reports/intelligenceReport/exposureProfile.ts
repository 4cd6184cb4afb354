/*
 * Lists the exposures that the officer confirmed, with fixed text on how they feed the score. It
 * reads only the report context, not the engine result, so no points are computed or checked here.
 */
import { TRAVEL_MEDICINE_NETWORK } from '../references'
import type { SectionBuilder } from './auditedCase'

export const exposureProfile: SectionBuilder = ({ context }) => {
  const confirmed = context.exposures_yes ?? []
  // Without a confirmed exposure the section is left out of the report.
  if (confirmed.length === 0) return null
  return {
    id: 'exposure_profile',
    title: '☢ CONFIRMED EXPOSURE RISK PROFILE',
    level: confirmed.length >= 2 ? 'high' : 'medium',
    body: `${confirmed.length} high-risk exposure(s) were confirmed YES by the officer. The exposure weights come from data of the ${TRAVEL_MEDICINE_NETWORK} and WHO outbreak investigation reports, calibrated for travellers at Points of Entry.`,
    bullets: [
      ...confirmed.map(
        (exposure) =>
          `• ${exposure} — Translated to engine signal codes by the exposure catalogue's mapToEngineCodes and applied to all relevant disease exposure weights of the scoring matrix.`,
      ),
      '',
      'ENGINE CODE TRANSLATION: The exposure catalogue (exposures v2.0.0) maps each WHO-aligned exposure category to between 1 and 4 engine code keys, so that one officer answer activates several related signals at once. For example, YES to contact with a dead body activates contact_dead_body, funeral_or_burial_exposure and contact_body_fluids: the three highest-weighted VHF exposure signals of the engine.',
    ],
  }
}

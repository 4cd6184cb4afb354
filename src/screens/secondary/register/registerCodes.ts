import type { ScoredCase } from './clinicalPicture'
import { LEGACY_DISPOSITION_MAP } from '@/records/caseOutcome'
import { LEGACY_SYNDROME_MAP } from '@/records/caseSyndromes'

/*
 * Filters, score and pattern alerts speak the short codes of older cases; the case form writes longer ones.
 */

/** The short code of a syndrome; those that have none are "OTHER". */
const SHORT_SYNDROMES: ReadonlyMap<string, string> = new Map(
  Object.entries(LEGACY_SYNDROME_MAP)
    .filter(([, current]) => current !== 'ACUTE_FEBRILE_ILLNESS')
    .map(([short, current]) => [current, short]),
)

export function shortSyndrome(code: string | null | undefined): string | null {
  if (!code) return null
  return Object.hasOwn(LEGACY_SYNDROME_MAP, code) ? code : (SHORT_SYNDROMES.get(code) ?? 'OTHER')
}

/** Whether a case ended as a filter says, in its old code or in today's. */
export const hasDisposition = (code: string | null, filter: string): boolean =>
  code === filter || code === LEGACY_DISPOSITION_MAP[filter]

const SHORT_EXPOSURES: Readonly<Record<string, string>> = {
  CONTACT_PERSON_INFECTIOUS: 'KNOWN_CASE_CONTACT',
  CONTACT_BODY_FLUIDS: 'SICK_PERSON_CONTACT',
  CONTACT_DEAD_BODY: 'FUNERAL_BURIAL',
  LABORATORY_EXPOSURE: 'LAB_EXPOSURE',
  MASS_GATHERING_PILGRIMAGE: 'MASS_GATHERING',
}

const shortDisposition = (code: string | null | undefined) =>
  code === 'RELEASED_NO_CONDITION' || code === 'RELEASED_UNDER_FOLLOWUP' ? 'RELEASED' : code

/** A case in the codes by which it is scored. */
export const asScored = <T extends ScoredCase>(open: T): T => ({
  ...open,
  syndrome_classification: shortSyndrome(open.syndrome_classification),
  final_disposition: shortDisposition(open.final_disposition),
  symptoms: (open.symptoms ?? []).map((symptom) =>
    symptom.symptom_code === 'coryza' ? { ...symptom, symptom_code: 'RUNNY_NOSE' } : symptom,
  ),
  exposures: (open.exposures ?? []).map((exposure) => ({
    ...exposure,
    exposure_code: SHORT_EXPOSURES[exposure.exposure_code ?? ''] ?? exposure.exposure_code,
  })),
})

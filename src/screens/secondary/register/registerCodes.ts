import type { ScoredCase } from './clinicalPicture'
import { CASE_SYNDROMES, LEGACY_SYNDROME_MAP, normaliseSyndromeCode } from '@/records/caseSyndromes'

/*
 * Filters, score and pattern alerts speak the short codes of older cases; the case form writes longer ones.
 */

/** The short code of a syndrome; those that have none are "OTHER". */
const SHORT_SYNDROMES: ReadonlyMap<string, string> = new Map(
  Object.entries(LEGACY_SYNDROME_MAP)
    .filter(([, current]) => current !== 'ACUTE_FEBRILE_ILLNESS')
    .map(([short, current]) => [current, short]),
)

export const shortSyndrome = (code: string | null | undefined): string | null =>
  code ? (SHORT_SYNDROMES.get(normaliseSyndromeCode(code)) ?? 'OTHER') : null

/** Every code, old and new, by which a case may tell of the syndrome with this short code. */
export const codesOfSyndrome = (short: string): string[] =>
  [...CASE_SYNDROMES.map(({ code }) => code), ...Object.keys(LEGACY_SYNDROME_MAP)].filter(
    (code) => shortSyndrome(code) === short,
  )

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

import { isFlagSet } from '@/core/text'
import { isPlausible, toCelsius as celsiusOf } from '@/records/temperature'

/* What score and pattern alerts read in a case. */

export interface ScoredCase {
  temperature_value?: unknown
  temperature_unit?: unknown
  oxygen_saturation?: unknown
  pulse_rate?: unknown
  respiratory_rate?: unknown
  bp_systolic?: unknown
  emergency_signs_present?: unknown
  syndrome_classification?: string | null
  risk_level?: string | null
  case_status?: string | null
  final_disposition?: string | null
  followup_required?: unknown
  symptoms?: readonly { symptom_code?: string | null; is_present?: unknown }[] | null
  exposures?: readonly { exposure_code?: string | null; response?: string | null }[] | null
}

/** Degrees that a living person can have, to two decimals; others count as not measured. */
function toCelsius(value: unknown, unit?: unknown): number | null {
  const celsius = celsiusOf(value, unit)
  return celsius !== null && isPlausible(celsius) ? Math.round(celsius * 100) / 100 : null
}

/** Null when it was not taken, NaN when it is no number: that one is neither high nor low nor normal. */
const vital = (value: unknown): number | null => (value == null ? null : Number(value))

/** Thresholds that a value which was not taken never meets. */
export const below = (value: number | null, limit: number): boolean => value !== null && value < limit
export const above = (value: number | null, limit: number): boolean => value !== null && value > limit

const EXPOSURE_WEIGHTS: Readonly<Record<string, number>> = Object.freeze({
  KNOWN_CASE_CONTACT: 8,
  SICK_PERSON_CONTACT: 6,
  LAB_EXPOSURE: 6,
  FUNERAL_BURIAL: 5,
  MASS_GATHERING: 2,
})
const OTHER_EXPOSURE_WEIGHT = 3
const HIGH_TIER_WEIGHT = 5

export const exposureWeight = (code: string): number =>
  Object.hasOwn(EXPOSURE_WEIGHTS, code) ? EXPOSURE_WEIGHTS[code]! : OTHER_EXPOSURE_WEIGHT

const isHighTier = (code: string) =>
  Object.hasOwn(EXPOSURE_WEIGHTS, code) && EXPOSURE_WEIGHTS[code]! >= HIGH_TIER_WEIGHT

/** The case as the rules speak of it. */
export function clinicalPicture(open: ScoredCase) {
  const exposures = (open.exposures ?? []).map(({ exposure_code, response }) => ({
    code: exposure_code ?? '',
    response,
  }))
  const codesOf = (answer: string) =>
    exposures.filter(({ response }) => response === answer).map(({ code }) => code)
  const positive = codesOf('YES')
  return {
    temperature: toCelsius(open.temperature_value, open.temperature_unit),
    oxygen: vital(open.oxygen_saturation),
    pulse: vital(open.pulse_rate),
    breaths: vital(open.respiratory_rate),
    pressure: vital(open.bp_systolic),
    isEmergency: isFlagSet(open.emergency_signs_present),
    syndrome: open.syndrome_classification || null,
    /** Codes of the present symptoms, in capitals. */
    symptoms: (open.symptoms ?? [])
      .filter(({ is_present }) => isFlagSet(is_present))
      .map(({ symptom_code }) => (symptom_code ?? '').toUpperCase()),
    exposures,
    positive,
    unknown: codesOf('UNKNOWN'),
    highTier: positive.filter(isHighTier),
  }
}
export type ClinicalPicture = ReturnType<typeof clinicalPicture>

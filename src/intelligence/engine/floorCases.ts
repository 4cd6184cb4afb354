/*
 * Builds low-confidence substitute candidates from the symptoms alone, without consulting the
 * knowledge base. The first is picked by symptom group, and the second is chosen to differ from it
 * and to score lower. Both have the full candidate shape, so later steps treat them like ranked
 * diseases, with `_is_floor_case` telling them apart.
 */
import { hasAny, NO_POINTS } from './lib'
import type { DiagnosisCandidate } from './engineTypes'

/** Everyday illnesses that stand in when no disease of the knowledge base is left for a sick traveller. */

const FEBRILE = ['acute_febrile_illness', 'Acute febrile illness'] as const

function floorCase(
  [disease_id, name]: readonly [string, string],
  present: readonly string[],
  score: number,
  share: number,
): DiagnosisCandidate {
  return {
    disease_id,
    name,
    final_score: score,
    raw_score: score,
    confidence_band: 'low',
    priority_tier: 'tier_4_syndromic',
    ihr_category: null,
    severity: 'mild',
    cfr_pct: null,
    alert_level: 'medium',
    matched_hallmarks: [],
    matched_symptoms: [...present],
    matched_exposures: [],
    score_breakdown: { ...NO_POINTS, symptom_score: 22 },
    key_distinguishers: [],
    recommended_tests: [],
    immediate_actions: ['Routine clinical assessment', 'Symptomatic care'],
    differential_diseases: [],
    probability_like_percent: share,
    _is_floor_case: true,
  }
}

/**
 * The first matching group wins, so vomiting with cough gives gastroenteritis. No match, including
 * an empty list after fever alone, gives the febrile illness.
 */
function likelyIllness(present: readonly string[]): readonly [string, string] {
  if (hasAny(present, ['watery_diarrhea', 'diarrhea', 'vomiting']))
    return ['acute_gastroenteritis', 'Acute gastroenteritis']
  if (hasAny(present, ['cough', 'sore_throat', 'coryza', 'shortness_of_breath']))
    return ['upper_respiratory_tract_infection', 'Upper respiratory tract infection']
  return FEBRILE
}

export const buildFloorCase = (present: readonly string[]): DiagnosisCandidate =>
  floorCase(likelyIllness(present), present, 22, 57)

/**
 * Avoids naming one illness twice. After a febrile first case comes the viral syndrome at 16,
 * otherwise the febrile illness at 18; both stay below the first case's 22.
 */
export const buildSecondFloorCase = (
  present: readonly string[],
  first: DiagnosisCandidate,
): DiagnosisCandidate =>
  first.disease_id === FEBRILE[0]
    ? floorCase(['viral_syndrome_unspecified', 'Unspecified viral syndrome'], present, 16, 0)
    : floorCase(FEBRILE, present, 18, 0)

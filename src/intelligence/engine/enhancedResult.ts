/*
 * Turns the raw arguments into a `Traveller`, asks for the non-case verdict and then builds one of
 * two results. A case is scored and its risk computed from those scores; a non-case skips scoring
 * but still has vitals and travel history examined. `unscoredResult` supplies the neutral values
 * for results without a ranking, here and in the guard rails. All knowledge is reached through the
 * `DiseaseEngine` passed in, and nothing is kept between calls.
 */
import { buildMatchOptions, listOf } from './lib'
import type {
  DiseaseEngine,
  EngineVitals,
  EnhancedScoreResult,
  GetEnhancedScoreResult,
  NonCaseVerdict,
  ScoreOptions,
  VisitedCountry,
} from './engineTypes'

/** Innermost layer of the analysis: syndrome, non-case verdict, vitals, scores and risk in one result. */

export interface Traveller {
  present: readonly string[]
  absent: readonly string[]
  exposures: readonly string[]
  visited: readonly VisitedCountry[]
  vitals: EngineVitals
  options: ScoreOptions
}

/**
 * Names the positional arguments once, with empty objects for missing vitals or options. The
 * compiler cannot notice if the first three, all lists of strings, are swapped, so their order
 * here must match `GetEnhancedScoreResult`.
 */
export const travellerOf = (...args: Parameters<GetEnhancedScoreResult>): Traveller => ({
  present: listOf(args[0]),
  absent: listOf(args[1]),
  exposures: listOf(args[2]),
  visited: listOf(args[3]),
  vitals: args[4] ?? {},
  options: args[5] ?? {},
})

/** The result for a traveller who is a case: ranked diseases with the risk that follows from them. */
export function scoredResult(
  diseases: DiseaseEngine,
  traveller: Traveller,
  verdict: NonCaseVerdict,
): EnhancedScoreResult {
  const { present, absent, exposures, visited, vitals, options } = traveller
  // Kept in a variable because its outbreak context is both used for scoring and reported in the
  // result.
  const matchOptions = buildMatchOptions(diseases, visited, vitals, options)
  const scores = diseases.scoreDiseases(present, absent, exposures, matchOptions)
  // Must follow scoring, since the risk depends on the ranked diseases and on the flags raised
  // with them.
  const risk = diseases.computeIHRRiskLevel(scores, vitals, scores.global_flags)
  // Works from findings and vitals alone, so the emergency banner does not depend on which
  // diseases ranked.
  const validation = diseases.validateClinicalData(present, vitals)
  return {
    top_diagnoses: scores.top_diagnoses,
    all_reportable: scores.all_reportable,
    overrides_fired: scores.overrides_fired,
    global_flags: scores.global_flags,
    input_summary: scores.input_summary,
    syndrome: diseases.deriveWHOSyndrome(present, vitals),
    ihr_risk: risk,
    non_case: verdict,
    clinical_validation: validation,
    outbreak_context_used: matchOptions.outbreak_context,
    is_non_case: false,
    ihr_notification_required: risk.ihr_alert_required,
    show_emergency_banner: validation.needs_emergency_triage,
    top_disease_id: scores.top_diagnoses[0]?.disease_id ?? null,
    top_disease_confidence: scores.top_diagnoses[0]?.confidence_band ?? null,
    suggested_risk_level: risk.risk_level,
    suggested_routing: risk.routing_level,
  }
}

/** What every result without scored diseases has in common. */
export const unscoredResult = (
  reasoning: string,
): Omit<EnhancedScoreResult, 'input_summary' | 'syndrome' | 'non_case' | 'clinical_validation'> => ({
  top_diagnoses: [],
  all_reportable: [],
  overrides_fired: [],
  global_flags: [],
  ihr_risk: {
    risk_level: 'LOW',
    routing_level: 'DISTRICT',
    ihr_alert_required: false,
    ihr_tier: null,
    triggered_rules: [],
    reasoning: [reasoning],
  },
  outbreak_context_used: [],
  is_non_case: false,
  ihr_notification_required: false,
  show_emergency_banner: false,
  top_disease_id: null,
  top_disease_confidence: null,
  suggested_risk_level: 'LOW',
  suggested_routing: 'DISTRICT',
})

function nonCaseResult(
  diseases: DiseaseEngine,
  { present, visited, vitals }: Traveller,
  verdict: NonCaseVerdict,
): EnhancedScoreResult {
  const validation = diseases.validateClinicalData(present, vitals)
  // The neutral values are spread first so that the fields after them win. Spread last, they would
  // reset the flag, `is_non_case` and the banner.
  return {
    ...unscoredResult('Non-case: no clinical indicators.'),
    global_flags: ['NON_CASE_VERDICT'],
    input_summary: { symptoms_count: 0, confidence_baseline: 'non_case' },
    syndrome: {
      syndrome: 'NONE',
      confidence: 'HIGH',
      reasoning: 'No symptoms present.',
      who_criteria_met: [],
    },
    non_case: verdict,
    clinical_validation: validation,
    outbreak_context_used: diseases.buildOutbreakContext(visited),
    is_non_case: true,
    show_emergency_banner: validation.needs_emergency_triage,
  }
}

/**
 * Binds the engine first and returns the analysis function, which can then be wrapped by another
 * layer.
 */
export const createEnhancedResult =
  (diseases: DiseaseEngine): GetEnhancedScoreResult =>
  (...args) => {
    const traveller = travellerOf(...args)
    const verdict = diseases.getNonCaseVerdict(traveller.present, traveller.absent, traveller.vitals)
    // Both builders take the same parameters, so the verdict merely selects which one is called.
    return (verdict.isNonCase ? nonCaseResult : scoredResult)(diseases, traveller, verdict)
  }

/*
 * Wraps a scoring function with the same signature and corrects its result in two steps. If the
 * best candidate is too weak, the result becomes a "no current match" verdict with low routing. A
 * declared suspicion is applied after that, so that it can lift such a verdict again; in the
 * reverse order the verdict could wipe out the alert.
 */
import { applyDeclaredSuspicion } from './declaredSuspicion'
import { dropConflicts, listOf, withFlags } from './lib'
import { overrideWithExposure } from './supports'
import type { CalibrationConstants } from './calibrationConstants'
import type { DiseaseEngine, EnhancedScoreResult, GetEnhancedScoreResult, RiskLevel } from './engineTypes'

/** Second layer of the analysis: a list without one credible disease is no match; then the officer speaks. */

const topScore = (result: EnhancedScoreResult): number => result.top_diagnoses[0]?.final_score ?? 0

/**
 * All four conditions must hold. The limits are exclusive, so a score or support total equal to
 * its threshold keeps the match. An empty list counts as 0 for both.
 */
function isWithoutMatch(
  result: EnhancedScoreResult,
  exposures: readonly string[],
  rules: CalibrationConstants,
): boolean {
  const supports = result.top_diagnoses[0]?.calibration_adjustments?.supports.total ?? 0
  return (
    !result.is_non_case &&
    !overrideWithExposure(rules, result.overrides_fired, exposures) &&
    topScore(result) < rules.non_case_fallback_top_score_threshold &&
    supports < rules.non_case_fallback_supports_threshold
  )
}

function noCurrentMatch(result: EnhancedScoreResult, threshold: number): EnhancedScoreResult {
  // Even without a matching disease, alarming vitals or symptoms keep the risk at HIGH; the
  // routing stays at DISTRICT either way. The spread below leaves top_diagnoses in place, so the
  // weak candidates can still be seen.
  const risk: RiskLevel = result.clinical_validation.needs_emergency_triage ? 'HIGH' : 'LOW'
  return {
    ...result,
    global_flags: withFlags(result.global_flags, 'NO_CURRENT_MATCH'),
    is_non_case: true,
    top_disease_id: null,
    top_disease_confidence: null,
    suggested_risk_level: risk,
    suggested_routing: 'DISTRICT',
    ihr_notification_required: false,
    non_case: {
      ...result.non_case,
      isNonCase: true,
      reasons: [
        ...(result.non_case.reasons ?? []),
        `No disease cleared its WHO specificity gate. Top candidate score ${topScore(result)} below fallback threshold ${threshold}.`,
      ],
      recommended_syndrome: result.syndrome.syndrome,
      recommended_disposition: 'NO_CURRENT_MATCH',
      can_override: true,
    },
    ihr_risk: {
      risk_level: risk,
      routing_level: 'DISTRICT',
      ihr_alert_required: false,
      ihr_tier: null,
      triggered_rules: [],
      reasoning: ['No disease cleared the specificity gate — "no current match" verdict.'],
    },
  }
}

export const withCurrentMatchCheck =
  (diseases: DiseaseEngine, inner: GetEnhancedScoreResult): GetEnhancedScoreResult =>
  (presentIds, absentIds, exposures, visited, vitals, options) => {
    // Scoring and the declaration have to work on the same cleaned list of present symptoms.
    const { present, absent } = dropConflicts(presentIds, absentIds)
    const rules = diseases.engine.formula.calibration
    let result = inner(present, absent, exposures, visited, vitals, options)
    if (isWithoutMatch(result, listOf(exposures), rules))
      result = noCurrentMatch(result, rules.non_case_fallback_top_score_threshold)
    const suspicion = options?.officer_declared_suspicion
    if (suspicion) result = applyDeclaredSuspicion(result, suspicion, present)
    return { ...result, calibration_version: rules.version }
  }

/*
 * Wraps a scoring function in another with the same signature that also weighs the traveller's
 * syndrome. The inner scorer runs first; its leading candidates are then raised where one of their
 * syndromes translates to the derived one, and sorted again. Scores and breakdowns are changed in
 * place on the objects that the inner scorer returned. A disease that it left out of top_diagnoses
 * can't enter the list here.
 */
import { clampScore, compareScoreAndTier, findScoredDisease } from './lib'
import type { DiagnosisCandidate, DiseaseEngine, ScoreDiseases, SyndromeCode } from './engineTypes'

/** Second layer: the leading candidates that belong to the traveller's syndrome gain a bonus. */

const DEFAULT_BONUS = 8

export function withSyndromeBonus(diseases: DiseaseEngine, inner: ScoreDiseases): ScoreDiseases {
  // Disease records use the engine's own syndrome keys, so each key goes through
  // engine_to_who_syndrome before the comparison. One matching key is enough, and a candidate
  // without a scored record belongs to no syndrome.
  const belongs = (candidate: DiagnosisCandidate, syndrome: SyndromeCode): boolean =>
    findScoredDisease(diseases, candidate.disease_id)?.syndromes.some(
      (key) => diseases.engine_to_who_syndrome[key] === syndrome,
    ) ?? false

  return (present, absent, exposures, options) => {
    const verdict = diseases.deriveWHOSyndrome(present, options?.clinical_context)
    const result = inner(present, absent, exposures, options)
    // The || also replaces a configured 0, so setting syndrome_bonus_match to 0 yields a bonus of
    // 8 and doesn't switch it off.
    const bonus = diseases.engine.formula.syndrome_bonus_match || DEFAULT_BONUS
    for (const candidate of result.top_diagnoses) {
      // A candidate marked by the bleeding gate gets nothing even if its syndrome fits; otherwise
      // the bonus would win back points for a disease that the gate holds down.
      if (candidate.score_breakdown.vhf_bleeding_gate || !belongs(candidate, verdict.syndrome)) continue
      candidate.score_breakdown.syndrome_bonus = bonus
      // The breakdown line above records the full bonus, while the total passes through the clamp.
      // Near the upper limit the terms of the breakdown can therefore add up to more than the
      // final score.
      candidate.final_score = clampScore(candidate.final_score + bonus)
      // Set only for candidates that received the bonus. countSupports reads this field and counts
      // it as one support, unless it is OTHER or the syndrome is suppressed.
      candidate.syndrome_matched = verdict.syndrome
    }
    // The bonus can change the order: with 8 points, a candidate at 50 overtakes one at 55.
    // Without this second sort the list would keep the inner scorer's ranking.
    result.top_diagnoses.sort(compareScoreAndTier)
    return {
      ...result,
      derived_syndrome: verdict.syndrome,
      syndrome_confidence: verdict.confidence,
      syndrome_reasoning: verdict.reasoning,
    }
  }
}

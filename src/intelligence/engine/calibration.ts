/*
 * Corrects the scores that an inner scorer returns. Conflicts between present and absent symptoms
 * are settled before the inner call, and the same cleaned lists feed the evidence that the later
 * rules read. Each listed candidate goes through a set of deductions and may then meet three caps
 * in turn: incubation, haemorrhagic plausibility and number of supports. Only after that are the
 * top list sorted again, the shares renewed, weak entries dropped from the reportable list and
 * flags pruned, since these steps need the corrected scores.
 */
import { isNotifiable, isReportable } from './baseMatcher'
import {
  assignShares,
  bandForScore,
  clampScore,
  compareCandidates,
  dropConflicts,
  findScoredDisease,
  hasAny,
  listOf,
  pointsFor,
} from './lib'
import { DERATE_BLEEDING_SIGNS } from './sets'
import { countSupports, incubationFits } from './supports'
import type { CalibrationConstants } from './calibrationConstants'
import type {
  CalibrationAdjustments,
  DiagnosisCandidate,
  DiseaseEngine,
  ScoredDisease,
  ScoreDiseases,
  ScoreResult,
} from './engineTypes'

/**
 * Third and published layer of the scoring: keeps grave diseases from the top of the list when the
 * evidence is thin or fits a dozen others as well.
 */

interface Evidence {
  rules: CalibrationConstants
  present: readonly string[]
  absent: readonly string[]
  exposures: readonly string[]
  fired: readonly string[]
  daysSinceOnset: unknown
}

function absentSymptomExtra(record: ScoredDisease, { rules, absent }: Evidence): number {
  const weights = record.category === 'disease' ? record.symptom_weights : undefined
  const heavy = absent.filter((id) => pointsFor(weights, id) >= rules.absent_symptom_weight_floor)
  if (heavy.length === 0) return 0
  // With negative rule values the greater of the two is the milder, so the maximum acts as a
  // limit: at -3 each and a limit of -9, four heavy symptoms give -9 instead of -12.
  return Math.max(
    heavy.length * rules.absent_symptom_extra_penalty,
    rules.absent_symptom_penalty_max_per_disease,
  )
}

/** Bleeding gums alone, in somebody who met no source of infection, are no haemorrhage. */
function onlyNonspecificBleeding({ rules, present, exposures }: Evidence): boolean {
  const signs = present.filter((id) => DERATE_BLEEDING_SIGNS.includes(id))
  // `every` is true for an empty list, so the length test keeps a traveller with no bleeding sign
  // from being derated.
  return (
    signs.length > 0 &&
    signs.every((id) => rules.nonspecific_hemorrhage.includes(id)) &&
    !hasAny(exposures, rules.vhf_exposure_specific)
  )
}

/** Endemic at a visited place is little by itself, when neither a hallmark nor an exposure matches. */
function unsupportedOutbreakBonus(candidate: DiagnosisCandidate, { rules }: Evidence): number {
  // Only the part above the cap is taken back: a bonus of 15 under a cap of 5 gives -10 and leaves
  // 5.
  const excess = (candidate.score_breakdown.outbreak_bonus ?? 0) - rules.outbreak_bonus_unsupported_cap
  const supported = candidate.matched_hallmarks.length > 0 || candidate.matched_exposures.length > 0
  return excess > 0 && !supported ? -excess : 0
}

/** "Other" is the syndrome of half the list: belonging to it tells little. */
function vagueSyndromeBonus(candidate: DiagnosisCandidate, { rules }: Evidence): number {
  const excess = (candidate.score_breakdown.syndrome_bonus ?? 0) - rules.syndrome_bonus_other_specificity
  return excess > 0 && candidate.syndrome_matched === 'OTHER' ? -excess : 0
}

/** Boosts of a vague hard rule count less for haemorrhagic fevers unless a trustworthy one fired too. */
function vagueOverrideBoost(candidate: DiagnosisCandidate, { rules, fired }: Evidence): number {
  const boost = candidate.score_breakdown.override_boost ?? 0
  const vague =
    hasAny(fired, rules.nonspecific_override_ids) && !hasAny(fired, rules.high_confidence_override_ids)
  // The result is the part of the boost to lose: 40 points at a scale of 0.5 give 40 times -0.5,
  // so -20.
  return boost > 0 && vague ? Math.round(boost * (rules.nonspecific_override_vhf_boost_scale - 1)) : 0
}

const DEDUCTION_NOTES = [
  ['nonspecific_hemorrhage', 'non_specific_hemorrhage_derate'],
  ['outbreak_plausibility', 'outbreak_bonus_unsupported_capped'],
  ['syndrome_other', 'syndrome_other_low_specificity'],
  ['override_boost_scale_delta', 'nonspecific_override_vhf_damped'],
] as const

/** The cap that the number of supports puts on an internationally notifiable disease. */
function promotionCap(
  id: string,
  supports: number,
  rules: CalibrationConstants,
): { cap: number; name: NonNullable<CalibrationAdjustments['promotion_cap_applied']> } | null {
  // Strict diseases are settled here and never reach the general rule: with enough supports they
  // escape the moderate cap as well.
  if (rules.strict_tier1.includes(id))
    return supports < rules.min_supports_for_strict_tier1
      ? { cap: rules.demotion_cap_unsupported, name: 'strict_tier1_insufficient' }
      : null
  if (!rules.tier1_ihr_diseases.includes(id)) return null
  if (supports < rules.min_supports_for_top_rank)
    return { cap: rules.demotion_cap_unsupported, name: 'unsupported' }
  if (supports < rules.min_supports_for_very_high_band)
    return { cap: rules.demotion_cap_moderate, name: 'moderate' }
  return null
}

/**
 * Any one ground for plausibility suffices: an outbreak bonus, a hard exposure or a true
 * haemorrhage symptom. The bonus is read from the breakdown, so it counts even when a deduction
 * took part of it back.
 */
function vhfIsImplausible(candidate: DiagnosisCandidate, { rules, present, exposures }: Evidence): boolean {
  return (
    rules.vhf_plausibility_enabled &&
    !candidate.score_breakdown.outbreak_bonus &&
    !hasAny(exposures, rules.vhf_hard_exposures) &&
    !hasAny(present, rules.vhf_true_hemorrhage_symptoms)
  )
}

/** Changes the candidate in place: both lists of a result show the same record. */
function calibrateCandidate(
  candidate: DiagnosisCandidate,
  record: ScoredDisease,
  evidence: Evidence,
  bands: DiseaseEngine['engine']['normalization']['confidence_bands'],
): void {
  const { rules } = evidence
  const isVhf = rules.vhf_core.includes(record.id)
  const derated = isVhf && onlyNonspecificBleeding(evidence)
  const deductions = {
    absent_symptom_extra: absentSymptomExtra(record, evidence),
    nonspecific_hemorrhage: derated ? rules.nonspecific_hemorrhage_demotion : 0,
    outbreak_plausibility: unsupportedOutbreakBonus(candidate, evidence),
    syndrome_other: vagueSyndromeBonus(candidate, evidence),
    override_boost_scale_delta: isVhf ? vagueOverrideBoost(candidate, evidence) : 0,
  }
  const notes: string[] = DEDUCTION_NOTES.filter(([name]) => deductions[name] !== 0).map(([, note]) => note)
  // The deductions carry their own sign, so they are added. The breakdown stays as the inner
  // layers left it.
  let score = Object.values(deductions).reduce((sum, points) => sum + points, candidate.final_score)

  // Only a plain false caps the score; any other answer leaves it alone. The score before is
  // recorded on every misfit, even one already under the cap, while the note needs a real
  // lowering.
  const fits = incubationFits(record, evidence.daysSinceOnset)
  const beforeIncubation = fits === false ? score : null
  const tooEarlyOrLate = fits === false && score > rules.incubation_violation_cap
  if (tooEarlyOrLate) {
    score = rules.incubation_violation_cap
    notes.push('incubation_window_violated')
  }
  score = clampScore(score)

  // Counting comes after the incubation check because its answer is passed along, as is word that
  // the bleeding was derated.
  const supports = countSupports(candidate, { ...evidence, fits, syndromeSuppressed: derated })
  const implausible = isVhf && score > rules.vhf_plausibility_cap && vhfIsImplausible(candidate, evidence)
  const beforePlausibility = score
  if (implausible) {
    score = rules.vhf_plausibility_cap
    notes.push('vhf_plausibility_cap')
  }
  const promotion = promotionCap(record.id, supports.total, rules)
  const beforePromotion = score
  // A cap can only lower: 15 under a cap of 40 stays 15, and the adjustments then name no
  // promotion cap, though they keep the score before it.
  if (promotion) score = Math.min(score, promotion.cap)

  candidate.final_score = score
  candidate.confidence_band = bandForScore(bands, score)
  candidate.calibration_adjustments = {
    ...deductions,
    ...(derated && { syndrome_support_suppressed: true }),
    incubation_cap_applied: tooEarlyOrLate,
    incubation_cap_before: beforeIncubation,
    ...(implausible && { vhf_plausibility_cap_before: beforePlausibility }),
    promotion_cap_applied: promotion && beforePromotion > promotion.cap ? promotion.name : null,
    promotion_cap_before: promotion ? beforePromotion : null,
    supports,
    notes,
  }
}

/** Takes back flags that the calibrated list no longer justifies. */
function prunedFlags(result: ScoreResult, rules: CalibrationConstants): string[] {
  const { top_diagnoses: top, overrides_fired: fired } = result
  const dropped = new Set<string>()
  // Expects the list calibrated and sorted, as the first three places decide. A high-confidence
  // override keeps the IHR flag even when the ranking no longer carries it.
  if (!top.slice(0, 3).some(isNotifiable)) {
    dropped.add('NEEDS_PUBLIC_HEALTH_NOTIFICATION')
    if (!hasAny(fired, rules.high_confidence_override_ids)) dropped.add('NEEDS_IHR_NOTIFICATION')
  }
  const supportedVhf = top.some(
    (candidate) =>
      rules.vhf_core.includes(candidate.disease_id) &&
      (candidate.calibration_adjustments?.supports.total ?? 0) >= rules.min_supports_for_top_rank,
  )
  // One supported core fever anywhere in the top list, or the red-flag override, is enough to keep
  // both flags.
  if (!supportedVhf && !fired.includes('override_vhf_red_flag')) {
    dropped.add('VHF_PROTOCOL_ACTIVATED')
    dropped.add('NEEDS_IMMEDIATE_ISOLATION')
  }
  return result.global_flags.filter((flag) => !dropped.has(flag))
}

export const withCalibration =
  (diseases: DiseaseEngine, inner: ScoreDiseases): ScoreDiseases =>
  (presentIds, absentIds, exposures, options) => {
    const { present, absent, conflicts } = dropConflicts(presentIds, absentIds)
    const result = inner(present, absent, exposures, options)
    const rules = diseases.engine.formula.calibration
    const evidence: Evidence = {
      rules,
      present,
      absent,
      exposures: listOf(exposures),
      fired: result.overrides_fired,
      daysSinceOnset: options?.clinical_context?.days_since_onset,
    }
    // A candidate in both lists is one object, and the set makes sure it is calibrated once; a
    // second pass would deduct twice.
    for (const candidate of new Set([...result.top_diagnoses, ...result.all_reportable])) {
      const record = findScoredDisease(diseases, candidate.disease_id)
      if (record)
        calibrateCandidate(candidate, record, evidence, diseases.engine.normalization.confidence_bands)
    }
    // The list is reordered, not refilled: a reportable disease from outside it does not move in,
    // and one demoted below 25 stays.
    result.top_diagnoses.sort(compareCandidates)
    assignShares(result.top_diagnoses)
    return {
      ...result,
      all_reportable: result.all_reportable.filter(isReportable).sort(compareCandidates),
      global_flags: prunedFlags(result, rules),
      calibration: { version: rules.version, unknown_conflicts_removed: conflicts },
    }
  }

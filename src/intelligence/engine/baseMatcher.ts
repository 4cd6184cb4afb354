/*
 * Turns lists of symptoms and exposures, with options, into a ranked list of candidates, their
 * flags and a short summary. The findings are gathered once, with the fired overrides, and each
 * record is then scored on its own: events by a single flag, diseases by adding up the signed
 * parts of a breakdown. After that the bleeding gate may lower some candidates, and only then are
 * they totalled, sorted and cut to five. Candidates are new objects on each call and the gate
 * changes them in place, so the order of these steps matters.
 */
import type { DiseaseRecord, EventRecord, ScoringFormula } from '../knowledge/knowledgeTypes'
import { applyBleedingGate, bleedingGateReason } from './bleedingGate'
import {
  assignShares,
  bandForScore,
  clampScore,
  compareCandidates,
  listOf,
  pointsFor,
  sumOfScores,
} from './lib'
import { NOTIFIABLE_TIERS, PREGNANCY_RISK_DISEASES } from './sets'
import { fireOverrides, type FiredOverrides } from './triageOverrides'
import type {
  ClinicalContext,
  DiagnosisCandidate,
  DiseaseEngine,
  MatchOptions,
  ScoreDiseases,
  VaccinationHistory,
} from './engineTypes'

/** Innermost layer: scores every disease of the knowledge base against one traveller's findings. */

interface Findings {
  /**
   * The lists keep the given order and any repeats, which count again in the sums; the sets below
   * serve for membership tests.
   */
  present: readonly string[]
  absent: readonly string[]
  exposures: readonly string[]
  isPresent: ReadonlySet<string>
  isAbsent: ReadonlySet<string>
  options: MatchOptions
  overrides: FiredOverrides
}

/**
 * The bound is inclusive: a score of 25 is reportable, 24 is not.
 */
const REPORTABLE_SCORE = 25
const MANDATORY_HALLMARK_WEIGHT = 14
const NEGATIVE_WEIGHT_THAT_COUNTS_ABSENT = -4
const EVENT_SCORE = 50

const sum = (points: readonly number[]): number => points.reduce((total, next) => total + next, 0)

/**
 * The first check that applies decides alone. An id from the hard-fail list that was ruled out
 * settles it at once; a required symptom that is merely not reported gives the soft penalty.
 */
function gateScore(
  { gates }: DiseaseRecord,
  { isPresent, isAbsent }: Findings,
  formula: ScoringFormula,
): number {
  const { required_all = [], required_any, hard_fail_if_absent } = gates
  if (hard_fail_if_absent.some((id) => isAbsent.has(id))) return formula.gate_hard_fail_penalty
  if (!required_all.every((id) => isPresent.has(id))) return formula.gate_soft_fail_penalty
  // An empty list asks for nothing; without the length test `some` on it would be false and such a
  // disease would soft-fail. `soft_require_any` lifts the demand.
  const needsOne = required_any.length > 0 && !gates.soft_require_any
  if (needsOne && !required_any.some((id) => isPresent.has(id))) return formula.gate_soft_fail_penalty
  return formula.gate_pass_bonus
}

function absentPenalty(record: DiseaseRecord, absent: readonly string[], formula: ScoringFormula): number {
  // A hallmark weighing 14 or more is mandatory. Ruling it out costs the shared penalty on top of
  // the disease's own, so two of them add it twice.
  const mandatory = absent.filter(
    (id) =>
      record.hallmarks.includes(id) && pointsFor(record.symptom_weights, id) >= MANDATORY_HALLMARK_WEIGHT,
  )
  return (
    sum(absent.map((id) => pointsFor(record.absent_hallmark_penalties, id))) +
    mandatory.length * formula.absent_mandatory_hallmark_penalty
  )
}

/** A contradicting symptom costs its weight when present, and half of a strong one when ruled out. */
function contradictionPenalty(record: DiseaseRecord, { present, absent }: Findings): number {
  // Strictly below -4, so -4 itself adds nothing. Rounding goes down, away from zero: -5 gives -3,
  // and -6 gives -3 as well.
  const halves = absent
    .map((id) => pointsFor(record.negative_weights, id))
    .filter((points) => points < NEGATIVE_WEIGHT_THAT_COUNTS_ABSENT)
    .map((points) => Math.floor(points / 2))
  return sum(present.map((id) => pointsFor(record.negative_weights, id))) + sum(halves)
}

const vaccinationModifier = (record: DiseaseRecord, history: VaccinationHistory): number =>
  sum(
    Object.entries(record.vaccination_modifiers).map(([vaccine, points]) =>
      pointsFor(points, (Object.hasOwn(history, vaccine) && history[vaccine]) || ''),
    ),
  )

/**
 * Reads the window out of the key's text, both ends included: `3_to_10` holds on days 3 and 10,
 * `21_or_more` from day 21 on. A key in neither form never holds, so its points are not given.
 */
function windowHolds(key: string, days: number): boolean {
  const [, from, to] = /(\d+)_to_(\d+)/.exec(key) ?? []
  if (from && to) return days >= Number(from) && days <= Number(to)
  const [, least] = /(\d+)_or_more/.exec(key) ?? []
  return least !== undefined && days >= Number(least)
}

/**
 * Windows that overlap add up. Without a number of days no window is tried and the modifier is 0.
 */
function onsetModifier(record: DiseaseRecord, { days_since_onset: days }: ClinicalContext): number {
  if (typeof days !== 'number') return 0
  return sum(
    Object.entries(record.onset_modifiers).map(([key, points]) => (windowHolds(key, days) ? points : 0)),
  )
}

function scoreDisease(
  record: DiseaseRecord,
  findings: Findings,
  { engine }: DiseaseEngine,
): DiagnosisCandidate {
  const { present, absent, exposures, options, overrides } = findings
  const { formula } = engine
  const matchedSymptoms = present.filter((id) => pointsFor(record.symptom_weights, id) !== 0)
  const matchedExposures = exposures.filter((code) => pointsFor(record.exposure_weights, code) !== 0)
  const inOutbreak = listOf(options.outbreak_context).includes(record.id)
  // All values here are summed into the score, so a new key must be a number meant to count. The
  // syndrome bonus stays 0 at this stage, as it belongs to a later layer.
  const breakdown = {
    gate_score: gateScore(record, findings, formula),
    symptom_score: sum(matchedSymptoms.map((id) => pointsFor(record.symptom_weights, id))),
    exposure_score: sum(matchedExposures.map((code) => pointsFor(record.exposure_weights, code))),
    syndrome_bonus: 0,
    outbreak_bonus: inOutbreak ? record.outbreak_bonus || formula.outbreak_bonus_default : 0,
    vaccination_modifier: vaccinationModifier(record, options.vaccination_history ?? {}),
    onset_modifier: onsetModifier(record, options.clinical_context ?? {}),
    absent_hallmark_penalty: absentPenalty(record, absent, formula),
    contradiction_penalty: contradictionPenalty(record, findings),
    override_boost: overrides.boosts.get(record.id) ?? 0,
  }
  // Both scores start equal, after clamping: parts that sum below the floor end up at the floor,
  // though the breakdown still shows the full amounts.
  const score = clampScore(sum(Object.values(breakdown)), formula.min_score_floor, formula.max_score_cap)
  return {
    disease_id: record.id,
    name: record.name,
    final_score: score,
    raw_score: score,
    confidence_band: bandForScore(engine.normalization.confidence_bands, score),
    priority_tier: record.priority_tier,
    ihr_category: record.who_category,
    severity: record.severity,
    cfr_pct: record.case_fatality_rate_pct,
    alert_level: overrides.forcedLevel ?? record.alert_level_if_top_ranked,
    matched_hallmarks: matchedSymptoms.filter((id) => record.hallmarks.includes(id)),
    matched_symptoms: matchedSymptoms,
    matched_exposures: matchedExposures,
    score_breakdown: breakdown,
    key_distinguishers: [...record.key_distinguishers],
    recommended_tests: [...record.recommended_tests],
    immediate_actions: [...record.immediate_actions],
    differential_diseases: [],
    probability_like_percent: null,
  }
}

const EVENT_FLAGS = new Map<string, keyof ClinicalContext>([
  ['cluster_of_deaths', 'cluster_deaths_in_community'],
  ['cluster_similar_symptoms', 'cluster_similar_illness'],
  ['public_health_event_unknown', 'unusual_event_flag'],
])

/**
 * An event has no symptoms to weigh. Its flag in the clinical context gives 50 or 0, and an event
 * id without an entry in the map above stays at 0 whatever is reported.
 */
function scoreEvent(record: EventRecord, { options, overrides }: Findings): DiagnosisCandidate {
  const flag = EVENT_FLAGS.get(record.id)
  const flagged = flag !== undefined && Boolean(options.clinical_context?.[flag])
  const score = flagged ? EVENT_SCORE : 0
  return {
    disease_id: record.id,
    name: record.name,
    final_score: score,
    raw_score: score,
    confidence_band: flagged ? 'moderate' : 'minimal',
    priority_tier: record.priority_tier,
    ihr_category: 'IDSR_EVENT',
    severity: record.severity,
    cfr_pct: null,
    alert_level: flagged ? (overrides.forcedLevel ?? record.alert_level_if_top_ranked) : 'low',
    matched_hallmarks: [],
    matched_symptoms: [],
    matched_exposures: [],
    score_breakdown: { event_flag_present: flagged, event_score: score },
    key_distinguishers: [],
    recommended_tests: [],
    immediate_actions: [...record.immediate_actions],
    differential_diseases: [],
    probability_like_percent: null,
  }
}

const FLAGS_OF_OVERRIDE: readonly [ruleIds: readonly string[], flags: readonly string[]][] = [
  [
    ['override_vhf_red_flag', 'override_any_haemorrhage_fever_no_exposure'],
    ['VHF_PROTOCOL_ACTIVATED', 'NEEDS_IMMEDIATE_ISOLATION', 'NEEDS_IHR_NOTIFICATION'],
  ],
  [['override_acute_flaccid_paralysis'], ['AFP_SURVEILLANCE_ACTIVATED', 'NEEDS_IHR_NOTIFICATION']],
  [['override_watery_diarrhea_dehydration'], ['CHOLERA_PROTOCOL_ACTIVATED']],
  [['override_rabies_pathognomonic'], ['RABIES_PROTOCOL_ACTIVATED', 'NEEDS_EMERGENCY_REFERRAL']],
  [
    ['override_smallpox_pustular_centrifugal'],
    ['BIOTERRORISM_PROTOCOL_ACTIVATED', 'NEEDS_IMMEDIATE_ISOLATION', 'NEEDS_IHR_NOTIFICATION'],
  ],
  [['override_skin_eschar'], ['BIOTERRORISM_ASSESSMENT_REQUIRED']],
  [['override_meningitis_triad'], ['MENINGITIS_PROTOCOL_ACTIVATED', 'NEEDS_EMERGENCY_REFERRAL']],
]

export const isNotifiable = (candidate: DiagnosisCandidate): boolean =>
  NOTIFIABLE_TIERS.has(candidate.priority_tier) && candidate.final_score >= REPORTABLE_SCORE

export const isReportable = (candidate: DiagnosisCandidate): boolean =>
  candidate.final_score >= REPORTABLE_SCORE

function globalFlags(
  top: readonly DiagnosisCandidate[],
  fired: readonly string[],
  findings: Findings,
): string[] {
  const flags = FLAGS_OF_OVERRIDE.filter(([ids]) => ids.some((id) => fired.includes(id))).flatMap(
    ([, raised]) => raised,
  )
  // Only the first three places count for notification, while pregnancy risk looks at the whole
  // top list.
  if (top.slice(0, 3).some(isNotifiable))
    flags.push('NEEDS_IHR_NOTIFICATION', 'NEEDS_PUBLIC_HEALTH_NOTIFICATION')
  const riskInPregnancy = top.some((one) => PREGNANCY_RISK_DISEASES.has(one.disease_id) && isReportable(one))
  if (findings.options.clinical_context?.pregnant && riskInPregnancy) flags.push('PREGNANCY_RISK_FLAG')
  if (!hasEnoughData(findings)) flags.push('INSUFFICIENT_DATA')
  // One flag can come from an override and from the ranking, as NEEDS_IHR_NOTIFICATION does.
  return [...new Set(flags)]
}

/**
 * One exposure is enough, or two symptoms; a single symptom without exposures raises
 * INSUFFICIENT_DATA.
 */
const hasEnoughData = ({ present, exposures }: Findings): boolean =>
  present.length >= 2 || exposures.length > 0

export const createBaseMatcher =
  (diseases: DiseaseEngine): ScoreDiseases =>
  (present, absentIds, exposureCodes, options) => {
    const absent = listOf(absentIds)
    const exposures = listOf(exposureCodes)
    const isPresent = new Set(present)
    const findings: Findings = {
      present,
      absent,
      exposures,
      isPresent,
      isAbsent: new Set(absent),
      options: options ?? {},
      overrides: fireOverrides(diseases.engine.triage_overrides, isPresent, new Set(exposures)),
    }
    const candidates = diseases.diseases.map((record) =>
      record.category === 'event' ? scoreEvent(record, findings) : scoreDisease(record, findings, diseases),
    )
    // The gate has to act before the total and the sort, or capped diseases would be ranked by
    // their old scores. It also drops the haemorrhage overrides from `fired`, so the flags tied to
    // them are not raised.
    const closed = bleedingGateReason(isPresent)
    const fired = closed
      ? applyBleedingGate(candidates, findings.overrides.ids, closed)
      : findings.overrides.ids
    // The total covers every candidate, not just the five that get shares.
    const total = sumOfScores(candidates)
    candidates.sort(compareCandidates)
    const top = candidates.slice(0, 5)
    assignShares(top, total)
    return {
      top_diagnoses: top,
      all_reportable: candidates.filter(isReportable),
      overrides_fired: fired,
      global_flags: globalFlags(top, fired, findings),
      input_summary: {
        symptoms_count: present.length,
        absent_count: absent.length,
        exposures_count: exposures.length,
        outbreak_context: [...listOf(options?.outbreak_context)],
        confidence_baseline: hasEnoughData(findings) ? 'sufficient' : 'very_low',
        total_scored: candidates.length,
      },
    }
  }

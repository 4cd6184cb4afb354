/*
 * Declares the data shapes that the analysis layers hand to one another; nothing here exists at
 * run time. Symptom and exposure ids go in with `EngineVitals` and options, scoring turns them
 * into a `ScoreResult` of candidates, and syndrome, risk, verdict and vitals checks join it in an
 * `EnhancedScoreResult`. Layers extend the same records through optional fields, so a missing
 * field says that its layer has not run or had nothing to add. `DiseaseEngine` ties the data to
 * the operations, and the layers call each other through that one object.
 */
import type { RiskLevel } from '@/db/recordTypes'
import type {
  CaseDefinition,
  ConfidenceBandName,
  DiseaseRecord,
  EngineRules,
  EventRecord,
  KnowledgeBase,
  LegacyDiseaseRecord,
} from '../knowledge/knowledgeTypes'
import type { CalibrationConstants } from './calibrationConstants'

/** What the engine takes and gives. Fields marked as set by a later layer are absent before it ran. */

export type { RiskLevel }
export type RoutingLevel = 'DISTRICT' | 'PHEOC' | 'NATIONAL'
export type ConfidenceBand = ConfidenceBandName
type AlertLevel = 'critical' | 'high' | 'medium' | 'low'
type RuleConfidence = 'HIGH' | 'MEDIUM' | 'LOW'
export type SyndromeCode =
  | 'VHF'
  | 'MENINGITIS'
  | 'NEUROLOGICAL'
  | 'BLOODY_DIARRHEA'
  | 'SARI'
  | 'JAUNDICE'
  | 'RASH_FEVER'
  | 'AWD'
  | 'ILI'
  | 'OTHER'
  | 'NONE'

/**
 * Open to further fields through the index signature. Their values are `unknown` and must be
 * narrowed before use, and a misspelt name compiles without complaint.
 */
export interface ClinicalContext {
  cluster_deaths_in_community?: boolean
  cluster_similar_illness?: boolean
  unusual_event_flag?: boolean
  days_since_onset?: number | null
  pregnant?: boolean
  [field: string]: unknown
}

/** Vaccine name to documented status, for example `yellow_fever` to `documented_valid`. */
export type VaccinationHistory = Record<string, string | undefined>

/**
 * Input of `scoreDiseases`. Unlike `ScoreOptions` it has no field for the officer's declaration,
 * which is dealt with after scoring by the guard rails.
 */
export interface MatchOptions {
  /** Diseases active where the traveller has been. */
  outbreak_context?: string[]
  vaccination_history?: VaccinationHistory
  clinical_context?: ClinicalContext
}

/**
 * A reading may be absent or null when it was not taken. Compare with null rather than by
 * truthiness, because 0 is a number like the others and would be lost.
 */
export interface EngineVitals {
  temperature_c?: number | null
  oxygen_saturation?: number | null
  pulse_rate?: number | null
  respiratory_rate?: number | null
  bp_systolic?: number | null
  /**
   * The same kind of context can also come in `ScoreOptions`; `buildMatchOptions` is given both
   * objects.
   */
  clinical_context?: ClinicalContext
}

/**
 * Both forms name one disease. Go through `declaredId` for the id instead of testing the form at
 * each use.
 */
export type DeclaredSuspicion = string | { disease_id: string; min_risk_level?: RiskLevel }

/**
 * The guard rails act on an officer's declaration only when `officer_override` is true and
 * `officer_declared_suspicion` is set; either one alone changes nothing there.
 */
export interface ScoreOptions {
  clinical_context?: ClinicalContext
  vaccination_history?: VaccinationHistory
  officer_declared_suspicion?: DeclaredSuspicion
  officer_override?: boolean
}

/**
 * Readers have to handle a plain string, a full record, and a record whose code or role is null or
 * absent.
 */
export type VisitedCountry = string | { country_code?: string | null; travel_role?: string | null }

/** A disease carries the summed terms, an event only its flag and score. */
export interface ScoreBreakdown {
  gate_score?: number
  symptom_score?: number
  exposure_score?: number
  syndrome_bonus?: number
  outbreak_bonus?: number
  vaccination_modifier?: number
  onset_modifier?: number
  absent_hallmark_penalty?: number
  contradiction_penalty?: number
  override_boost?: number
  vhf_bleeding_gate?: number
  vhf_gate_reason?: 'no_fever_no_bleeding' | 'no_bleeding' | 'no_fever'
  event_flag_present?: boolean
  event_score?: number
}

/** Independent pieces of evidence behind a candidate. */
export interface Supports {
  hallmarks: number
  specific_exposures: number
  syndrome_hi_spec: number
  override_with_exposure: number
  incubation_ok: number
  total: number
}

/**
 * The required fields must be filled even when there is nothing to report; the nullable ones then
 * hold null. Optional ones are simply left out.
 */
export interface CalibrationAdjustments {
  absent_symptom_extra: number
  nonspecific_hemorrhage: number
  outbreak_plausibility: number
  syndrome_other: number
  override_boost_scale_delta: number
  /**
   * Typed as `true` and not as boolean, so the field is either there or absent and the compiler
   * refuses an explicit false.
   */
  syndrome_support_suppressed?: true
  incubation_cap_applied: boolean
  incubation_cap_before: number | null
  vhf_plausibility_cap_before?: number
  promotion_cap_applied: null | 'strict_tier1_insufficient' | 'unsupported' | 'moderate'
  promotion_cap_before: number | null
  supports: Supports
  notes: string[]
}

/**
 * An accepted override carries this record at the top of the result, and the guard rails also hand
 * it to `declaredCandidate` to build the listed candidate.
 */
export interface OfficerOverrideExplanation {
  disease_id: string
  disease_name: string
  symptom_factors: { symptom: string; weight: number }[]
  exposure_factors: { exposure: string; weight: number }[]
  base_symptom_score: number
  base_exposure_score: number
  override_boost: number
  final_score: number
  confidence_band: ConfidenceBand
  rationale: string[]
}

export interface RequiredEvidence {
  symptoms: string[]
  exposures: string[]
}

/**
 * On refusal the guard rails copy `reason` and `required_evidence` into
 * `officer_override_rejected`, so both should make sense without the rest of this record.
 */
export interface OfficerOverrideEligibility {
  selectable: boolean
  reason: string
  required_evidence: RequiredEvidence | null
}

/**
 * Records are mutable and shared between lists. When the guard rails lower `final_score` in place,
 * the change shows in every list that holds the same record, so copy a candidate before changing
 * it for one list only.
 */
export interface DiagnosisCandidate {
  disease_id: string
  name: string
  final_score: number
  raw_score: number
  confidence_band: ConfidenceBand
  priority_tier: string
  ihr_category: string | null
  /**
   * Not safe for arithmetic without a check: floor cases store the word `mild` here, not a number.
   */
  severity: number | string
  cfr_pct: number | null
  /**
   * Decides more than display: the guard rails keep the isolation, referral and notification flags
   * only while a listed candidate is `critical` or `high`.
   */
  alert_level: AlertLevel
  matched_hallmarks: string[]
  matched_symptoms: string[]
  matched_exposures: string[]
  score_breakdown: ScoreBreakdown
  key_distinguishers: string[]
  recommended_tests: string[]
  immediate_actions: string[]
  differential_diseases: string[]
  /** Share of the listed scores, one decimal; null for a candidate outside the top list. */
  probability_like_percent: number | null
  /** Set by the syndrome layer. */
  syndrome_matched?: SyndromeCode
  /** The haemorrhagic-fever gate capped this candidate. */
  _suppressed?: true
  /** Set by the calibration layer. */
  calibration_adjustments?: CalibrationAdjustments
  /** Set by the guard rails. */
  _is_floor_case?: true
  _officer_forced?: true
  officer_explanation?: OfficerOverrideExplanation
}

/**
 * The optional counts are absent from results that were never scored. A non-case, for example,
 * carries just a symptom count of 0 and the baseline `non_case`.
 */
export interface InputSummary {
  symptoms_count: number
  confidence_baseline: 'sufficient' | 'very_low' | 'non_case' | 'floor'
  absent_count?: number
  exposures_count?: number
  outbreak_context?: string[]
  total_scored?: number
}

/**
 * `scoredResult` copies the first five fields one by one into the enhanced result. A field added
 * here does not reach callers of the whole analysis until it is copied there too.
 */
export interface ScoreResult {
  top_diagnoses: DiagnosisCandidate[]
  /** Every candidate of 25 or more. Shares its records with `top_diagnoses`. */
  all_reportable: DiagnosisCandidate[]
  overrides_fired: string[]
  global_flags: string[]
  input_summary: InputSummary
  /** Set by the syndrome layer. */
  derived_syndrome?: SyndromeCode
  syndrome_confidence?: RuleConfidence
  syndrome_reasoning?: string
  /** Set by the calibration layer. */
  calibration?: { version: string; unknown_conflicts_removed: string[] }
}

/** Each list that a rule carries must be met: `requires` in full, the others by one id. */
export interface SyndromeRule {
  readonly syndrome: SyndromeCode
  readonly priority: number
  readonly confidence: RuleConfidence
  /**
   * With `requires` [a, b] and `any` [c, d], the findings a, b, d meet the rule, while a, c, d do
   * not because b is missing.
   */
  readonly any?: readonly string[]
  readonly requires?: readonly string[]
  readonly requires_any2?: readonly string[]
  readonly requires_any_extra?: readonly string[]
  readonly reasoning: string
}

/**
 * Also filled in by hand for results without scoring, which use the syndrome `NONE`, an empty
 * criteria list and no `rule_id`.
 */
export interface SyndromeVerdict {
  syndrome: SyndromeCode
  confidence: RuleConfidence
  reasoning: string
  who_criteria_met: string[]
  rule_id?: number | null
}

/**
 * `scoredResult` repeats the level, routing and alert flag as `suggested_risk_level`,
 * `suggested_routing` and `ihr_notification_required`. A layer that changes one copy must change
 * the other.
 */
export interface IhrRisk {
  risk_level: RiskLevel
  routing_level: RoutingLevel
  ihr_alert_required: boolean
  ihr_tier: null | 'TIER_1_ALWAYS_NOTIFIABLE' | 'TIER_2_ANNEX2'
  triggered_rules: string[]
  reasoning: string[]
}

/** A forced score carries only `isNonCase` and `reasoning`. */
export interface NonCaseVerdict {
  /**
   * The field that `createEnhancedResult` branches on; the rest of the verdict travels on
   * unchanged as `non_case`.
   */
  isNonCase: boolean
  reasons?: string[]
  recommended_syndrome?: SyndromeCode | null
  recommended_disposition?: 'RELEASED' | 'NO_CURRENT_MATCH' | null
  can_override?: boolean
  override_warning?: string | null
  reasoning?: string
}

export interface IhrEscalationRule {
  readonly id: string
  readonly description: string
  /**
   * Receives flags as well as candidates and vitals, so a rule can apply even when no disease was
   * ranked.
   */
  readonly applies: (
    candidates: readonly DiagnosisCandidate[],
    vitals: EngineVitals,
    flags: readonly string[],
  ) => boolean
  readonly risk_level: RiskLevel
  readonly routing: RoutingLevel
  readonly reasoning: string
}

export type VitalKey = 'temperature' | 'pulse' | 'respiratory' | 'spo2' | 'bp'
export interface VitalAlert {
  level: 'CRITICAL' | 'HIGH' | 'ELEVATED' | 'WARNING' | 'MILD'
  msg: string
}

export interface ClinicalValidation {
  /**
   * Partial, so looking up a reading may give undefined; check before using its level or message.
   */
  vital_alerts: Partial<Record<VitalKey, VitalAlert>>
  critical_flags: string[]
  clinical_warnings: string[]
  /**
   * Becomes `show_emergency_banner` in both the scored and the non-case result.
   */
  needs_emergency_triage: boolean
}

/**
 * Layers spread an inner result and replace some fields. Several fields are derived from others,
 * such as `top_disease_id` from the first entry of `top_diagnoses`, so a layer that changes the
 * list has to set them again.
 */
export interface EnhancedScoreResult {
  top_diagnoses: DiagnosisCandidate[]
  all_reportable: DiagnosisCandidate[]
  overrides_fired: string[]
  global_flags: string[]
  input_summary: InputSummary
  syndrome: SyndromeVerdict
  ihr_risk: IhrRisk
  non_case: NonCaseVerdict
  /** After an engine fault only `needs_emergency_triage` is there. */
  clinical_validation: Partial<ClinicalValidation> & Pick<ClinicalValidation, 'needs_emergency_triage'>
  outbreak_context_used: string[]
  is_non_case: boolean
  ihr_notification_required: boolean
  show_emergency_banner: boolean
  /**
   * Null when `top_diagnoses` is empty, as is the confidence below it.
   */
  top_disease_id: string | null
  top_disease_confidence: ConfidenceBand | null
  suggested_risk_level: RiskLevel
  suggested_routing: RoutingLevel
  calibration_version?: string
  officer_declared_suspicion?: DeclaredSuspicion
  /**
   * Never present together with `officer_override_rejected`: the guard rails return one of them,
   * or neither when no override was asked for or the declared disease cannot be explained.
   */
  officer_override_accepted?: {
    disease_id: string
    disease_name: string
    explanation: OfficerOverrideExplanation
  }
  officer_override_rejected?: {
    disease_id: string
    disease_name: string
    reason: string
    required_evidence: RequiredEvidence | null
  }
  /**
   * Present once the guard rails have run. The two literal `true` fields are constant; the other
   * two record which gates applied to this traveller.
   */
  executive_guard_rails?: {
    applied: true
    vhf_gate_open: boolean
    skin_only_pool: boolean
    output_capped: true
  }
}

/**
 * Expects outbreak context ready-made in `options`, whereas `GetEnhancedScoreResult` takes the
 * visited countries from which it is worked out.
 */
export type ScoreDiseases = (
  present: readonly string[],
  absent?: readonly string[],
  exposures?: readonly string[],
  options?: MatchOptions,
) => ScoreResult

/**
 * Shared by the inner analysis and by `withGuardRails`, which takes one such function and returns
 * another. Keeping the signature the same is what lets layers be stacked.
 */
export type GetEnhancedScoreResult = (
  present?: readonly string[],
  absent?: readonly string[],
  exposures?: readonly string[],
  visited?: readonly VisitedCountry[],
  vitals?: EngineVitals,
  options?: ScoreOptions,
) => EnhancedScoreResult

/** A case definition as shown for any disease, retired ones included. */
export type CaseDefinitionAnswer = {
  /**
   * Keys follow `CaseDefinition`, so a field added there is allowed here at once. Each may be
   * absent or null.
   */
  readonly [field in keyof CaseDefinition]?: string | null
}

export interface ThresholdAnswer {
  /** One case is enough to tell that the threshold is reached. */
  measurable: boolean
  kind:
    | 'single_case'
    | 'aggregate_per_facility'
    | 'population_attack_rate'
    | 'seasonal_baseline'
    | 'narrative'
    | 'unknown'
  text: string
}

/**
 * Separates what can be ranked from what can only be looked up: `diseases` is typed with this
 * union, while `getDiseaseById` may also return a retired record.
 */
export type ScoredDisease = DiseaseRecord | EventRecord
export type AnyDisease = ScoredDisease | LegacyDiseaseRecord

/** The assembled knowledge base: the data and every operation over it. */
export interface DiseaseEngine extends KnowledgeBase {
  /**
   * Adds the calibration constants and the two officer override functions to the rules that come
   * with the knowledge base.
   */
  readonly engine: EngineRules & {
    readonly formula: { readonly calibration: CalibrationConstants }
    readonly getOfficerOverrideEligibility: (
      id: string,
      present: readonly string[],
      exposures?: readonly string[],
      vitals?: EngineVitals,
    ) => OfficerOverrideEligibility
    /**
     * Null leads the guard rails to ignore the declaration before they ask whether it is eligible.
     */
    readonly buildOfficerOverrideExplanation: (
      id: string,
      present: readonly string[],
      exposures?: readonly string[],
      vitals?: EngineVitals,
    ) => OfficerOverrideExplanation | null
  }
  readonly diseases: readonly ScoredDisease[]
  /**
   * The operations, unlike `engine` and `diseases`, are not readonly, so one can be replaced by a
   * wrapped version. Code that calls through this object then gets the wrapper.
   */
  scoreDiseases: ScoreDiseases
  getEnhancedScoreResult: GetEnhancedScoreResult
  /** Retired diseases are found too, unless `includeLegacy` is false. */
  getDiseaseById: (id: string | null | undefined, options?: { includeLegacy?: boolean }) => AnyDisease | null
  buildOutbreakContext: (visited?: readonly VisitedCountry[]) => string[]
  deriveWHOSyndrome: (present?: readonly string[], context?: unknown) => SyndromeVerdict
  getNonCaseVerdict: (
    present?: readonly string[],
    absent?: readonly string[],
    vitals?: EngineVitals,
  ) => NonCaseVerdict
  validateClinicalData: (present?: readonly string[], vitals?: EngineVitals) => ClinicalValidation
  /**
   * Accepts a partial result, so an implementation must cope with missing lists.
   */
  computeIHRRiskLevel: (
    result: Partial<ScoreResult>,
    vitals?: EngineVitals,
    flags?: readonly string[],
  ) => IhrRisk
  getWHOCaseDefinition: (id: string) => CaseDefinitionAnswer | null
  evaluateIDSRThresholds: (id: string) => { alert: ThresholdAnswer; epidemic: ThresholdAnswer } | null
  syndrome_rules: readonly SyndromeRule[]
  ihr_escalation_rules: readonly IhrEscalationRule[]
  engine_to_who_syndrome: Readonly<Record<string, SyndromeCode>>
  IDSR_PHEIC_DISEASES: readonly string[]
  IDSR_AHF_DISEASES: readonly string[]
  /** Second names of the members above. */
  deriveIDSRSyndrome: DiseaseEngine['deriveWHOSyndrome']
  /**
   * Typed by lookup, so a changed signature carries over to the second name by itself.
   */
  getIDSRCaseDefinition: DiseaseEngine['getWHOCaseDefinition']
  engine_to_idsr_syndrome: DiseaseEngine['engine_to_who_syndrome']
}

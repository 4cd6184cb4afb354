/** Tiers from most to least urgent; the order breaks ties between equal scores. */
export type PriorityTier =
  | 'tier_1_ihr_critical'
  | 'tier_2_ihr_annex2'
  | 'tier_2_ihr_equivalent'
  | 'tier_3_who_notifiable'
  | 'tier_4_syndromic'

export type IdsrCategory =
  'pheic' | 'epidemic_prone' | 'eradication_elimination' | 'other_major_public_health'

export type AlertLevel = 'medium' | 'high' | 'critical'

export type ConfidenceBandName = 'very_high' | 'high' | 'moderate' | 'low' | 'minimal'

/** Points by symptom id, exposure code or disease id. Look codes from outside up with `Object.hasOwn`. */
export type Points = Readonly<Record<string, number>>

export interface Gates {
  readonly required_all?: readonly string[]
  readonly required_any: readonly string[]
  /** That the member exists, even with an empty list, waives `required_any`. */
  readonly soft_require_any?: readonly string[]
  readonly hard_fail_if_absent: readonly string[]
}

export interface CaseDefinition {
  readonly suspected: string
  readonly probable: string
  readonly confirmed: string
  readonly ihr_category: string
  readonly source: string
  /** A mandatory instruction for the officer. */
  readonly poe_action?: string
}

interface ScoredRecord {
  readonly id: string
  readonly name: string
  readonly priority_tier: PriorityTier
  readonly idsr_category: IdsrCategory
  readonly idsr_source_ref: string
  readonly case_definition: { readonly suspected: string }
  readonly alert_threshold: string
  readonly epidemic_threshold: string
  /** 1 to 5, 5 gravest. */
  readonly severity: number
  readonly syndromes: readonly string[]
  readonly alert_level_if_top_ranked: AlertLevel
  readonly immediate_actions: readonly string[]
  /** Two-letter country codes, added when the knowledge base is assembled. */
  readonly endemic_countries?: readonly string[]
  /** Added when the knowledge base is assembled, to diseases that have one. */
  readonly who_case_definition?: CaseDefinition
}

export interface DiseaseRecord extends ScoredRecord {
  readonly category: 'disease'
  /** The range shown to officers; the engine reckons with `incubation_days`. */
  readonly incubation_period_days: { readonly min: number; readonly max: number } | null
  readonly who_category: string
  readonly case_fatality_rate_pct: number
  readonly incubation_days: { readonly min: number; readonly max: number; readonly typical: string } | null
  readonly gates: Gates
  readonly hallmarks: readonly string[]
  readonly key_distinguishers: readonly string[]
  readonly symptom_weights: Points
  readonly absent_hallmark_penalties: Points
  readonly exposure_weights: Points
  readonly negative_weights: Points
  /** 0 stands for the engine's default bonus. */
  readonly outbreak_bonus: number
  readonly recommended_tests: readonly string[]
  /** Points by vaccine, then by vaccination status. */
  readonly vaccination_modifiers: Readonly<Record<string, Points>>
  /** Points by window: "days_since_onset_2_to_21" or "days_since_onset_7_or_more". */
  readonly onset_modifiers: Points
  readonly who_basis: string
}

/** A public-health event: scored by a flag of the clinical context, never by symptoms. */
export interface EventRecord extends ScoredRecord {
  readonly category: 'event'
  readonly incubation_period_days: null
}

/** A retired disease, kept so that old cases still show its name and definition. */
export interface LegacyDiseaseRecord {
  readonly id: string
  readonly name: string
  readonly deprecated_since: string
  readonly deprecation_reason: string
  readonly idsr_source_ref: null
  readonly who_case_definition: {
    readonly suspected: string
    readonly probable: string
    readonly confirmed: string
    readonly source: string
  }
}

export interface ConfidenceBand {
  readonly band: ConfidenceBandName
  readonly min_score: number
  readonly color: string
  readonly poe_action: string
}

export interface TriageOverride {
  readonly rule_id: string
  readonly priority: number
  readonly description: string
  readonly when_all?: readonly string[]
  /** Symptom ids and exposure codes; only together with `when_all`. */
  readonly and_any?: readonly string[]
  readonly when_any?: readonly string[]
  /** Marks a rule that is not evaluated against the inputs. */
  readonly applies_to_tiers?: readonly PriorityTier[]
  readonly effect: {
    readonly boost_diseases?: Points
    /** Positive numbers that are subtracted. */
    readonly penalize_diseases?: Points
    readonly force_alert_level?: AlertLevel
    readonly mandatory_actions?: readonly string[]
  }
}

export interface ScoringFormula {
  readonly description: string
  readonly gate_pass_bonus: number
  readonly gate_soft_fail_penalty: number
  readonly gate_hard_fail_penalty: number
  readonly syndrome_bonus_match: number
  readonly outbreak_bonus_default: number
  readonly documented_valid_vaccination_reduction_default: number
  readonly strong_documented_vaccination_reduction: number
  readonly contradiction_penalty_default: number
  readonly absent_mandatory_hallmark_penalty: number
  readonly max_score_cap: number
  readonly min_score_floor: number
  readonly absent_penalise_only_if_sensitivity_gte: number
}

export interface EngineRules {
  readonly name: string
  readonly ranking_principles: readonly string[]
  readonly formula: ScoringFormula
  readonly normalization: {
    readonly rank_to_probability_like_percent: string
    readonly confidence_bands: readonly ConfidenceBand[]
    readonly minimum_data_rule: string
  }
  readonly triage_overrides: readonly TriageOverride[]
  readonly output_sorting: readonly string[]
}

interface Source {
  readonly id: string
  readonly title: string
  readonly url?: string
  readonly notes?: string
}

export interface KnowledgeBase {
  readonly metadata: Readonly<Record<string, string | number>>
  readonly sources: readonly Source[]
  readonly engine: EngineRules
  readonly input_schema: Readonly<Record<string, unknown>>
  readonly symptom_catalog: readonly {
    readonly id: string
    readonly label: string
    readonly who_priority: boolean
  }[]
  readonly exposure_catalog: readonly { readonly id: string; readonly label: string }[]
  readonly priority_tiers: Readonly<Record<PriorityTier, string>>
  /** The order breaks the last ties between candidates: never sort it in place. */
  readonly diseases: readonly (DiseaseRecord | EventRecord)[]
  readonly legacy_diseases: readonly LegacyDiseaseRecord[]
}

/** What the engine is assembled from: the knowledge base and the two tables that enrich its records. */
export interface KnowledgeData extends KnowledgeBase {
  /** Two-letter country codes by disease id. */
  readonly endemicCountries: Readonly<Record<string, readonly string[]>>
  /** By disease id. */
  readonly caseDefinitions: Readonly<Record<string, CaseDefinition>>
}

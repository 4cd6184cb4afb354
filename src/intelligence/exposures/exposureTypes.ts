type ExposureRiskLevel = 'VERY_HIGH' | 'HIGH' | 'MODERATE'

export interface ExposureQuestion {
  readonly code: string
  readonly label: string
  readonly description: string
  readonly category: string
  readonly risk_level: ExposureRiskLevel
  readonly lookback_days: number
  /** What a YES tells the disease engine. */
  readonly engine_codes: readonly string[]
  /** Some name a retired disease or one without a record. */
  readonly priority_diseases: readonly string[]
  readonly who_ihr_ref: string
  readonly requires_details: boolean
  readonly screening_questions: readonly string[]
  readonly critical_flag?: true
  readonly critical_message?: string
  readonly who_info_modal?: {
    readonly definition: string
    readonly clinical_signs: string
    readonly rash_distribution?: string
    readonly progression?: string
    readonly differentiation: string
    readonly who_source: string
  }
}

/** An officer's answer to one question, as a stored exposure row holds it. */
export interface ExposureAnswer {
  readonly exposure_code?: string | null
  readonly response?: string | null
  readonly details?: string | null
}

export interface ExposureSummary {
  yes_count: number
  no_count: number
  unknown_count: number
  high_risk_exposures: string[]
  engine_codes_activated: string[]
  critical_flags: string[]
  clinical_narrative: string
}

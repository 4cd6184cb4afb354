/*
 * Describes what goes into a clinical report and what comes out of it. Every field of the context
 * is optional, so an empty object is a valid case and readers must cope with gaps. The finished
 * report has no optional fields: a text that does not apply is an empty string, not a missing
 * property.
 */
import type { EngineVitals } from '../../engine/engineTypes'
import type { ExposureAnswer } from '../../exposures/exposureTypes'

interface VisitedCountryRow {
  readonly country_code?: string | null
  readonly travel_role?: string | null
}

export interface OfficerOverride {
  readonly syndromeOverridden?: boolean
  readonly riskOverridden?: boolean
  readonly overrideNonCase?: boolean
  readonly addedDiseases?: readonly string[]
  readonly overrideNote?: string | null
}

/** The case behind the analysis, as the officer recorded it. */
export interface ClinicalReportContext {
  readonly vitals?: Omit<EngineVitals, 'clinical_context'>
  readonly presentSymptoms?: readonly string[]
  readonly absentSymptoms?: readonly string[]
  readonly visitedCountries?: readonly VisitedCountryRow[]
  readonly exposures?: readonly ExposureAnswer[]
  readonly travelerDirection?: string | null
  readonly poeCode?: string | null
  readonly travelerGender?: string | null
  readonly travelerAge?: number | null
  readonly officerOverride?: OfficerOverride
}

export type ClinicalVerdict =
  'NON_CASE' | 'LOW_PROBABILITY' | 'MODERATE_CONCERN' | 'HIGH_PROBABILITY' | 'CRITICAL_EMERGENCY'

export interface ClinicalReportSection {
  id: string
  title: string
  severity: 'ok' | 'low' | 'moderate' | 'high' | 'critical'
  icon: string
  paragraphs: string[]
  bullets: string[]
}

export interface ClinicalReport {
  verdict: ClinicalVerdict
  headline: string
  /**
   * Not a plain function of the verdict: a critical emergency can carry one of two colours,
   * depending on which protocol flag was raised.
   */
  risk_color: string
  sections: ClinicalReportSection[]
  summary_brief: string
  /** Empty when no notification is due. */
  ihr_notification_text: string
  sms_alert: string
  printable_text: string
  generated_at: string
}

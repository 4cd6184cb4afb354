/*
 * Describes what a report is built from and what it delivers: the optional context of a case, the
 * sections, the summary and the finished report.
 */
import type { RiskLevel, RoutingLevel, VisitedCountry } from '../../engine/engineTypes'

export interface IntelligenceReportSection {
  /**
   * Identifies the section within a report; disease sections carry their rank, as in disease_2.
   */
  id: string
  title: string
  level: 'critical' | 'high' | 'medium' | 'low' | 'info'
  body: string
  /** An empty text is an empty line; a bullet may hold several lines. */
  bullets: string[]
}

/**
 * Every field is optional, so code that reads the context needs a fallback for each.
 */
export interface IntelligenceReportContext {
  readonly poe_code?: string | null
  readonly district_code?: string | null
  readonly officer_name?: string | null
  readonly traveler_gender?: string | null
  readonly traveler_age_years?: number | null
  readonly traveler_nationality?: string | null
  readonly present_symptoms?: readonly string[]
  readonly absent_symptoms?: readonly string[]
  readonly visited_countries?: readonly VisitedCountry[]
  /** Exposures answered YES, in the caller's words. */
  readonly exposures_yes?: readonly string[]
}

/**
 * Adds the non-case to the engine's risk levels, for reports without a risk to grade.
 */
export type ReportAlertLevel = RiskLevel | 'NON_CASE'

export interface IntelligenceReportSummary {
  headline: string
  /**
   * A disease id, "NON_CASE" for a non-case, or null when nothing was ranked.
   */
  top_diagnosis: string | null
  confidence: string | null
  ihr_required: boolean
  routing: RoutingLevel
  alert_level: ReportAlertLevel
  action_required: string
}

export interface IntelligenceReport {
  report_id: string
  generated_at: string
  algorithm_version: string
  intelligence_version: string
  alert_level: ReportAlertLevel
  sections: IntelligenceReportSection[]
  summary: IntelligenceReportSummary
  /**
   * The same sections as above, written out as one text.
   */
  plain_text: string
}

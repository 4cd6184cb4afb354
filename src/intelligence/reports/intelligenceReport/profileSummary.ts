/*
 * Builds the opening section of the report from an audited case. The non-case flag selects one of
 * two texts, and the alert level independently sets the severity of the section. Both texts are
 * arrays of lines in which an empty string makes a blank line once they are joined. A missing
 * leading candidate is handled within the diagnosis text, so this builder returns a section for
 * every case.
 */
import { TEXTBOOK } from '../references'
import type { AuditedCase, SectionBuilder } from './auditedCase'
import type { IntelligenceReportSection, ReportAlertLevel } from './intelligenceReportTypes'

/**
 * Being a full Record, this table stops compiling if ReportAlertLevel gains a member without a
 * section level here.
 */
const LEVELS: Record<ReportAlertLevel, IntelligenceReportSection['level']> = {
  NON_CASE: 'info',
  LOW: 'low',
  MEDIUM: 'medium',
  HIGH: 'high',
  CRITICAL: 'critical',
}

/**
 * Absent parts are dropped before joining, so no stray spaces or empty brackets remain: "F", 34
 * and "UG" give "F 34 y/o (UG)", and without the age "F (UG)". With no details at all the word
 * "Traveller" is used.
 */
const travellerLabel = ({ context }: AuditedCase): string =>
  [
    context.traveler_gender,
    context.traveler_age_years && `${context.traveler_age_years} y/o`,
    context.traveler_nationality && `(${context.traveler_nationality})`,
  ]
    .filter(Boolean)
    .join(' ') || 'Traveller'

const nonCaseSummary = ({ result, poe }: AuditedCase): string[] => [
  'CLASSIFICATION: NON-CASE (No Clinical Indicators)',
  '',
  `The ROR URA Disease Intelligence Engine evaluated the clinical data submitted for this traveller at ${poe} and found no confirmed symptoms or clinical indicators consistent with a notifiable infectious disease. ${(result.non_case.reasons ?? []).join(' ')}`,
  '',
  'RECOMMENDATION: Standard precautionary release. Document assessment. No IHR notification required. Officer retains clinical authority to override this classification if examination findings not captured in the digital assessment suggest otherwise.',
]

/**
 * Reads the scores, tier and routing already settled in the audited case and only words them.
 */
function diagnosisSummary(audited: AuditedCase): string[] {
  const { result, top, context, alertLevel, routing, poe } = audited
  // Must come before the main text, which reads the name and score of top without further checks.
  if (!top)
    return [
      'Insufficient clinical data to generate a primary diagnosis. The engine requires at least 2 confirmed symptoms for a reliable assessment.',
    ]
  // Counts that are undefined print as 0, so the sentence stays readable when the input summary is
  // incomplete.
  const { symptoms_count = 0, absent_count = 0, exposures_count = 0 } = result.input_summary
  const officer = context.officer_name ? `Officer: ${context.officer_name}. ` : ''
  return [
    `PRIMARY SUSPECTED DIAGNOSIS: ${top.name.toUpperCase()}`,
    `Score: ${top.final_score}/100 | Confidence Band: ${(top.confidence_band ?? '').toUpperCase()} CONFIDENCE | Risk Level: ${alertLevel} | IHR Tier: ${result.ihr_risk.ihr_tier || 'Standard Pathway'}`,
    '',
    `The ROR URA Disease Intelligence Engine, running the ROR-URA Unified Explainable Matcher v3 with symptom weights taken from ${TEXTBOOK}, assessed the clinical presentation of a ${travellerLabel(audited)} at ${poe}. ${officer}The engine evaluated ${symptoms_count} confirmed-present symptoms, ${absent_count} confirmed-absent symptoms, ${exposures_count} exposure signals, and travel history across ${result.outbreak_context_used.length} endemic disease zones.`,
    '',
    result.ihr_risk.ihr_alert_required
      ? `THIS CASE REQUIRES IMMEDIATE IHR NOTIFICATION (routed to ${routing}).`
      : 'Standard notification pathway applies.',
    '',
    "This output is evidence-based decision support and not a confirmed diagnosis. It must be read together with the officer's own clinical examination. A definitive diagnosis requires laboratory confirmation under WHO and national protocols.",
  ]
}

/**
 * The chosen function is called with the whole audited case, so both summaries must keep the same
 * signature and return lines.
 */
export const executiveSummary: SectionBuilder = (audited) => ({
  id: 'executive_summary',
  title: '📋 EXECUTIVE SUMMARY',
  level: LEVELS[audited.alertLevel],
  body: (audited.result.is_non_case ? nonCaseSummary : diagnosisSummary)(audited).join('\n'),
  bullets: [],
})

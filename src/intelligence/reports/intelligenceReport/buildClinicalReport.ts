/*
 * Turns one engine result into a complete report: ordered sections, a short summary and a
 * plain-text version. The result is first settled into an audited case, from which the section
 * builders and the summary draw, so the parts agree on alert level and routing. Builders answer
 * null when they have nothing to say, and those gaps are removed before the sections reach the
 * plain text.
 */
import type { DiseaseEngine } from '../../engine/engineTypes'
import { profileOf, type ReportedResult } from '../reportInputs'
import { algorithmTransparency } from './algorithmTransparency'
import { auditCase, type AuditedCase } from './auditedCase'
import { dataQuality } from './dataQuality'
import { buildDiseaseSection } from './diseaseSection'
import { executiveSummary } from './profileSummary'
import { exposureProfile } from './exposureProfile'
import { ihrNotification } from './ihrNotification'
import { plainText } from './plainText'
import { recommendedActions } from './profileActions'
import { ruledOutDiseases } from './ruledOutDiseases'
import { syndromeClassification } from './syndromeClassification'
import { travelAnalysis } from './travelAnalysis'
import { buildTriageOverrideSection } from './profileTriage'
import type {
  IntelligenceReport,
  IntelligenceReportContext,
  IntelligenceReportSection,
  IntelligenceReportSummary,
} from './intelligenceReportTypes'
import { vitalSigns } from './profileVitalSigns'

/** A candidate without a record has no section; the places of the others stay as they are. */
function diseaseSections({ diseases, result, context }: AuditedCase): IntelligenceReportSection[] {
  // A non-case gets no disease analysis, even if the result carries ranked candidates.
  if (result.is_non_case) return []
  // At most five candidates are written out. The index comes from the full ranking, so with no
  // record for the first candidate the second still becomes disease_2.
  return result.top_diagnoses.slice(0, 5).flatMap((candidate, index) => {
    const record = profileOf(diseases, candidate.disease_id)
    if (!record) return []
    return buildDiseaseSection(
      index + 1,
      candidate,
      record,
      context.present_symptoms,
      context.absent_symptoms,
      context.visited_countries,
      result.outbreak_context_used,
      index === 0 ? result.top_diagnoses[1] : undefined,
    )
  })
}

/**
 * The order of this list is the order in the report and in its plain text. The override builder
 * receives only the fired overrides, so the check for an empty list is made here.
 */
const sectionsOf = (audited: AuditedCase): IntelligenceReportSection[] =>
  [
    executiveSummary(audited),
    ihrNotification(audited),
    audited.result.overrides_fired.length > 0
      ? buildTriageOverrideSection(audited.result.overrides_fired)
      : null,
    syndromeClassification(audited),
    ...diseaseSections(audited),
    ruledOutDiseases(audited),
    vitalSigns(audited),
    travelAnalysis(audited),
    exposureProfile(audited),
    recommendedActions(audited),
    dataQuality(audited),
    algorithmTransparency(audited),
  ].filter((section) => section !== null)

/**
 * The non-case branch comes first, so a ranked candidate cannot replace its fixed wording.
 * Otherwise the first candidate supplies the headline, such as "Cholera [high confidence, score
 * 60/100]", and with no candidate the diagnosis and confidence are null.
 */
function summarise({ result, top, alertLevel, routing }: AuditedCase): IntelligenceReportSummary {
  const shared = {
    ihr_required: result.ihr_risk.ihr_alert_required ?? false,
    routing,
    alert_level: alertLevel,
  }
  if (result.is_non_case)
    return {
      headline: 'NON-CASE — No clinical indicators detected',
      top_diagnosis: 'NON_CASE',
      confidence: 'HIGH (non-case)',
      action_required: 'Standard release — document',
      ...shared,
    }
  return {
    headline: top
      ? `${top.name} [${top.confidence_band ?? 'low'} confidence, score ${top.final_score}/100]`
      : 'Insufficient data',
    top_diagnosis: top?.disease_id ?? null,
    confidence: top?.confidence_band ?? null,
    action_required: result.global_flags.includes('NEEDS_IMMEDIATE_ISOLATION')
      ? 'IMMEDIATE ISOLATION'
      : 'Secondary screening and clinical assessment required',
    ...shared,
  }
}

/**
 * Joins the time in milliseconds with up to five base-36 characters of the random fraction; the
 * slice skips the leading "0.". A short fraction gives a short ending: 0.5 is "0.i" and ends in I.
 */
const reportId = (moment: Date, random: number): string =>
  `RPT-${moment.getTime()}-${random.toString(36).slice(2, 7).toUpperCase()}`

/** One analysis written out for an audit: every term of every ranked score, with its sources. */
export function buildClinicalReport(
  diseases: DiseaseEngine,
  result?: ReportedResult | null,
  context?: IntelligenceReportContext | null,
  now: () => Date = () => new Date(),
  random: () => number = Math.random,
): IntelligenceReport {
  // A null context becomes an empty one here; a missing result is completed inside the audit.
  const audited = auditCase(diseases, result, context ?? {})
  const sections = sectionsOf(audited)
  // The same timestamp text goes into the report and its plain text, so the two match. It is in
  // UTC.
  const generatedAt = now().toISOString()
  return {
    report_id: reportId(now(), random()),
    generated_at: generatedAt,
    algorithm_version: diseases.engine.name,
    intelligence_version: 'Diseases_intelligence v1.0.0',
    alert_level: audited.alertLevel,
    sections,
    summary: summarise(audited),
    plain_text: plainText(audited, generatedAt, sections),
  }
}

/*
 * Assembles the clinical report from one analysis. The case is opened once, combining engine,
 * result, context and time, and the section builders and notice writers then all read from that
 * shared object. The printable text comes after the sections because it is made from them.
 */
import type { DiseaseEngine } from '../../engine/engineTypes'
import type { ReportedResult } from '../reportInputs'
import { clinicalPresentation } from './clinicalPresentation'
import { confidenceLimitations } from './confidenceLimitations'
import { differentialDiagnosis } from './differentialDiagnosis'
import { executiveSummary } from './clinicalSummary'
import { exposureAnalysis } from './exposureAnalysis'
import { internationalFramework } from './internationalFramework'
import { briefSummary, ihrNotification, smsAlert } from './clinicalNotices'
import { officerOverride } from './clinicalOverride'
import { printableText } from './printableText'
import { openReport, type SectionBuilder } from './reportCase'
import { requiredActions } from './requiredActions'
import { scoringMethodology } from './scoringMethodology'
import { travelContext } from './travelContext'
import type { ClinicalReport, ClinicalReportContext } from './clinicalReportTypes'

/**
 * Sets the order in which the sections appear, on screen and in print. The numbers are written in
 * the titles, not derived from this list, so moving a builder means renumbering its title too.
 */
const SECTIONS: readonly SectionBuilder[] = [
  executiveSummary,
  clinicalPresentation,
  scoringMethodology,
  travelContext,
  exposureAnalysis,
  internationalFramework,
  differentialDiagnosis,
  requiredActions,
  confidenceLimitations,
  officerOverride,
]

/** One analysis explained to the officer who made it: verdict, numbered sections and the texts to send on. */
export function generateClinicalReport(
  diseases: DiseaseEngine,
  result?: ReportedResult | null,
  context?: ClinicalReportContext | null,
  now: () => Date = () => new Date(),
): ClinicalReport {
  // The clock is read just once, so one moment serves the whole report.
  const report = openReport(diseases, result, context ?? {}, now())
  // A builder that returns null has nothing to say about this case; the empty list removes it
  // without leaving a hole.
  const sections = SECTIONS.flatMap((build) => build(report) ?? [])
  return {
    verdict: report.verdict,
    headline: report.headline,
    risk_color: report.risk_color,
    sections,
    summary_brief: briefSummary(report),
    ihr_notification_text: ihrNotification(report),
    sms_alert: smsAlert(report),
    printable_text: printableText(report, sections),
    generated_at: report.generated_at,
  }
}

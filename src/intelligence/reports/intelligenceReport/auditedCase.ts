/*
 * Settles one case before the report is written: the given result is completed, the leading
 * candidate is picked and missing risk values get their defaults. The section builders then read
 * one shared value, so they agree on alert level, routing and place.
 */
import type { DiagnosisCandidate, DiseaseEngine, RoutingLevel } from '../../engine/engineTypes'
import { completeResult, profileOf, type ReportedResult } from '../reportInputs'
import { codeLabel } from './reportText'
import type {
  IntelligenceReportContext,
  IntelligenceReportSection,
  ReportAlertLevel,
} from './intelligenceReportTypes'

/** What the sections of one report draw on. */
export interface AuditedCase {
  readonly diseases: DiseaseEngine
  readonly result: Required<ReportedResult>
  readonly context: IntelligenceReportContext
  /**
   * The first ranked candidate; undefined when nothing was ranked, which builders have to handle.
   */
  readonly top: DiagnosisCandidate | undefined
  readonly alertLevel: ReportAlertLevel
  readonly routing: RoutingLevel
  readonly poe: string
}

/** Answers none when the case gives the section nothing to say. */
export type SectionBuilder = (audited: AuditedCase) => IntelligenceReportSection | null

/**
 * A non-case takes precedence over the risk level; a missing level becomes LOW and a missing
 * routing DISTRICT. Blank codes drop out of the place: POE-7 and North give "POE-7, North", North
 * alone gives "North", and neither gives "Point of Entry".
 */
export function auditCase(
  diseases: DiseaseEngine,
  given: ReportedResult | null | undefined,
  context: IntelligenceReportContext,
): AuditedCase {
  const result = completeResult(given)
  const { risk_level, routing_level } = result.ihr_risk
  return {
    diseases,
    result,
    context,
    top: result.top_diagnoses[0],
    alertLevel: result.is_non_case ? 'NON_CASE' : (risk_level ?? 'LOW'),
    routing: routing_level ?? 'DISTRICT',
    poe: [context.poe_code, context.district_code].filter(Boolean).join(', ') || 'Point of Entry',
  }
}

/**
 * Falls back to wording made from the id when the engine has no record for it.
 */
export const diseaseLabel = (diseases: DiseaseEngine, id: string): string =>
  profileOf(diseases, id)?.name ?? codeLabel(id)

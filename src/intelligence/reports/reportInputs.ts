import type {
  ClinicalValidation,
  DiagnosisCandidate,
  DiseaseEngine,
  EnhancedScoreResult,
  IhrRisk,
  InputSummary,
  NonCaseVerdict,
  ScoredDisease,
  SyndromeVerdict,
} from '../engine/engineTypes'
import type { DiseaseRecord } from '../knowledge/knowledgeTypes'

/** An analysis as the reports take it: whatever is missing reads as empty. */
export interface ReportedResult {
  readonly is_non_case?: boolean
  readonly top_diagnoses?: readonly DiagnosisCandidate[]
  readonly all_reportable?: readonly DiagnosisCandidate[]
  readonly overrides_fired?: readonly string[]
  readonly global_flags?: readonly string[]
  readonly outbreak_context_used?: readonly string[]
  readonly syndrome?: Partial<SyndromeVerdict>
  readonly ihr_risk?: Partial<IhrRisk>
  readonly non_case?: Partial<NonCaseVerdict>
  readonly clinical_validation?: Partial<ClinicalValidation>
  readonly input_summary?: Partial<InputSummary>
}

/** Stored results of older versions lack some of a candidate's lists. */
const completeCandidate = (candidate: DiagnosisCandidate): DiagnosisCandidate => ({
  ...candidate,
  matched_hallmarks: candidate.matched_hallmarks ?? [],
  matched_symptoms: candidate.matched_symptoms ?? [],
  matched_exposures: candidate.matched_exposures ?? [],
  key_distinguishers: candidate.key_distinguishers ?? [],
  recommended_tests: candidate.recommended_tests ?? [],
  immediate_actions: candidate.immediate_actions ?? [],
})

export const completeResult = (
  result: ReportedResult | EnhancedScoreResult | null | undefined,
): Required<ReportedResult> => ({
  is_non_case: result?.is_non_case === true,
  top_diagnoses: (result?.top_diagnoses ?? []).map(completeCandidate),
  all_reportable: (result?.all_reportable ?? []).map(completeCandidate),
  overrides_fired: result?.overrides_fired ?? [],
  global_flags: result?.global_flags ?? [],
  outbreak_context_used: result?.outbreak_context_used ?? [],
  syndrome: result?.syndrome ?? {},
  ihr_risk: result?.ihr_risk ?? {},
  non_case: result?.non_case ?? {},
  clinical_validation: result?.clinical_validation ?? {},
  input_summary: result?.input_summary ?? {},
})

/** A scored record of either kind: an event has no gates, weights or tests. */
export type DiseaseProfile = Pick<ScoredDisease, 'id' | 'name' | 'immediate_actions'> &
  Partial<Omit<DiseaseRecord, 'category'>>

export const profileOf = (diseases: DiseaseEngine, id: string | undefined): DiseaseProfile | undefined =>
  diseases.diseases.find((record) => record.id === id)

/*
 * Gathers the engine result, the disease profiles and the officer's context into one ReportCase,
 * which the section builders then read. Gaps are filled once, here, so that builders need not
 * repeat the defaults. The result is completed first, because the leading diagnosis, the verdict
 * and the routing are all taken from the completed form.
 */
import { codeText } from '@/core/text'
import type { DiagnosisCandidate, DiseaseEngine } from '../../engine/engineTypes'
import { answerIs } from '../../exposures/exposureCatalogue'
import type { ExposureAnswer } from '../../exposures/exposureTypes'
import { completeResult, profileOf, type DiseaseProfile, type ReportedResult } from '../reportInputs'
import type {
  ClinicalReport,
  ClinicalReportContext,
  ClinicalReportSection,
  OfficerOverride,
} from './clinicalReportTypes'
import { judge } from './verdict'

/** Everything that the sections of one report draw on, with its gaps filled. */
export interface ReportCase
  extends
    Pick<ClinicalReport, 'verdict' | 'headline' | 'risk_color' | 'generated_at'>,
    Required<Pick<ClinicalReportContext, 'vitals' | 'visitedCountries'>> {
  readonly diseases: DiseaseEngine
  readonly result: Required<ReportedResult>
  /**
   * The first entry of top_diagnoses, undefined when that list is empty.
   */
  readonly top: DiagnosisCandidate | undefined
  /** None for an everyday illness that stands in for a disease. */
  readonly topRecord: DiseaseProfile | undefined
  readonly present: readonly string[]
  readonly absent: readonly string[]
  /**
   * Holds the answers as given. Those that answerIs matches to neither YES nor NO appear here but
   * in neither confirmed nor denied.
   */
  readonly answers: readonly ExposureAnswer[]
  readonly confirmed: readonly ExposureAnswer[]
  readonly denied: readonly ExposureAnswer[]
  readonly override: OfficerOverride
  readonly direction: string | null | undefined
  readonly poe: string
  readonly gender: string
  readonly age: number | null | undefined
  readonly routing: string
  /**
   * Unlike the plain data fields, this and diseaseName are functions that keep hold of the
   * engine's catalogue, so sections can name ids without looking them up themselves.
   */
  readonly symptomLabels: (ids: readonly string[], separator?: string) => string
  readonly diseaseName: (id: string | undefined) => string
}

/** Answers none when the case gives the section nothing to say. */
export type SectionBuilder = (report: ReportCase) => ClinicalReportSection | null

/**
 * The time comes in as a parameter, so the same inputs can be given the same timestamp. An invalid
 * Date makes toISOString throw.
 */
export function openReport(
  diseases: DiseaseEngine,
  given: ReportedResult | null | undefined,
  context: ClinicalReportContext,
  generated: Date,
): ReportCase {
  const result = completeResult(given)
  // Nothing is sorted here, so the order of top_diagnoses decides which disease the report is
  // about.
  const top = result.top_diagnoses[0]
  const answers = context.exposures ?? []
  // Built once per report so that symptomLabels need not search the catalogue for every id. If an
  // id occurs twice, the later label wins.
  const symptoms = new Map(diseases.symptom_catalog.map(({ id, label }) => [id, label]))
  return {
    diseases,
    result,
    top,
    topRecord: profileOf(diseases, top?.disease_id),
    ...judge(result),
    generated_at: generated.toISOString(),
    vitals: context.vitals ?? {},
    visitedCountries: context.visitedCountries ?? [],
    present: context.presentSymptoms ?? [],
    absent: context.absentSymptoms ?? [],
    answers,
    confirmed: answers.filter((answer) => answerIs(answer, 'YES')),
    denied: answers.filter((answer) => answerIs(answer, 'NO')),
    override: context.officerOverride ?? {},
    direction: context.travelerDirection,
    poe: context.poeCode || 'Unknown POE',
    gender: context.travelerGender || 'Unknown',
    age: context.travelerAge,
    routing: result.ihr_risk.routing_level ?? 'DISTRICT',
    // An id that is missing from the catalogue is printed through codeText, so it is not dropped
    // from the list.
    symptomLabels: (ids, separator = ', ') =>
      ids.map((id) => symptoms.get(id) ?? codeText(id)).join(separator),
    // Falls back from the profile name to the bare id, and to an empty string when there is no id.
    diseaseName: (id) => profileOf(diseases, id)?.name ?? id ?? '',
  }
}

/** The executive summary counts only answers spelled exactly as the questionnaire stores them. */
export const exactYesCount = ({ answers }: ReportCase): number =>
  answers.filter(({ response }) => response === 'YES').length

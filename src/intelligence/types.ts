import type { DiseaseEngine } from './engine/engineTypes'
import type { ClinicalReport, ClinicalReportContext } from './reports/clinicalReport/clinicalReportTypes'
import type {
  IntelligenceReport,
  IntelligenceReportContext,
} from './reports/intelligenceReport/intelligenceReportTypes'
import type { ReportedResult } from './reports/reportInputs'

/** The knowledge base with the engine over it and the reports on its results. */
export interface Diseases extends DiseaseEngine {
  /** For an audit: every ranked score explained term by term. */
  buildClinicalReport: (
    result?: ReportedResult | null,
    context?: IntelligenceReportContext | null,
  ) => IntelligenceReport
  /** For the officer: verdict, numbered sections and the texts to send on. */
  generateClinicalReport: (
    result?: ReportedResult | null,
    context?: ClinicalReportContext | null,
  ) => ClinicalReport
}

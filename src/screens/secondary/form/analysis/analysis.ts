import { markRaw } from 'vue'
import { messageOf } from '@/core/errors'
import { analyseTraveller } from '@/intelligence/analyseTraveller'
import { diseaseSyndrome } from '@/intelligence/diseaseNames'
import { DISEASES } from '@/intelligence/diseases'
import type { EnhancedScoreResult } from '@/intelligence/engine/types'
import { hapticCritical, hapticWarning } from '@/plugins/haptics'
import { normaliseSyndromeCode } from '@/records/caseSyndromes'
import type { CaseFormState } from '../caseFormState'
import { notifyHighRisk, notifyOverride } from '../notices'
import { takeDraft } from '../record/formDraft'
import { goToStep, type StepSaves } from '../record/stepSaves'
import {
  analysisSources,
  automaticSyndrome,
  declaredDiseases,
  exposureRows,
  followRisk,
  presentSymptoms,
  rankedDiseases,
  restoredDiseases,
} from './analysisRules'

const log = (level: 'log' | 'warn' | 'error', message: string, detail: unknown = '') =>
  console[level](`[SecondaryScreening] ${message}`, detail)

/** Nobody waits for the log, but an officer for the result. */
const LOG_AFTER_MS = 1000

/** Results are large and never change: nothing needs to watch inside them. */
const holdResult = (result: EnhancedScoreResult | null) => result && markRaw(result)

function feelResult({ ihr_risk, clinical_validation }: EnhancedScoreResult): void {
  if (ihr_risk.risk_level === 'CRITICAL' || ihr_risk.ihr_alert_required) hapticCritical()
  else if (ihr_risk.risk_level === 'HIGH' || clinical_validation.needs_emergency_triage) hapticWarning()
}

/** The stand-in for a result. Where there is a real one already, that one stays. */
const isMissing = ({ global_flags }: EnhancedScoreResult) => global_flags.includes('ANALYSIS_ERROR')

/** What the engine found, as the conclusions of the case. */
function conclude(state: CaseFormState, result: EnhancedScoreResult): void {
  const { disposition, officerOverride } = state
  state.currentResult = holdResult(result)
  state.algorithmResult = state.currentResult
  disposition.syndrome_classification = automaticSyndrome(result, presentSymptoms(state))
  if (result.is_non_case && !officerOverride.overrideNonCase) {
    disposition.syndrome_classification = 'ACUTE_FEBRILE_ILLNESS'
    disposition.risk_level = 'LOW'
    disposition.final_disposition = 'RELEASED_NO_CONDITION'
  }
  if (!officerOverride.addedDiseases.length)
    state.suspectedDiseases = rankedDiseases(state, result.top_diagnoses.slice(0, 5))
  followRisk(state)
}

/** The verdict in the log, for those who look into a case afterwards. */
function logVerdict(state: CaseFormState, result: EnhancedScoreResult): void {
  try {
    const { verdict } = DISEASES.generateClinicalReport(result, {
      presentSymptoms: presentSymptoms(state),
      visitedCountries: state.travelCountries,
      exposures: Object.values(state.exposures),
    })
    log('log', `analysis: ${verdict}`)
  } catch (error) {
    log('warn', 'no clinical report', messageOf(error))
  }
}

/** Lets the officer's declarations count: restored, refused or accepted. */
function weighDeclarations(state: CaseFormState): void {
  const { officerOverride, disposition, algorithmResult } = state
  const { addedDiseases } = officerOverride
  const [first] = addedDiseases
  if (!first) {
    if (!algorithmResult) return
    state.currentResult = algorithmResult
    state.suspectedDiseases = restoredDiseases(state, algorithmResult)
    disposition.syndrome_classification =
      normaliseSyndromeCode(algorithmResult.syndrome?.syndrome) || disposition.syndrome_classification
    return
  }
  const result = analyseTraveller(analysisSources(state), {
    officer_declared_suspicion: first,
    officer_override: true,
  })
  if (isMissing(result)) return
  const rejected = result.officer_override_rejected
  if (rejected) {
    log('warn', 'the declaration was refused', rejected.reason)
    const base = algorithmResult ?? result
    const refusals = result.global_flags.filter(
      (flag) => flag.startsWith('OFFICER_OVERRIDE_REJECTED_') && !base.global_flags.includes(flag),
    )
    state.currentResult = holdResult({
      ...base,
      officer_override_rejected: rejected,
      global_flags: [...base.global_flags, ...refusals],
    })
    officerOverride.addedDiseases = []
    if (algorithmResult) state.suspectedDiseases = restoredDiseases(state, algorithmResult)
    return
  }
  state.currentResult = holdResult(result)
  disposition.syndrome_classification =
    diseaseSyndrome(first) ||
    normaliseSyndromeCode(result.syndrome?.syndrome) ||
    disposition.syndrome_classification
  state.suspectedDiseases = declaredDiseases(state, result.top_diagnoses)
}

export function createAnalysis(
  state: CaseFormState,
  { save, whileBusy }: Pick<StepSaves, 'save' | 'whileBusy'>,
  startUpload: () => void,
  tell: (text: string) => void,
) {
  const saveStep3AndAnalyse = () =>
    whileBusy(async () => {
      try {
        // First the conclusions, so that they are kept along with the answers.
        const result = analyseTraveller(analysisSources(state))
        conclude(state, result)
        // The officer reads the result while it is being stored.
        goToStep(state, 4)
        const saved = await save({
          fields: {
            vax_yellow_fever: state.profile.vax_yellow_fever || 'UNKNOWN',
            case_status: 'IN_PROGRESS',
            form_draft: takeDraft(state),
          },
          lists: { exposures: exposureRows(state) },
        })
        if (!saved) return
        startUpload()
        feelResult(result)
        notifyHighRisk(state, result)
        setTimeout(logVerdict, LOG_AFTER_MS, state, result)
      } catch (error) {
        log('error', 'saveStep3AndAnalyse failed', messageOf(error))
        state.currentStep = 3
        tell('The answers could not be saved. Please try again.')
      }
    })

  function rerunAnalysisWithOfficerDiseases(): void {
    if (!state.currentResult && !state.algorithmResult) return
    notifyOverride(state)
    try {
      weighDeclarations(state)
    } catch (error) {
      log('warn', 'the declaration could not be weighed', messageOf(error))
    }
    followRisk(state)
  }

  /** Brings back the analysis of a case that is resumed; its conclusions stay as they were left. */
  function analyseAgain(): void {
    const { syndrome_classification } = state.disposition
    const isAssessed = Object.values(state.symptoms).some(({ is_present }) => is_present !== null)
    if (!syndrome_classification || !isAssessed) return
    const result = analyseTraveller(analysisSources(state))
    if (isMissing(result)) return
    state.currentResult = holdResult(result)
    state.algorithmResult = state.currentResult
    if (state.officerOverride.addedDiseases.length) weighDeclarations(state)
    followRisk(state)
  }

  return { saveStep3AndAnalyse, rerunAnalysisWithOfficerDiseases, analyseAgain }
}

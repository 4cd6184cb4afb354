import { watch } from 'vue'
import { messageOf } from '@/core/errors'
import { analyseTraveller } from '@/intelligence/analyseTraveller'
import { DISEASES } from '@/intelligence/diseases'
import type { EnhancedScoreResult } from '@/intelligence/engine/engineTypes'
import { hapticCritical, hapticWarning } from '@/plugins/haptics'
import type { CaseFormState } from '../caseFormState'
import { log } from '../caseLog'
import { exposureRows } from '../exposures/exposureAnswers'
import { notifyHighRisk, notifyOverride } from '../formNotices'
import { partsNow, type FormDraft } from '../record/formDraft'
import { goToStep, type StepSaves } from '../record/stepSaves'
import { isTemperatureSound } from '../symptoms/symptomRows'
import { analysisSources, followRisk, presentSymptoms } from './analysisRules'
import { conclude, discardAnalysis, isMissing, isOutdated, weighDeclarations } from './conclusions'

/** Nobody waits for the log, but an officer for the result. */
const LOG_AFTER_MS = 1000

function feelResult({ ihr_risk, clinical_validation }: EnhancedScoreResult): void {
  if (ihr_risk.risk_level === 'CRITICAL' || ihr_risk.ihr_alert_required) hapticCritical()
  else if (ihr_risk.risk_level === 'HIGH' || clinical_validation.needs_emergency_triage) hapticWarning()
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

export function createAnalysis(
  state: CaseFormState,
  { save, whileBusy }: Pick<StepSaves, 'save' | 'whileBusy'>,
  startUpload: () => void,
  tell: (text: string) => void,
) {
  const saveStep3AndAnalyse = () =>
    whileBusy(async () => {
      if (!isTemperatureSound(state)) {
        state.currentStep = 2
        return
      }
      try {
        // First the conclusions, so that they are kept along with the answers.
        const result = analyseTraveller(analysisSources(state))
        conclude(state, result)
        // The officer reads the result while it is being stored.
        goToStep(state, 4)
        const saved = await save(() => {
          const { vax_yellow_fever } = state.profile
          const { profile } = (state.shown ?? {}) as Partial<FormDraft>
          return {
            fields: { vax_yellow_fever: vax_yellow_fever || 'UNKNOWN', case_status: 'IN_PROGRESS' },
            lists: { exposures: exposureRows(state) },
            stored: {
              ...partsNow(state, 'exposures'),
              ...(profile && { profile: { ...profile, vax_yellow_fever } }),
            },
          }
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

  /**
   * Brings back the analysis of a case that is resumed, with everything that follows from it. One that was
   * discarded has left no syndrome, and stays away until the officer asks for another.
   */
  function analyseAgain(): void {
    if (!state.disposition.syndrome_classification) return
    const result = analyseTraveller(analysisSources(state))
    if (isMissing(result) || !isTemperatureSound(state)) discardAnalysis(state)
    else conclude(state, result)
  }

  /** The officer sees a verdict that nobody is ill otherwise, or no longer does. */
  function disputeNonCase(isDisputed: boolean): void {
    state.officerOverride.overrideNonCase = isDisputed
    if (state.algorithmResult) conclude(state, state.algorithmResult)
  }

  // At once: what is saved in the same moment must not rest on it.
  watch(
    () => isOutdated(state),
    (outdated) => outdated && discardAnalysis(state),
    { flush: 'sync' },
  )

  return { saveStep3AndAnalyse, rerunAnalysisWithOfficerDiseases, analyseAgain, disputeNonCase }
}

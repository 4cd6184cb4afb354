import { markRaw } from 'vue'
import { analyseTraveller, fingerprintOf } from '@/intelligence/analyseTraveller'
import { diseaseSyndrome } from '@/intelligence/diseaseNames'
import type { EnhancedScoreResult } from '@/intelligence/engine/engineTypes'
import { normaliseSyndromeCode } from '@/records/caseSyndromes'
import type { CaseFormState } from '../caseFormState'
import {
  analysisSources,
  automaticSyndrome,
  declaredDiseases,
  followRisk,
  mayProposeRelease,
  presentSymptoms,
  rankedDiseases,
  restoredDiseases,
  withDeclaredRisk,
} from './analysisRules'

/** What the case concludes from a result. It all comes and goes together: nothing outlives its answers. */

/** Results are large and never change: nothing needs to watch inside them. */
const holdResult = (result: EnhancedScoreResult) => markRaw(result)

/** The stand-in for a result. Where there is a real one already, that one stays. */
export const isMissing = ({ global_flags }: EnhancedScoreResult) => global_flags.includes('ANALYSIS_ERROR')

/** Whether an answer has changed since the result was made. */
export const isOutdated = (state: CaseFormState): boolean =>
  state.currentResult !== null && fingerprintOf(analysisSources(state)) !== state.analysedFrom

/** What nobody chose lasts as long as its reason; an officer's own choice stays. */
function chooseByItself({ disposition }: CaseFormState, value: string): void {
  if (disposition.final_disposition && !disposition.is_automatic) return
  disposition.final_disposition = value
  disposition.is_automatic = value !== ''
}

export function discardAnalysis(state: CaseFormState): void {
  Object.assign(state, {
    currentResult: null,
    algorithmResult: null,
    analysedFrom: '',
    suspectedDiseases: [],
  })
  Object.assign(state.disposition, { syndrome_classification: '', risk_level: '' })
  chooseByItself(state, '')
}

/** Puts the engine's own result back, once no declaration is left. */
function restore(state: CaseFormState): void {
  const { algorithmResult, disposition } = state
  if (!algorithmResult) return
  state.currentResult = algorithmResult
  state.suspectedDiseases = restoredDiseases(state, algorithmResult)
  disposition.syndrome_classification =
    normaliseSyndromeCode(algorithmResult.syndrome?.syndrome) || disposition.syndrome_classification
}

function refuse(state: CaseFormState, result: EnhancedScoreResult): void {
  const { algorithmResult, officerOverride } = state
  const base = algorithmResult ?? result
  const refusals = result.global_flags.filter(
    (flag) => flag.startsWith('OFFICER_OVERRIDE_REJECTED_') && !base.global_flags.includes(flag),
  )
  state.currentResult = holdResult({
    ...base,
    officer_override_rejected: result.officer_override_rejected,
    global_flags: [...base.global_flags, ...refusals],
  })
  officerOverride.addedDiseases = []
  if (algorithmResult) state.suspectedDiseases = restoredDiseases(state, algorithmResult)
}

/** Lets the officer's declarations count: restored, refused or accepted. */
export function weighDeclarations(state: CaseFormState): void {
  const { officerOverride, disposition } = state
  const [first] = officerOverride.addedDiseases
  if (!first) return restore(state)
  const result = analyseTraveller(analysisSources(state), {
    officer_declared_suspicion: first,
    officer_override: true,
  })
  if (isMissing(result)) return
  if (result.officer_override_rejected) return refuse(state, result)
  state.currentResult = holdResult(withDeclaredRisk(result, officerOverride.addedDiseases))
  disposition.syndrome_classification =
    diseaseSyndrome(first) ||
    normaliseSyndromeCode(result.syndrome?.syndrome) ||
    disposition.syndrome_classification
  state.suspectedDiseases = declaredDiseases(state, result.top_diagnoses)
}

/** What the engine found, and what the officer declared or disputed, as the conclusions of the case. */
export function conclude(state: CaseFormState, result: EnhancedScoreResult): void {
  const { disposition, officerOverride } = state
  state.analysedFrom = fingerprintOf(analysisSources(state))
  state.currentResult = holdResult(result)
  state.algorithmResult = state.currentResult
  const isHealthy = result.is_non_case && !officerOverride.overrideNonCase
  disposition.syndrome_classification = isHealthy
    ? 'ACUTE_FEBRILE_ILLNESS'
    : automaticSyndrome(result, presentSymptoms(state))
  state.suspectedDiseases = rankedDiseases(state, result.top_diagnoses.slice(0, 5))
  if (officerOverride.addedDiseases.length) weighDeclarations(state)
  followRisk(state)
  chooseByItself(state, isHealthy && mayProposeRelease(state) ? 'RELEASED_NO_CONDITION' : '')
}

import { t, tWith } from '@/i18n/displayLanguage'
import { lacksReason } from '../analysis/analysisRules'
import type { CaseFormState, StepNumber } from '../caseFormState'
import type { CaseForm } from '../createCaseForm'
import { isTemperatureSound } from '../symptoms/symptomRows'

/** The one way on from a step: what its button says, and whether it may be taken yet. */
export interface ForwardMove {
  label: string
  isReady: boolean
  hint?: string
  go: () => unknown
  /** Where what is missing can be mended, if it isn't on this step. */
  mendOn?: StepNumber
}

const toFix = (count: number) =>
  count === 1 ? t('Fix 1 field to continue') : tWith('Fix {count} fields to continue', { count })

const checkTemperature = (go: ForwardMove['go']): ForwardMove => ({
  label: t('Check the temperature'),
  isReady: false,
  go,
  mendOn: 2,
})

/** The step to go back to while the analysis, or the officer's reason for disagreeing with it, is missing. */
function analysisGap(state: CaseFormState): StepNumber | undefined {
  if (!state.currentResult) return 3
  return lacksReason(state) ? 4 : undefined
}

export function toDisposition({ state }: CaseForm): void {
  state.currentStep = 5
  state.furthestStep = 5
}

export function forwardMove(form: CaseForm): ForwardMove {
  const { state } = form
  const { busy } = state
  const say = (working: string, label: string) => (busy ? t(working) : label)
  switch (state.currentStep) {
    case 1: {
      const missing = form.profileMissingFields.value
      return {
        label: say('Saving…', missing.length ? toFix(missing.length) : t('Next')),
        isReady: !missing.length,
        hint: missing.length
          ? `${t('Missing:')} ${missing.map((message) => t(message)).join(' · ')}`
          : t('Continue to symptoms'),
        go: form.saveStep1AndNext,
      }
    }
    case 2: {
      if (!isTemperatureSound(state)) return checkTemperature(form.saveStep2AndNext)
      const isReady = Object.values(state.symptoms).some(({ is_present }) => is_present !== null)
      return {
        label: say('Saving…', isReady ? t('Next') : t('Assess at least one symptom')),
        isReady,
        hint: isReady
          ? t('Continue to exposures')
          : t('Mark at least one symptom Yes or No before continuing.'),
        go: form.saveStep2AndNext,
      }
    }
    case 3: {
      if (!isTemperatureSound(state)) return checkTemperature(form.saveStep3AndAnalyse)
      const isReady = Object.values(state.exposures).some(({ response }) => response)
      return {
        label: say('Analysing…', isReady ? t('Analyse →') : t('Answer at least one exposure')),
        isReady,
        hint: isReady
          ? t('Run intelligence analysis')
          : t('Answer at least one exposure question before continuing.'),
        go: form.saveStep3AndAnalyse,
      }
    }
    case 4:
      return {
        label: lacksReason(state) ? t('Say why you disagree') : t('Review complete — Disposition →'),
        isReady: Boolean(state.currentResult) && !lacksReason(state),
        mendOn: analysisGap(state),
        go: () => toDisposition(form),
      }
    default: {
      const gaps = form.dispositionGaps.value
      return {
        label: say('Saving…', t(gaps[0] ?? 'Save & Disposition')),
        isReady: !gaps.length,
        hint: gaps.map((toDo) => t(toDo)).join(' · ') || undefined,
        go: form.dispositionCase,
        mendOn: analysisGap(state),
      }
    }
  }
}

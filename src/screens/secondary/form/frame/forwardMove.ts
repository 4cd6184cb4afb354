import { t, tWith } from '@/i18n/displayLanguage'
import type { CaseForm } from '../createCaseForm'

/** The one way on from a step: what its button says, and whether it may be taken yet. */
export interface ForwardMove {
  label: string
  isReady: boolean
  hint?: string
  go: () => unknown
}

const toFix = (count: number) =>
  count === 1 ? t('Fix 1 field to continue') : tWith('Fix {count} fields to continue', { count })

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
        label: t('Review complete — Disposition →'),
        isReady: Boolean(state.currentResult),
        go: () => toDisposition(form),
      }
    default:
      return {
        label: say('Saving…', t('Save & Disposition')),
        isReady: form.isDispositionReady.value,
        go: form.dispositionCase,
      }
  }
}

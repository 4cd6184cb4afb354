import { computed, reactive } from 'vue'
import type { DiagnosisCandidate } from '@/intelligence/engine/types'
import { isFinished } from '@/records/caseOutcome'
import { keepFormDraft } from '@/records/caseSave'
import { createAdminTaps } from './adminTaps'
import { createAnalysis } from './analysis'
import type { CaseFormHost } from './caseFormHost'
import { emptyCaseForm, type CaseFormState } from './caseFormState'
import { createCaseLoader } from './caseLoader'
import { createCaseUpload } from './caseUpload'
import { diseaseDetailOf } from './diseaseDetail'
import { createDisposition } from './disposition'
import { isActionDone, isDispositionReady, toggleAction } from './dispositionRules'
import { keepDraftName, takeDraft } from './formDraft'
import { createOfficerOverride } from './officerOverride'
import { validateIdentity, validateJourney } from './profileChecks'
import type { ProfileForm } from './profileForm'
import { recommendedActions } from './recommendedActions'
import { ruleBasedAlert } from './ruleBasedAlert'
import { createStepSaves } from './stepSaves'
import { enterTemperature, tapSymptom } from './symptomRows'

/** The case form without a screen: what it holds, and everything that its controls do. */
export function createCaseForm(host: CaseFormHost) {
  const state: CaseFormState = reactive(emptyCaseForm())

  const syncCaseToServer = createCaseUpload(state)
  const startUpload = () => void syncCaseToServer()
  const saves = createStepSaves(state, host, startUpload)
  const analysis = createAnalysis(state, saves, startUpload, host.tell)
  const override = createOfficerOverride(state, analysis.rerunAnalysisWithOfficerDiseases)
  const { openCase } = saves

  /** Keeps what was typed and not saved. To be called when the page is left or hidden. */
  async function keepDraft(): Promise<void> {
    const { profile, caseUuid, caseRecord, viewOnly, routeUuid } = state
    if (viewOnly || !routeUuid || (caseRecord && isFinished(caseRecord))) return
    const { traveler_full_name, traveler_gender, traveler_age_years } = profile
    if (traveler_full_name) keepDraftName(state)
    if (!caseUuid || !caseRecord) return
    await keepFormDraft(caseUuid, {
      form_draft: takeDraft(state),
      ...(traveler_full_name && {
        traveler_full_name,
        traveler_gender: traveler_gender || caseRecord.traveler_gender,
        traveler_age_years: traveler_age_years ?? caseRecord.traveler_age_years,
      }),
    }).catch(() => {})
  }

  return {
    state,

    // Loading and leaving
    /** Prepares the form for a referral. Called for one that it already holds, it does nothing. */
    _doInitPage: createCaseLoader(state, { openCase, analyseAgain: analysis.analyseAgain }),
    keepDraft,

    // Profile
    validateIdentity: (profile: ProfileForm = state.profile) => validateIdentity(profile),
    validateJourney: (profile: ProfileForm = state.profile) => validateJourney(profile),
    profileMissingFields: computed(() => [
      ...validateIdentity(state.profile),
      ...validateJourney(state.profile),
    ]),
    saveStep1AndNext: saves.saveStep1AndNext,

    // Symptoms
    /** Not assessed, present, absent, and round again. The analysis no longer holds then. */
    tapSymptom: (code: string) => tapSymptom(state, code),
    /** The temperature as typed; the fever marks follow it. */
    enterTemperature: (value: number | string | null) => enterTemperature(state, value),
    saveStep2AndNext: saves.saveStep2AndNext,

    // Analysis
    ...analysis,
    ...override,
    openDiseaseDetail(candidate: DiagnosisCandidate | null): void {
      if (candidate) state.diseaseDetail = diseaseDetailOf(candidate)
    },

    // Disposition
    recommendedActions: computed(() => recommendedActions(state)),
    ruleBasedAlert: computed(() => ruleBasedAlert(state)),
    isActionDone: (code: string) => isActionDone(state, code),
    toggleAction: (code: string) => toggleAction(state, code),
    isDispositionReady: computed(() => isDispositionReady(state)),
    dispositionCase: createDisposition(state, host, saves, syncCaseToServer),

    // Upload
    syncCaseToServer,
    countAdminTap: createAdminTaps(state),
  }
}

export type CaseForm = ReturnType<typeof createCaseForm>

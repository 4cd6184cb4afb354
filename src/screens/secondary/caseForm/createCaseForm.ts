import { computed, reactive } from 'vue'
import type { AnyDisease, DiagnosisCandidate, OfficerOverrideEligibility } from '@/intelligence/engine/types'
import { emptyCaseForm, type CaseFormState, type ProfileForm } from './caseFormState'
import { isActionDone, isDispositionReady, toggleAction } from './dispositionRules'
import { validateIdentity, validateJourney } from './profileChecks'
import { enterTemperature, tapSymptom } from './symptomRows'

/** What the form asks of the page that shows it. */
export interface CaseFormHost {
  /** Says something that the officer must have read before going on. */
  tell: (text: string) => void
  /** Leaves the form for another page, which takes its place. */
  leaveFor: (path: string) => void
}

/** The case form without a screen: what it holds, and everything that its controls do. */
export function createCaseForm(_host: CaseFormHost) {
  const state: CaseFormState = reactive(emptyCaseForm())

  return {
    state,

    // Loading and leaving
    /** Prepares the form for a referral. Called for one that it already holds, it does nothing. */
    _doInitPage: async (_routeUuid: string, _trigger: string): Promise<void> => {},
    /** Keeps what was typed and not saved. To be called when the page is left or hidden. */
    keepDraft: async (): Promise<void> => {},

    // Profile
    validateIdentity: (profile: ProfileForm = state.profile) => validateIdentity(profile),
    validateJourney: (profile: ProfileForm = state.profile) => validateJourney(profile),
    profileMissingFields: computed(() => [
      ...validateIdentity(state.profile),
      ...validateJourney(state.profile),
    ]),
    saveStep1AndNext: async (): Promise<void> => {},

    // Symptoms
    /** Not assessed, present, absent, and round again. The analysis no longer holds then. */
    tapSymptom: (code: string) => tapSymptom(state, code),
    /** The temperature as typed; the fever marks follow it. */
    enterTemperature: (value: number | string | null) => enterTemperature(state, value),
    saveStep2AndNext: async (): Promise<void> => {},

    // Analysis
    saveStep3AndAnalyse: async (): Promise<void> => {},
    declarableDiseases: computed((): (AnyDisease & { displayName: string })[] => []),
    checkOverrideEligibility: (_id: string): OfficerOverrideEligibility => ({
      selectable: true,
      reason: '',
      required_evidence: null,
    }),
    declareOfficerDisease: (_disease: Pick<AnyDisease, 'id'> | null): void => {},
    removeOfficerDisease: (_position: number): void => {},
    openDiseaseDetail: (_candidate: DiagnosisCandidate | null): void => {},

    // Disposition
    isActionDone: (code: string) => isActionDone(state, code),
    toggleAction: (code: string) => toggleAction(state, code),
    isDispositionReady: computed(() => isDispositionReady(state)),
    dispositionCase: async (): Promise<void> => {},

    // Upload
    /** Sends the case; with `force` even when the server has it as it is. */
    syncCaseToServer: async (_force?: boolean): Promise<void> => {},
    countAdminTap: (): void => {},
  }
}

export type CaseForm = ReturnType<typeof createCaseForm>

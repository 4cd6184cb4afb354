import { newUuid } from '@/core/ids'
import type {
  CaseAction,
  CaseExposure,
  CaseSuspectedDisease,
  CaseTravelCountry,
  Flag,
  PrimaryScreening,
  ReferralNotification,
  RiskLevel,
  SecondaryCase,
  SyncStatus,
} from '@/db/recordTypes'
import type { ClinicalContext, EnhancedScoreResult } from '@/intelligence/engine/engineTypes'
import type { DiseaseDetail } from './analysis/diseaseDetail'
import { emptyProfile, type ProfileFaults } from './profile/profileForm'

/** Everything that the case form holds. The screens edit it; the operations read and write it. */

export const CASE_STEPS = [
  { key: 'profile', label: 'Profile' },
  { key: 'symptoms', label: 'Symptoms' },
  { key: 'exposure', label: 'Exposures' },
  { key: 'analysis', label: 'Analysis' },
  { key: 'disposition', label: 'Disposition' },
] as const
export type StepNumber = 1 | 2 | 3 | 4 | 5

export interface VitalsForm {
  /** Text while it is being typed. */
  temperature_value: number | string | null
  temperature_unit: 'C' | 'F'
  pulse_rate: number | null
  respiratory_rate: number | null
  bp_systolic: number | null
  bp_diastolic: number | null
  oxygen_saturation: number | null
  triage_category: string
  emergency_signs_present: Flag
  general_appearance: string
}

/** A symptom's row; `is_present` is null until somebody has assessed it. */
export interface SymptomRow {
  client_uuid: string
  secondary_screening_id: string | null
  symptom_code: string
  is_present: Flag | null
  onset_date: string | null
  details: string | null
  sync_status: SyncStatus
}

export type ExposureAnswerRow = Pick<CaseExposure, 'exposure_code' | 'response' | 'details'>

export interface OfficerOverride {
  /** Disease ids in the order in which they were declared, three at most. */
  addedDiseases: string[]
  /** The officer disagrees with the verdict that this is no case. */
  overrideNonCase: boolean
  overrideNote: string
  /** One notice for each series of declarations. */
  noticeSent: boolean
}

export type PhaseState = null | 'ok' | 'fail' | 'skip'

/** How the form's own upload went, for the administrators' panel. */
export interface CaseSyncState {
  running: boolean
  lastRunAt: string | null
  phase1: PhaseState
  phase1Msg: string
  phase1Payload: unknown
  phase1Resp: unknown
  phase2: PhaseState
  phase2Msg: string
  phase2Resp: unknown
  error: string | null
}

/** The first screening; of a traveller from another phone only what the queue told, until there is a network. */
export type KnownScreening = Partial<PrimaryScreening>

/** What belongs to one referral and goes when another is opened. */
const emptyCase = () => ({
  loading: true,
  notFound: false,
  /** Who has it open; the session may have ended by the time the form is left. */
  officerId: null as number | null,
  /** The case is finished: it is shown as such, and nothing is edited. */
  viewOnly: false,
  poeMismatch: false,
  busy: false,
  currentStep: 1 as StepNumber,
  furthestStep: 1 as StepNumber,

  notification: null as ReferralNotification | null,
  primaryScreening: null as KnownScreening | null,
  /** The case as it was last saved; nothing while none is open. */
  caseRecord: null as SecondaryCase | null,
  caseUuid: null as string | null,
  /** What the form showed of the stored case: the difference is what the officer has changed. */
  shown: null as object | null,

  profile: emptyProfile(),
  /** What the last attempt to go on found missing. */
  profileErrors: {} as ProfileFaults,
  /** What was written out beside the purpose "Other". */
  otherPurpose: '',
  airlineChoice: '',
  infantMode: false,
  phoneVerified: false,
  destinationAutoFilled: false,
  travelCountries: [] as CaseTravelCountry[],

  vitals: emptyVitals(),
  symptoms: {} as Record<string, SymptomRow>,
  /** Free text of older cases; no control edits it. */
  otherSymptom: { client_uuid: newUuid(), text: '' },

  /** By question; a question without an answer is not in it. */
  exposures: {} as Record<string, ExposureAnswerRow>,
  clinicalContext: {
    cluster_deaths_in_community: false,
    cluster_similar_illness: false,
    unusual_event_flag: false,
  } satisfies ClinicalContext,

  /** What the analysis step shows; nothing once an answer that it was made from has changed. */
  currentResult: null as EnhancedScoreResult | null,
  /** The last analysis as the engine made it, without the officer's declarations. */
  algorithmResult: null as EnhancedScoreResult | null,
  /** The fingerprint of the answers that the results were made from. */
  analysedFrom: '',
  suspectedDiseases: [] as CaseSuspectedDisease[],
  officerOverride: {
    addedDiseases: [],
    overrideNonCase: false,
    overrideNote: '',
    noticeSent: false,
  } as OfficerOverride,
  overrideMessage: '',
  diseaseSearch: '',
  /** What the disease sheet shows; it is open while there is something. */
  diseaseDetail: null as DiseaseDetail | null,

  /** A case is always followed up by its district. */
  disposition: {
    syndrome_classification: '',
    risk_level: '' as RiskLevel | '',
    final_disposition: '',
    /** Chosen by the analysis, and gone with it. */
    is_automatic: false,
    /** The verdict on which the officer chose. */
    decided_on: '',
    officer_notes: '',
    followup_required: true as const,
    followup_assigned_level: 'DISTRICT' as const,
  },
  actions: [] as CaseAction[],
})

const emptyVitals = (): VitalsForm => ({
  temperature_value: null,
  temperature_unit: 'C',
  pulse_rate: null,
  respiratory_rate: null,
  bp_systolic: null,
  bp_diastolic: null,
  oxygen_saturation: null,
  triage_category: '',
  emergency_signs_present: 0,
  general_appearance: '',
})

export const emptyCaseForm = () => ({
  /** The referral that the form was last loaded for. */
  routeUuid: '',
  adminPanelOpen: false,
  caseSyncState: {
    running: false,
    lastRunAt: null,
    phase1: null,
    phase1Msg: '',
    phase1Payload: null,
    phase1Resp: null,
    phase2: null,
    phase2Msg: '',
    phase2Resp: null,
    error: null,
  } as CaseSyncState,
  ...emptyCase(),
})

export type CaseFormState = ReturnType<typeof emptyCaseForm>

/** Forgets the last traveller. Nothing of one may show up in the next one's case. */
export function resetCase(state: CaseFormState): void {
  Object.assign(state, emptyCase())
}

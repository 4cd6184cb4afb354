import { computed, reactive } from 'vue'
import { isOnline } from '@/core/online'
import { codeText } from '@/core/text'
import { withTimeout } from '@/core/timeLimit'
import type { DiagnosisCandidate } from '@/intelligence/engine/engineTypes'
import type { SecondaryCase } from '@/db/recordTypes'
import { t, tWith } from '@/i18n/displayLanguage'
import { isFinished } from '@/records/caseOutcome'
import { keepFormDraft } from '@/records/caseSave'
import { casesOfReferral } from '@/records/casesOfReferral'
import { caseNoticesFor, forgetNotice } from '@/sync/caseNotices'
import { refreshCase } from '@/sync/sharedCase'
import { createAnalysis } from './analysis/analysis'
import { diseaseDetailOf } from './analysis/diseaseDetail'
import { createOfficerOverride } from './analysis/declaredDiseases'
import type { CaseFormHost } from './caseFormHost'
import { emptyCaseForm, type CaseFormState } from './caseFormState'
import { createDisposition } from './disposition/disposition'
import {
  chooseDisposition,
  dispositionGaps,
  isActionDone,
  toggleAction,
} from './disposition/dispositionRules'
import { recommendedActions } from './disposition/recommendedActions'
import { ruleBasedAlert } from './disposition/ruleBasedAlert'
import { createAdminTaps } from './integrity/adminTaps'
import { validateIdentity, validateJourney } from './profile/profileChecks'
import type { ProfileForm } from './profile/profileForm'
import { createCaseLoader, followStored } from './record/caseLoader'
import { createCaseUpload } from './record/caseUpload'
import { keepDraftName, takeDraft } from './record/formDraft'
import { createStepSaves } from './record/stepSaves'
import { enterTemperature, tapSymptom } from './symptoms/symptomRows'

const LOOK_MS = 3000
const CONTRADICTED = 'You entered something else than your colleague for {name}. What you entered holds.'
const DISCARDED = 'A colleague has entered findings of this traveller. Look at them and analyse again.'

/** The case form without a screen: what it holds, and everything that its controls do. */
export function createCaseForm(host: CaseFormHost) {
  const state: CaseFormState = reactive(emptyCaseForm())

  /** Somebody else has finished the case: that is what the form shows now. */
  function showFinished(): Promise<void> {
    state.caseRecord = null
    return _doInitPage(state.routeUuid, 'finished elsewhere')
  }
  async function follow(record: SecondaryCase): Promise<void> {
    if (!(await followStored(state, record))) return
    // What else the colleague did to his entries is said with it.
    const told = caseNoticesFor(state.officerId).filter(
      ({ kind, caseUuid }) => caseUuid === record.client_uuid && ['found', 'contradicted'].includes(kind),
    )
    told.forEach(forgetNotice)
    const name = state.profile.traveler_full_name || t('Traveler')
    const about = [
      told.flatMap(({ found = [] }) => found.map(codeText)).join(', '),
      told.some(({ kind }) => kind === 'contradicted') && tWith(CONTRADICTED, { name }),
    ]
    host.tell(DISCARDED, about.filter(Boolean).join('\n\n'))
  }
  /** Whoever has been told that a colleague finished the case sees it finished. Until then he may be typing. */
  async function followEnding(): Promise<void> {
    const { routeUuid, notification, caseRecord, officerId, busy } = state
    if (!notification || !caseRecord || isFinished(caseRecord) || busy) return
    const cases = await casesOfReferral({ ...notification, client_uuid: routeUuid })
    const own = cases.find(({ client_uuid }) => client_uuid === caseRecord.client_uuid)
    // It may have become part of the finished one. Who had saved nothing in it has not heard of that.
    const stored = own ?? (caseRecord.saved_by_user_ids?.includes(officerId!) ? cases[0] : null)
    if (!stored || !isFinished(stored) || state.caseRecord !== caseRecord) return
    if (caseNoticesFor(officerId).some(({ caseUuid }) => caseUuid === stored.client_uuid)) return
    await showFinished()
  }
  const syncCaseToServer = createCaseUpload(state, showFinished, follow)
  const startUpload = () => void syncCaseToServer()
  const saves = createStepSaves(state, host, { startUpload, showFinished, follow })
  /** Nobody decides on findings that he can't see, as long as the server answers soon. */
  async function lookAgain(): Promise<void> {
    const { caseUuid, officerId, caseRecord } = state
    if (!isOnline() || !caseUuid || !officerId || !caseRecord) return
    const record = await withTimeout(refreshCase(caseUuid), LOOK_MS).catch(() => null)
    if (!record || state.caseUuid !== caseUuid) return
    await (isFinished(record) ? showFinished() : follow(record))
  }
  const analysis = createAnalysis(state, saves, startUpload, host.tell)
  const override = createOfficerOverride(state, analysis.rerunAnalysisWithOfficerDiseases)
  const { openCase } = saves
  const _doInitPage = createCaseLoader(state, { openCase, analyseAgain: analysis.analyseAgain })

  /** Keeps what was typed and not saved. To be called when the page is left or hidden. */
  async function keepDraft(): Promise<void> {
    const { profile, caseRecord, viewOnly, routeUuid } = state
    if (viewOnly || !routeUuid || (caseRecord && isFinished(caseRecord))) return
    if (profile.traveler_full_name) keepDraftName(state)
    if (!caseRecord) return
    caseRecord.form_draft = takeDraft(state)
    await keepFormDraft(caseRecord).catch(() => {})
  }

  return {
    state,

    // Loading and leaving
    /** Prepares the form for a referral. Called for one that it already holds, it does nothing. */
    _doInitPage,
    keepDraft,
    followEnding,

    // Profile
    validateIdentity: (profile: ProfileForm = state.profile) => validateIdentity(profile),
    validateJourney: (profile: ProfileForm = state.profile) => validateJourney(profile),
    profileMissingFields: computed(() => [
      ...validateIdentity(state.profile),
      ...validateJourney(state.profile),
    ]),
    saveStep1AndNext: saves.saveStep1AndNext,

    // Symptoms
    /** Not assessed, present, absent, and round again. */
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
    chooseDisposition: (value: string) => chooseDisposition(state, value),
    dispositionGaps: computed(() => dispositionGaps(state)),
    dispositionCase: createDisposition(state, host, saves, { syncCaseToServer, lookAgain }),

    // Upload
    syncCaseToServer,
    countAdminTap: createAdminTaps(state),
  }
}

export type CaseForm = ReturnType<typeof createCaseForm>

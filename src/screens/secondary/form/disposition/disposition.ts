import { messageOf } from '@/core/errors'
import { isOnline } from '@/core/online'
import { nowTimestamp } from '@/core/recordTime'
import type { CaseAlert } from '@/db/recordTypes'
import { hapticError } from '@/plugins/haptics'
import { draftersOf } from '@/records/caseOfficers'
import { typedLeftOut } from '@/records/leftOut'
import { noteForOfficer } from '@/sync/caseNotices'
import { pushAlert } from '@/sync/stores/pushAlert'
import { isDisputed, threeSuspected } from '../analysis/analysisRules'
import type { CaseFormHost } from '../caseFormHost'
import type { CaseFormState } from '../caseFormState'
import { exposureRows } from '../exposures/exposureAnswers'
import { notifyNewAlert } from '../formNotices'
import { profileFaults } from '../profile/profileChecks'
import { profileToCase, temperatureToCase } from '../profile/profileFields'
import { activeOfficer } from '../record/activeOfficer'
import type { CaseChanges, StepSaves } from '../record/stepSaves'
import { buildSymptomRecords } from '../symptoms/symptomRows'
import { dispositionGaps } from './dispositionRules'
import { buildCaseAlert } from './ruleBasedAlert'

const LONGEST_NOTES = 5000

/** The officer's notes, with the reason for disagreeing with the verdict where one was asked for. */
function notesOf(state: CaseFormState): string | null {
  const { disposition, officerOverride } = state
  const reason = isDisputed(state) && officerOverride.overrideNote.trim()
  const notes = [disposition.officer_notes, reason && `Override of the non-case verdict: ${reason}`]
  return notes.filter(Boolean).join('\n\n').slice(0, LONGEST_NOTES) || null
}

/** Everything that the form shows is stored, whether its steps were saved again or not. */
function endingOf(state: CaseFormState): CaseChanges {
  const now = nowTimestamp()
  const { notification, disposition } = state
  return {
    fields: {
      ...profileToCase(state),
      ...temperatureToCase(state),
      syndrome_classification: disposition.syndrome_classification,
      risk_level: disposition.risk_level || null,
      final_disposition: disposition.final_disposition,
      officer_notes: notesOf(state),
      followup_required: 1,
      followup_assigned_level: 'DISTRICT',
      case_status: 'DISPOSITIONED',
      dispositioned_at: now,
      closed_at: null,
      form_draft: null,
    },
    lists: {
      travel_countries: state.travelCountries.filter(({ country_code }) => country_code),
      symptoms: buildSymptomRecords(state),
      exposures: exposureRows(state),
      actions: state.actions.filter(({ is_done }) => is_done === 1),
      suspected_diseases: threeSuspected(state),
    },
    referral: notification && { held: notification, fields: { status: 'CLOSED', closed_at: now } },
    alert: buildCaseAlert(state, activeOfficer() ?? {}),
  }
}

/** What others have typed on this phone and the ending lacks. It takes their drafts away. */
function takenFromOthers({ caseRecord, officerId }: CaseFormState, { fields, lists }: CaseChanges) {
  const others = draftersOf(caseRecord!).filter((id) => id !== officerId)
  return typedLeftOut(caseRecord!.form_draft, others, { ...fields, ...lists })
}

export function createDisposition(
  state: CaseFormState,
  { tell, leaveFor }: CaseFormHost,
  { save, whileBusy }: Pick<StepSaves, 'save' | 'whileBusy'>,
  { syncCaseToServer, lookAgain }: { syncCaseToServer: () => Promise<void>; lookAgain: () => Promise<void> },
) {
  /** The case first: the server takes an alert only on a case that it knows. */
  async function upload(alert: CaseAlert | null): Promise<void> {
    await syncCaseToServer()
    if (alert && isOnline()) await pushAlert(alert)
  }

  async function finish(): Promise<void> {
    const saved = await save(() => {
      if (dispositionGaps(state).length) return null
      const ending = endingOf(state)
      return { ...ending, fields: { ...ending.fields, left_out: takenFromOthers(state, ending) } }
    })
    if (!saved) return
    const { client_uuid: caseUuid, left_out = {} } = saved.record
    for (const officer of new Set(Object.values(left_out).flatMap(Object.keys)))
      noteForOfficer({ kind: 'overtaken', caseUuid, userId: Number(officer) })
    if (saved.alert) notifyNewAlert(saved.alert)
    void upload(saved.alert).catch((error: unknown) =>
      console.warn('[SecondaryScreening] the upload after the disposition failed', messageOf(error)),
    )
    globalThis.__SYNC_NOW__?.('after-disposition')
    leaveFor('/NotificationsCenter')
  }

  return function dispositionCase(): Promise<void> {
    return whileBusy(async () => {
      const faults = profileFaults(state.profile)
      if (Object.keys(faults).length) {
        hapticError()
        state.profileErrors = faults
        state.currentStep = 1
        return
      }
      if (dispositionGaps(state).length) return
      try {
        await lookAgain()
        if (!state.viewOnly) await finish()
      } catch (error) {
        console.error('[SecondaryScreening] the disposition was not saved', messageOf(error))
        tell('Failed to save disposition. Please try again.')
      }
    })
  }
}

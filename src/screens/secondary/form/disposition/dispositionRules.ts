import { newUuid } from '@/core/ids'
import { lacksReason } from '../analysis/analysisRules'
import type { CaseFormState } from '../caseFormState'

export const isActionDone = ({ actions }: Pick<CaseFormState, 'actions'>, code: string): boolean =>
  actions.some(({ action_code, is_done }) => action_code === code && is_done === 1)

export function toggleAction(state: CaseFormState, code: string): void {
  const row = state.actions.find(({ action_code }) => action_code === code)
  if (row) row.is_done = row.is_done === 1 ? 0 : 1
  else
    state.actions.push({
      client_uuid: newUuid(),
      secondary_screening_id: state.caseUuid ?? '',
      action_code: code,
      is_done: 1,
      details: null,
      sync_status: 'UNSYNCED',
    })
}

const PROTECTIVE_ACTIONS = ['ISOLATION_PRECAUTIONS', 'REFERRAL_HEALTH_FACILITY']

export const isGrave = ({ disposition }: CaseFormState): boolean =>
  ['HIGH', 'CRITICAL'].includes(disposition.risk_level)

/** Whether a grave case is isolated or referred; others need neither. */
export const isProtected = (state: CaseFormState): boolean =>
  !isGrave(state) || PROTECTIVE_ACTIONS.some((code) => isActionDone(state, code))

/** What the officer decides on. */
const verdictOf = ({ disposition, suspectedDiseases }: CaseFormState): string =>
  [disposition.risk_level, disposition.syndrome_classification, suspectedDiseases[0]?.disease_code].join(' ')

export function chooseDisposition(state: CaseFormState, value: string): void {
  const decided_on = verdictOf(state)
  Object.assign(state.disposition, { final_disposition: value, is_automatic: false, decided_on })
}

/** Whether the officer chose when the analysis still said something else. */
export const isToConfirm = (state: CaseFormState): boolean => {
  const { final_disposition, is_automatic, decided_on } = state.disposition
  return Boolean(state.currentResult && final_disposition && !is_automatic && decided_on !== verdictOf(state))
}

/** What is still to be done before the case can be saved, in the order of the form. */
export function dispositionGaps(state: CaseFormState): string[] {
  const { syndrome_classification, risk_level, final_disposition, officer_notes } = state.disposition
  const gaps: readonly (readonly [isMissing: boolean, toDo: string])[] = [
    [!(state.currentResult && syndrome_classification && risk_level), 'Analyse the answers first'],
    [lacksReason(state), 'Say why you disagree'],
    [!state.actions.some(({ is_done }) => is_done === 1), 'Record an action taken'],
    [!isProtected(state), 'Isolate or refer first'],
    [!final_disposition, 'Choose the disposition'],
    [isToConfirm(state), 'Confirm the disposition'],
    [!officer_notes.trim(), 'Write the officer notes'],
  ]
  return gaps.flatMap(([isMissing, toDo]) => (isMissing ? [toDo] : []))
}

import { newUuid } from '@/core/ids'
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

/** Whether a grave case is isolated or referred; others need neither. */
export const isProtected = (state: CaseFormState): boolean =>
  !['HIGH', 'CRITICAL'].includes(state.disposition.risk_level) ||
  PROTECTIVE_ACTIONS.some((code) => isActionDone(state, code))

export function isDispositionReady(state: CaseFormState): boolean {
  const { syndrome_classification, risk_level, final_disposition, officer_notes } = state.disposition
  return (
    Boolean(syndrome_classification && risk_level && final_disposition && officer_notes) &&
    state.actions.some(({ is_done }) => is_done === 1) &&
    isProtected(state)
  )
}

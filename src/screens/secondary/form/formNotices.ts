import { readSignedInUser } from '@/access/session'
import type { CaseAlert } from '@/db/recordTypes'
import { serverIdOf } from '@/db/serverCopy'
import { displayDiseaseName } from '@/intelligence/diseaseNames'
import type { EnhancedScoreResult } from '@/intelligence/engine/engineTypes'
import { callNotifier } from '@/services/callNotifier'
import type { CaseFormState } from './caseFormState'

/** What the form raises on the device's own screen. Nobody waits for a notice. */

const caseReference = ({ caseRecord, caseUuid }: CaseFormState) => ({
  secondary_screening_id: serverIdOf(caseRecord) ?? caseUuid,
  client_uuid: caseUuid,
})

export function notifyHighRisk(state: CaseFormState, result: EnhancedScoreResult): void {
  const { risk_level } = result.ihr_risk
  if (risk_level !== 'HIGH' && risk_level !== 'CRITICAL') return
  const leading = result.top_diagnoses[0]?.disease_id
  void callNotifier('notifyHighRiskScreening', {
    ...caseReference(state),
    traveler_label: state.profile.traveler_full_name || null,
    risk_level,
    suspected_disease: leading ? displayDiseaseName(leading) : null,
  })
}

/** Once for each series of declarations, at its first. */
export function notifyOverride(state: CaseFormState): void {
  const { addedDiseases, noticeSent } = state.officerOverride
  if (!addedDiseases.length) state.officerOverride.noticeSent = false
  if (addedDiseases.length !== 1 || noticeSent) return
  state.officerOverride.noticeSent = true
  const { full_name, username } = readSignedInUser()
  void callNotifier('notifyOverrideApplied', {
    ...caseReference(state),
    declared_disease: displayDiseaseName(addedDiseases[0]),
    by_user: full_name || username || null,
  })
}

export function notifyNewAlert(alert: CaseAlert): void {
  const { client_uuid: id, alert_code, alert_title, risk_level, secondary_screening_id } = alert
  void callNotifier('notifyAlert', { id, alert_code, alert_title, risk_level, secondary_screening_id })
}

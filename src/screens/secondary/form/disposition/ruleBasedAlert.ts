import { makeRecordEnvelope, type RecordCreator } from '@/db/envelope'
import type { CaseAlert, RiskLevel } from '@/db/recordTypes'
import { normaliseSyndromeCode } from '@/records/caseSyndromes'
import { suspicion } from '../analysis/analysisRules'
import type { CaseFormState } from '../caseFormState'

/** Which alert a case raises, and who has to hear of it. No officer decides that. */

const PRIORITY_ALERT_DISEASES: readonly string[] = [
  'cholera',
  'pneumonic_plague',
  'bubonic_plague',
  'ebola_virus_disease',
  'marburg_virus_disease',
  'lassa_fever',
  'cchf',
  'yellow_fever',
  'smallpox',
  'rift_valley_fever',
  'covid_19',
  'sars',
  'influenza_new_subtype_zoonotic',
  'polio',
  'zika',
  'meningococcal_meningitis',
  'anthrax_cutaneous',
  'anthrax_pulmonary',
  'cluster_of_deaths',
  'public_health_event_unknown',
]

const ALWAYS_NATIONAL_DISEASES: readonly string[] = [
  'smallpox',
  'sars',
  'influenza_new_subtype_zoonotic',
  'polio',
  'covid_19',
  'yellow_fever',
  'zika',
  'ebola_virus_disease',
  'marburg_virus_disease',
  'lassa_fever',
  'cchf',
  'cluster_of_deaths',
  'public_health_event_unknown',
]

const GRAVE_SYNDROMES = ['ACUTE_HAEMORRHAGIC_FEVER', 'MENINGITIS_ENCEPHALITIS']

export interface AlertDecision {
  alertCode: string
  routedTo: string
  riskLevel: RiskLevel
  ihrTier: string | null
}

/** The rules for a case on which the engine itself demands no alert. */
function decideByRisk(
  risk: RiskLevel,
  syndrome: string,
  disease: string,
): [code: string, level: string] | null {
  if (risk === 'CRITICAL') return ['CRITICAL_RISK_CASE', 'PHEOC']
  if (risk !== 'HIGH') return null
  if (GRAVE_SYNDROMES.includes(normaliseSyndromeCode(syndrome))) return [`HIGH_RISK_${syndrome}`, 'PHEOC']
  if (PRIORITY_ALERT_DISEASES.includes(disease)) return [`PRIORITY1_${disease.toUpperCase()}`, 'PHEOC']
  return [`HIGH_RISK_${syndrome || 'CASE'}`, 'DISTRICT']
}

export type AlertEvidence = Pick<CaseFormState, 'currentResult' | 'disposition' | 'suspectedDiseases'>

/** What the officer reads before the case is finished, and what is raised with it. */
export function ruleBasedAlert(evidence: AlertEvidence): AlertDecision | null {
  const { currentResult, disposition, suspectedDiseases } = evidence
  const { risk_level: riskLevel, syndrome_classification } = disposition
  if (!riskLevel) return null
  const ihr = currentResult?.ihr_risk
  const ihrTier = ihr?.ihr_tier || null
  if (ihr?.ihr_alert_required || currentResult?.ihr_notification_required)
    return {
      alertCode: ihr?.triggered_rules?.[0] || `CASE_${riskLevel}`,
      routedTo: ihr?.routing_level || 'PHEOC',
      riskLevel,
      ihrTier,
    }
  const disease = suspectedDiseases[0]?.disease_code ?? ''
  const decision = decideByRisk(riskLevel, syndrome_classification, disease)
  if (!decision) return null
  const [alertCode, level] = decision
  const routedTo = ALWAYS_NATIONAL_DISEASES.includes(disease) ? 'NATIONAL' : level
  return { alertCode, routedTo, riskLevel, ihrTier }
}

/** The alert of a case that is being finished; none where nothing demands one. */
export function buildCaseAlert(state: CaseFormState, user: RecordCreator): CaseAlert | null {
  const decision = ruleBasedAlert(state)
  if (!decision) return null
  return makeRecordEnvelope(user, {
    secondary_screening_id: state.caseUuid ?? '',
    generated_from: 'RULE_BASED',
    risk_level: decision.riskLevel,
    alert_code: decision.alertCode,
    alert_title: suspicion(state.currentResult),
    alert_details: state.disposition.officer_notes || null,
    routed_to_level: decision.routedTo,
    ihr_tier: decision.ihrTier,
    status: 'OPEN',
    acknowledged_by_user_id: null,
    acknowledged_at: null,
    closed_at: null,
  })
}

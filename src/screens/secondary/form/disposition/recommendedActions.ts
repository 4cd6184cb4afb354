import { likelySuspects } from '@/intelligence/engine/protocols'
import { CASE_ACTIONS, type CaseActionCode } from '@/records/caseOutcome'
import { normaliseSyndromeCode } from '@/records/caseSyndromes'
import { mayProposeRelease } from '../analysis/analysisRules'
import type { CaseFormState } from '../caseFormState'
import {
  DISEASE_ACTION_PROTOCOLS,
  IMMEDIATE_RESPONSE_DISEASES,
  PROTOCOL_NAMES,
  RISK_ACTIONS,
  SYNDROME_ACTION_PROTOCOLS,
  type Protocol,
} from './actionProtocols'
import { isActionDone } from './dispositionRules'

/** What is to be done for this traveller, most of it at once, from the disease, the syndrome and the risk. */

export interface RecommendedAction {
  code: CaseActionCode
  text: string
  source: string
  /** Where the recommendation comes from. */
  kind: 'disease' | 'syndrome' | 'none' | 'release'
  urgency: 'now' | '24h' | 'routine'
  rationale: string
  done: boolean
}

const isGrave = (risk: string) => risk === 'HIGH' || risk === 'CRITICAL'

const RATIONALES: Readonly<Record<CaseActionCode, (risk: string) => string>> = {
  ISOLATION_PRECAUTIONS: (risk) =>
    risk === 'CRITICAL'
      ? 'Stop transmission before any further handling.'
      : 'Limit exposure while diagnosis is confirmed.',
  CASE_INVESTIGATION: () => 'Document exposures, contacts, travel — needed for any onward action.',
  SPECIMEN_COLLECTION: () => 'Lab confirmation drives treatment and notification thresholds.',
  REFERRAL_HEALTH_FACILITY: (risk) =>
    isGrave(risk)
      ? 'Higher-level care is required for this risk tier.'
      : 'Definitive assessment beyond the POE capacity.',
  CONTACT_TRACING_INITIATED: () =>
    'Identify travel companions and same-conveyance contacts before they disperse.',
  IHR_NOTIFICATION_INITIATED: () =>
    'District relays through the PHEOC → National ladder; start the clock now.',
  NO_ACTION_REQUIRED: () => 'No priority condition or risk indicator detected — traveller may be released.',
}

function urgencyOf(code: CaseActionCode, risk: string, isImmediate: boolean): RecommendedAction['urgency'] {
  if (isImmediate) return code === 'CONTACT_TRACING_INITIATED' ? '24h' : 'now'
  if (risk !== 'HIGH') return 'routine'
  return code === 'ISOLATION_PRECAUTIONS' || code === 'REFERRAL_HEALTH_FACILITY' ? 'now' : '24h'
}

const own = (table: Readonly<Record<string, Protocol>>, key: string): Protocol | undefined =>
  Object.hasOwn(table, key) ? table[key] : undefined

type Evidence = Pick<
  CaseFormState,
  'currentResult' | 'disposition' | 'actions' | 'exposures' | 'officerOverride'
>

function protocolOf(
  { currentResult, disposition }: Evidence,
  disease: string,
): [Protocol, RecommendedAction['kind']] {
  const byDisease = own(DISEASE_ACTION_PROTOCOLS, PROTOCOL_NAMES[disease] ?? disease)
  if (byDisease) return [byDisease, 'disease']
  const syndrome = disposition.syndrome_classification || currentResult?.syndrome?.syndrome || ''
  const bySyndrome = own(SYNDROME_ACTION_PROTOCOLS, normaliseSyndromeCode(syndrome.toUpperCase()))
  return bySyndrome ? [bySyndrome, 'syndrome'] : [[], 'none']
}

export function recommendedActions(evidence: Evidence): RecommendedAction[] {
  const { currentResult, disposition } = evidence
  if (!currentResult) return []
  const leading =
    currentResult.officer_override_accepted?.disease_id || likelySuspects(currentResult)[0]?.disease_id || ''
  const disease = leading.toUpperCase().replace(/[\s-]/g, '_')
  const [protocol, kind] = protocolOf(evidence, disease)
  const risk = (disposition.risk_level || currentResult.ihr_risk?.risk_level || '').toUpperCase()
  const codes = new Set([...protocol, ...(own(RISK_ACTIONS, risk) ?? [])])
  const isImmediate = risk === 'CRITICAL' || IMMEDIATE_RESPONSE_DISEASES.includes(disease)

  const recommend = (code: CaseActionCode, from: RecommendedAction['kind']): RecommendedAction => {
    const { label, basis } = CASE_ACTIONS.find((action) => action.code === code)!
    return {
      code,
      text: label,
      source: basis,
      kind: from,
      urgency: from === 'release' ? 'routine' : urgencyOf(code, risk, isImmediate),
      rationale: RATIONALES[code](risk),
      done: isActionDone(evidence, code),
    }
  }
  if (codes.size) return [...codes].map((code) => recommend(code, kind))
  const isHarmless = (!risk || risk === 'LOW') && mayProposeRelease(evidence)
  return isHarmless ? [recommend('NO_ACTION_REQUIRED', 'release')] : []
}

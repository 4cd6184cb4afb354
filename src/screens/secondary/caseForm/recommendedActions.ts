import { CASE_ACTIONS, type CaseActionCode } from '@/records/caseOutcome'
import { normaliseSyndromeCode } from '@/records/caseSyndromes'
import type { CaseFormState } from './caseFormState'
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

type Protocol = readonly CaseActionCode[]

const DISEASE_ACTION_PROTOCOLS: Readonly<Record<string, Protocol>> = {
  EVD: [
    'ISOLATION_PRECAUTIONS',
    'CASE_INVESTIGATION',
    'SPECIMEN_COLLECTION',
    'REFERRAL_HEALTH_FACILITY',
    'CONTACT_TRACING_INITIATED',
    'IHR_NOTIFICATION_INITIATED',
  ],
  MARBURG: [
    'ISOLATION_PRECAUTIONS',
    'CASE_INVESTIGATION',
    'SPECIMEN_COLLECTION',
    'REFERRAL_HEALTH_FACILITY',
    'CONTACT_TRACING_INITIATED',
    'IHR_NOTIFICATION_INITIATED',
  ],
  CCHF: [
    'ISOLATION_PRECAUTIONS',
    'CASE_INVESTIGATION',
    'SPECIMEN_COLLECTION',
    'REFERRAL_HEALTH_FACILITY',
    'CONTACT_TRACING_INITIATED',
    'IHR_NOTIFICATION_INITIATED',
  ],
  LASSA: [
    'ISOLATION_PRECAUTIONS',
    'CASE_INVESTIGATION',
    'SPECIMEN_COLLECTION',
    'REFERRAL_HEALTH_FACILITY',
    'CONTACT_TRACING_INITIATED',
    'IHR_NOTIFICATION_INITIATED',
  ],
  PLAGUE: [
    'ISOLATION_PRECAUTIONS',
    'CASE_INVESTIGATION',
    'SPECIMEN_COLLECTION',
    'REFERRAL_HEALTH_FACILITY',
    'CONTACT_TRACING_INITIATED',
    'IHR_NOTIFICATION_INITIATED',
  ],
  H5N1: [
    'ISOLATION_PRECAUTIONS',
    'CASE_INVESTIGATION',
    'SPECIMEN_COLLECTION',
    'REFERRAL_HEALTH_FACILITY',
    'CONTACT_TRACING_INITIATED',
    'IHR_NOTIFICATION_INITIATED',
  ],
  SARS: [
    'ISOLATION_PRECAUTIONS',
    'CASE_INVESTIGATION',
    'SPECIMEN_COLLECTION',
    'REFERRAL_HEALTH_FACILITY',
    'CONTACT_TRACING_INITIATED',
    'IHR_NOTIFICATION_INITIATED',
  ],
  MERS: [
    'ISOLATION_PRECAUTIONS',
    'CASE_INVESTIGATION',
    'SPECIMEN_COLLECTION',
    'REFERRAL_HEALTH_FACILITY',
    'CONTACT_TRACING_INITIATED',
    'IHR_NOTIFICATION_INITIATED',
  ],
  MENINGOCOCCAL: [
    'ISOLATION_PRECAUTIONS',
    'CASE_INVESTIGATION',
    'SPECIMEN_COLLECTION',
    'REFERRAL_HEALTH_FACILITY',
    'CONTACT_TRACING_INITIATED',
    'IHR_NOTIFICATION_INITIATED',
  ],
  CHOLERA: [
    'REFERRAL_HEALTH_FACILITY',
    'SPECIMEN_COLLECTION',
    'CASE_INVESTIGATION',
    'IHR_NOTIFICATION_INITIATED',
  ],
  YELLOW_FEVER: [
    'CASE_INVESTIGATION',
    'SPECIMEN_COLLECTION',
    'REFERRAL_HEALTH_FACILITY',
    'IHR_NOTIFICATION_INITIATED',
  ],
  POLIO: ['CASE_INVESTIGATION', 'SPECIMEN_COLLECTION', 'IHR_NOTIFICATION_INITIATED'],
  SMALLPOX: [
    'ISOLATION_PRECAUTIONS',
    'CASE_INVESTIGATION',
    'SPECIMEN_COLLECTION',
    'CONTACT_TRACING_INITIATED',
    'IHR_NOTIFICATION_INITIATED',
  ],
  MEASLES: [
    'ISOLATION_PRECAUTIONS',
    'CASE_INVESTIGATION',
    'SPECIMEN_COLLECTION',
    'CONTACT_TRACING_INITIATED',
    'IHR_NOTIFICATION_INITIATED',
  ],
  COVID19: [
    'ISOLATION_PRECAUTIONS',
    'SPECIMEN_COLLECTION',
    'CASE_INVESTIGATION',
    'IHR_NOTIFICATION_INITIATED',
  ],
  TB: [
    'ISOLATION_PRECAUTIONS',
    'SPECIMEN_COLLECTION',
    'REFERRAL_HEALTH_FACILITY',
    'IHR_NOTIFICATION_INITIATED',
  ],
  TYPHOID: ['CASE_INVESTIGATION', 'SPECIMEN_COLLECTION', 'REFERRAL_HEALTH_FACILITY'],
  MALARIA: ['SPECIMEN_COLLECTION', 'REFERRAL_HEALTH_FACILITY'],
}

/** The protocols go by short names, the knowledge base by long ones. */
const PROTOCOL_NAMES: Readonly<Record<string, string>> = {
  EBOLA_VIRUS_DISEASE: 'EVD',
  MARBURG_VIRUS_DISEASE: 'MARBURG',
  LASSA_FEVER: 'LASSA',
  PNEUMONIC_PLAGUE: 'PLAGUE',
  BUBONIC_PLAGUE: 'PLAGUE',
  INFLUENZA_NEW_SUBTYPE_ZOONOTIC: 'H5N1',
  COVID_19: 'COVID19',
  TUBERCULOSIS: 'TB',
  MENINGOCOCCAL_MENINGITIS: 'MENINGOCOCCAL',
  TYPHOID_FEVER: 'TYPHOID',
  MALARIA_UNCOMPLICATED: 'MALARIA',
  MALARIA_SEVERE: 'MALARIA',
}

const SYNDROME_ACTION_PROTOCOLS: Readonly<Record<string, Protocol>> = {
  ACUTE_HAEMORRHAGIC_FEVER: [
    'ISOLATION_PRECAUTIONS',
    'CASE_INVESTIGATION',
    'SPECIMEN_COLLECTION',
    'REFERRAL_HEALTH_FACILITY',
    'CONTACT_TRACING_INITIATED',
    'IHR_NOTIFICATION_INITIATED',
  ],
  MENINGITIS_ENCEPHALITIS: [
    'ISOLATION_PRECAUTIONS',
    'CASE_INVESTIGATION',
    'SPECIMEN_COLLECTION',
    'REFERRAL_HEALTH_FACILITY',
    'CONTACT_TRACING_INITIATED',
    'IHR_NOTIFICATION_INITIATED',
  ],
  ACUTE_WATERY_DIARRHOEA: ['REFERRAL_HEALTH_FACILITY', 'SPECIMEN_COLLECTION', 'CASE_INVESTIGATION'],
  ACUTE_BLOODY_DIARRHOEA: ['CASE_INVESTIGATION', 'SPECIMEN_COLLECTION', 'REFERRAL_HEALTH_FACILITY'],
  ACUTE_JAUNDICE_SYNDROME: ['CASE_INVESTIGATION', 'SPECIMEN_COLLECTION', 'REFERRAL_HEALTH_FACILITY'],
  RESPIRATORY_ILLNESS_NON_SEVERE: ['ISOLATION_PRECAUTIONS', 'SPECIMEN_COLLECTION', 'CASE_INVESTIGATION'],
  SEVERE_ACUTE_RESPIRATORY_INFECTION: [
    'ISOLATION_PRECAUTIONS',
    'SPECIMEN_COLLECTION',
    'REFERRAL_HEALTH_FACILITY',
    'CASE_INVESTIGATION',
  ],
  RASH_ILLNESS_FEVER: [
    'ISOLATION_PRECAUTIONS',
    'CASE_INVESTIGATION',
    'SPECIMEN_COLLECTION',
    'CONTACT_TRACING_INITIATED',
  ],
  ACUTE_NEUROLOGICAL_SYNDROME: [
    'ISOLATION_PRECAUTIONS',
    'CASE_INVESTIGATION',
    'SPECIMEN_COLLECTION',
    'REFERRAL_HEALTH_FACILITY',
  ],
}

const RISK_ACTIONS: Readonly<Record<string, Protocol>> = {
  HIGH: ['IHR_NOTIFICATION_INITIATED', 'CASE_INVESTIGATION'],
  CRITICAL: [
    'ISOLATION_PRECAUTIONS',
    'IHR_NOTIFICATION_INITIATED',
    'REFERRAL_HEALTH_FACILITY',
    'CASE_INVESTIGATION',
  ],
}

const IMMEDIATE_RESPONSE_DISEASES: readonly string[] = [
  'SMALLPOX',
  'SARS',
  'INFLUENZA_NEW_SUBTYPE_ZOONOTIC',
  'POLIO',
  'COVID_19',
  'YELLOW_FEVER',
  'ZIKA',
  'EBOLA_VIRUS_DISEASE',
  'MARBURG_VIRUS_DISEASE',
  'LASSA_FEVER',
  'CCHF',
  'RIFT_VALLEY_FEVER',
  'CLUSTER_OF_DEATHS',
  'PUBLIC_HEALTH_EVENT_UNKNOWN',
  'CHOLERA',
  'PNEUMONIC_PLAGUE',
  'BUBONIC_PLAGUE',
  'MENINGOCOCCAL_MENINGITIS',
  'ANTHRAX_CUTANEOUS',
  'ANTHRAX_PULMONARY',
  'MEASLES',
]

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

type Evidence = Pick<CaseFormState, 'currentResult' | 'disposition' | 'actions'>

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
    currentResult.officer_override_accepted?.disease_id || currentResult.top_diagnoses[0]?.disease_id || ''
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
  return !risk || risk === 'LOW' ? [recommend('NO_ACTION_REQUIRED', 'release')] : []
}

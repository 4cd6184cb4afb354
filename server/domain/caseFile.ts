import { canActOnRoutedAlert } from '@/access/permissions'
import { codeText } from '@/core/text'
import { diseaseSyndrome } from '@/intelligence/diseaseNames'
import { EXPOSURES } from '@/intelligence/exposures/exposureCatalogue'
import { symptomCatalog } from '@/intelligence/knowledge/vocabularies'
import { evaluateAnnex2 } from '@/records/alertRules'
import type { Advisor, AlertPermission, CaseFile } from '@/records/caseFile'
import { CASE_ACTIONS } from '@/records/caseOutcome'
import { normaliseSyndromeCode } from '@/records/caseSyndromes'
import type { Account } from '../accounts'
import type { Database } from '../store/database'
import { blockersOf, responseTables } from './alertResponse'
import { alertView, suspectsOf, type ServerAlert } from './alerts'
import { casesOf, type CaseRow, type ServerCase } from './cases'
import { text } from './fields'

const SYMPTOM_NAMES = new Map<unknown, string>(symptomCatalog.map(({ id, label }) => [id, label]))
const EXPOSURE_LABELS = new Map<unknown, string>(EXPOSURES.getAll().map(({ code, label }) => [code, label]))
const ACTION_LABELS = new Map<unknown, string>(CASE_ACTIONS.map(({ code, label }) => [code, label]))

const PERMISSIONS: Readonly<Record<AlertPermission, string>> = {
  can_acknowledge: 'alerts.acknowledge',
  can_close: 'alerts.close',
  can_reopen: 'alerts.reopen',
  can_escalate: 'alerts.escalate',
  can_reassign: 'alerts.reassign',
  can_record_outcome: 'alerts.outcome.record',
  can_log_breach: 'alerts.breach.log',
}

const newestFirst = <T extends { id: number }>(rows: T[]): T[] => rows.sort((a, b) => b.id - a.id)
const labelled = (rows: readonly CaseRow[], code: string, label: string, names: Map<unknown, string>) =>
  rows.map((row) => ({ ...row, [label]: row[label] ?? names.get(row[code]) ?? codeText(row[code]) }))

const REFERRAL_LEVELS: Readonly<Record<string, string>> = {
  CRITICAL: 'NATIONAL',
  HIGH: 'PHEOC',
  MEDIUM: 'DISTRICT',
}

/** The strictest first. */
const PROTECTION = [
  {
    syndrome: /HAEMORRHAGIC/,
    ppe_level: 'Full viral haemorrhagic fever precautions',
    samples: ['Whole blood'],
  },
  {
    syndrome: /RASH/,
    ppe_level: 'Airborne and contact precautions',
    samples: ['Blood serum', 'Swab of the throat or a lesion'],
  },
  {
    syndrome: /RESPIRATORY/,
    ppe_level: 'Droplet and airborne precautions',
    samples: ['Nasopharyngeal swab'],
  },
  { syndrome: /MENINGITIS/, ppe_level: 'Droplet precautions', samples: ['Cerebrospinal fluid'] },
  { syndrome: /DIARRHOEA|PARALYSIS/, ppe_level: 'Contact precautions', samples: ['Stool'] },
]

/** What the case is filed as and what its first suspect is; a haemorrhagic fever counts wherever it ranks. */
function syndromesOf(held: ServerCase): string[] {
  const [first = '', ...others] = suspectsOf(held).map(
    ({ disease_code }) => diseaseSyndrome(text(disease_code)) ?? '',
  )
  return [
    normaliseSyndromeCode(held.syndrome_classification),
    first,
    ...others.filter((syndrome) => syndrome === 'ACUTE_HAEMORRHAGIC_FEVER'),
  ]
}

/** What the case itself suggests, with the reasons; too little recorded gives no recommendation. */
export function adviceOn(database: Database, alert: ServerAlert): Advisor {
  const held = casesOf(database).get(alert.case_id)!
  const [suspect] = suspectsOf(held)
  const missing_inputs = [
    ...(held.syndrome_classification
      ? []
      : [{ field: 'syndrome_classification', why: 'The case is not classified yet.' }]),
    ...(suspect ? [] : [{ field: 'suspected_diseases', why: 'No disease is suspected.' }]),
    ...(held.temperature_value === null
      ? [{ field: 'temperature_value', why: 'No temperature was taken.' }]
      : []),
  ]
  if (missing_inputs.length)
    return { insufficient: true, missing_inputs, rules_fired: [], recommendation: null }

  const syndromes = syndromesOf(held)
  const protection = PROTECTION.find((rule) => syndromes.some((syndrome) => rule.syndrome.test(syndrome)))
  const deciding = syndromes.find((syndrome) => protection?.syndrome.test(syndrome))
  const annex2 = evaluateAnnex2(alertView(database, alert))
  return {
    insufficient: false,
    missing_inputs,
    rules_fired: [
      { rule: 'Risk level', because: `The case was rated ${held.risk_level ?? alert.risk_level}.` },
      ...(deciding ? [{ rule: 'Syndrome', because: `${codeText(deciding)} sets the precautions.` }] : []),
      { rule: 'IHR Annex 2', because: annex2.summary },
    ],
    recommendation: {
      ppe_level: protection?.ppe_level ?? 'Standard precautions',
      ihr_status: annex2.meetsThreshold
        ? 'Assess for notification within 24 hours'
        : 'No notification needed',
      referral_level: REFERRAL_LEVELS[alert.risk_level ?? ''] ?? 'DISTRICT',
      next_action:
        alert.status === 'OPEN' ? 'Acknowledge the alert and isolate the traveller' : 'Confirm by laboratory',
      samples: protection?.samples.map((sample_type) => ({ sample_type })) ?? [],
      traveler_script:
        'We would like a health worker to examine you more closely. You are not in trouble, and we will help you to inform your family.',
    },
  }
}

/** What the uploads call otherwise, or leave out, in the words of the case file. */
const screeningOf = (held: ServerCase): CaseFile['screening'] => ({
  ...held,
  emergency_signs_present: Boolean(held.emergency_signs_present),
  followup_required: Boolean(held.followup_required),
  traveler_nationality: held.traveler_nationality_country_code,
  emergency_contact_name: held.next_of_kin_name,
  emergency_contact_phone: held.next_of_kin_phone,
})

/** An alert with its case, everything that was done about it, and what this reader may do. */
export function caseFileOf(database: Database, alert: ServerAlert, reader: Account): CaseFile {
  const held = casesOf(database).get(alert.case_id)!
  const { followups, events, comments, evidence, breaches } = responseTables(database)
  const ofAlert = <T>(table: { where: (field: 'alert_id', value: number) => T[] }) =>
    table.where('alert_id', alert.id)
  return {
    alert: alertView(database, alert),
    screening: screeningOf(held),
    symptoms: labelled(held.symptoms, 'symptom_code', 'symptom_name', SYMPTOM_NAMES),
    exposures: labelled(held.exposures, 'exposure_code', 'exposure_label', EXPOSURE_LABELS),
    travel: held.travel_countries,
    samples: held.samples ?? [],
    actions: labelled(held.actions, 'action_code', 'action_label', ACTION_LABELS).map((action) => ({
      ...action,
      is_done: Boolean((action as CaseRow).is_done),
    })),
    suspected_diseases: suspectsOf(held),
    advisor: adviceOn(database, alert),
    followups: ofAlert(followups),
    blockers: blockersOf(database, alert.id),
    timeline: newestFirst(ofAlert(events)),
    comments: newestFirst(ofAlert(comments)),
    evidence: newestFirst(ofAlert(evidence)),
    case_outcome: alert.case_outcome ?? null,
    breach_reports: newestFirst(ofAlert(breaches)),
    permissions: Object.fromEntries(
      Object.entries(PERMISSIONS).map(([flag, permission]) => [
        flag,
        canActOnRoutedAlert(permission, reader, alert),
      ]),
    ),
  }
}

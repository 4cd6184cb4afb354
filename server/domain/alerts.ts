import type { AlertStatus, AlertView } from '@/db/alertTypes'
import type { RiskLevel, ScopeCodes } from '@/db/recordTypes'
import { displayDiseaseName } from '@/intelligence/diseaseNames'
import type { CaseOutcome } from '@/records/caseFile'
import { LEGACY_SYNDROME_MAP } from '@/records/caseSyndromes'
import { accountsOf } from '../accounts'
import type { Database } from '../store/database'
import { minutesSince } from '../times'
import { casesOf, type CaseRow, type ServerCase } from './cases'
import { number, storeReceived, text, version, type Body, type FieldsOf, type ReceivedRecord } from './fields'
import { codesOf } from './scope'

const ALERT_FIELDS = {
  reference_data_version: text,
  created_by_user_id: number,
  generated_from: text,
  risk_level: text,
  alert_code: text,
  alert_title: text,
  alert_details: text,
  routed_to_level: text,
  ihr_tier: text,
  device_id: text,
  app_version: text,
  platform: text,
  record_version: version,
}

/** What the response adds; an alert that nobody has touched has none of it. */
interface AlertResponse {
  acknowledged_at?: string
  acknowledged_by_user_id?: number
  current_owner_user_id?: number | null
  current_owner_level?: string | null
  pheic_declared_at?: string
  closed_at?: string | null
  close_category?: string | null
  close_reason_text?: string | null
  merged_into_alert_id?: number | null
  reopen_count?: number
  case_outcome?: CaseOutcome
}

export interface ServerAlert
  extends ReceivedRecord, ScopeCodes, FieldsOf<typeof ALERT_FIELDS>, AlertResponse {
  /** The case's number here. */
  case_id: number
  status: AlertStatus
}

export const alertsOf = (database: Database) => database.table<ServerAlert>('alerts')

/** Stores an alert once for each `client_uuid`; none when its case is not known here. */
export function storeAlert(database: Database, body: Body): ServerAlert | undefined {
  const cases = casesOf(database)
  const reference = body.secondary_screening_id
  const found = cases.get(Number(reference)) ?? cases.where('client_uuid', String(reference))[0]
  if (!found) return undefined
  return storeReceived(database, alertsOf(database), ALERT_FIELDS, body, {
    ...codesOf(found),
    case_id: found.id,
    status: 'OPEN',
  })
}

/** The alert list speaks the disease engine's codes, cases the surveillance system's. */
const SYNDROMES_IN_ALERTS = new Map(
  Object.entries(LEGACY_SYNDROME_MAP)
    .reverse()
    .filter(([, code]) => code !== 'ACUTE_FEBRILE_ILLNESS')
    .map(([short, code]) => [code, short]),
)

/** The most likely first. */
export const suspectsOf = (held: ServerCase): CaseRow[] =>
  [...held.suspected_diseases].sort((a, b) => Number(a.rank_order ?? 9) - Number(b.rank_order ?? 9))

const initialsOf = (name: string | null) =>
  name
    ?.split(/\s+/)
    .map((word) => word[0]?.toUpperCase())
    .join('') || null

const OVERDUE_HOURS = 24

/** An alert with what its readers need of the case, the traveller and the officers. */
export function alertView(database: Database, alert: ServerAlert): AlertView {
  const { case_id, case_outcome: _outcome, ...fields } = alert
  const held = casesOf(database).get(case_id)!
  const [top] = suspectsOf(held)
  const disease_code = text(top?.disease_code)
  const disease_name = disease_code && displayDiseaseName(disease_code)
  const confidence = number(top?.confidence)
  const hours = minutesSince(alert.created_at) / 60
  const syndrome = held.syndrome_classification
  return {
    ...fields,
    risk_level: alert.risk_level as RiskLevel,
    hours_since_creation: Math.round(hours * 10) / 10,
    overdue_24h: alert.status === 'OPEN' && hours > OVERDUE_HOURS,
    acknowledged_by_name: accountsOf(database).get(alert.acknowledged_by_user_id ?? 0)?.full_name ?? null,
    syndrome: syndrome && (SYNDROMES_IN_ALERTS.get(syndrome) ?? syndrome),
    top_suspected_disease: disease_code ? { disease_code, disease_name } : null,
    top_disease_code: disease_code,
    top_disease_name: disease_name,
    top_disease_confidence: confidence === null ? null : Math.round(confidence),
    traveler_full_name: held.traveler_full_name,
    traveler_label: held.traveler_full_name ?? `anon-${held.client_uuid.slice(0, 8)}`,
    traveler_initials: initialsOf(held.traveler_full_name),
    traveler_nationality_country_code: held.traveler_nationality_country_code,
    traveler_nationality: held.traveler_nationality_country_code,
    traveler_age_years: held.traveler_age_years,
    traveler_gender: held.traveler_gender,
    temperature_value: held.temperature_value,
    temperature_unit: held.temperature_unit,
    secondary_screening_id: held.id,
    secondary_case_client_uuid: held.client_uuid,
    secondary_case: {
      client_uuid: held.client_uuid,
      case_status: held.case_status,
      final_disposition: held.final_disposition,
      risk_level: held.risk_level,
    },
  }
}

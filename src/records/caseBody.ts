import { dbGetByIndex } from '@/db/operations'
import type { SecondaryCase } from '@/db/recordTypes'
import { STORES } from '@/db/schema'
import {
  checkedCode,
  normaliseCaseStatus,
  normaliseDisposition,
  normaliseRiskLevel,
  normaliseSyndrome,
  normaliseTriageCategory,
  type CheckedField,
} from './caseCodes'

export interface CaseBodyOptions {
  userId: number
  /**
   * "checked": a code outside its list is not sent, as the case form wants it. "mapped": it is brought to
   * the nearest code that the server knows, for cases that nobody looks at while they go out.
   */
  codes: 'checked' | 'mapped'
}

type Rule = (value: unknown) => unknown

const or =
  (fallback: unknown): Rule =>
  (value) =>
    value ?? fallback
const orNull = or(null)

const checked =
  (field: CheckedField, otherwise: unknown = null): Rule =>
  (value) =>
    checkedCode(field, value, otherwise)

/** Every field that a case carries to the server. What is missing here is lost for good. */
const AS_STORED = {
  case_status: orNull,
  traveler_full_name: orNull,
  traveler_gender: or('UNKNOWN'),
  traveler_age_years: orNull,
  traveler_dob: orNull,
  travel_document_type: orNull,
  travel_document_number: orNull,
  traveler_nationality_country_code: orNull,
  residence_country_code: orNull,
  phone_number: orNull,
  journey_start_country_code: orNull,
  conveyance_type: orNull,
  conveyance_identifier: orNull,
  arrival_datetime: orNull,
  purpose_of_travel: orNull,
  destination_district_code: orNull,
  surname: orNull,
  first_names: orNull,
  airline: orNull,
  vehicle_reg: orNull,
  next_of_kin_name: orNull,
  next_of_kin_phone: orNull,
  closest_landmark: orNull,
  current_district_id: orNull,
  current_ta_id: orNull,
  current_village_id: orNull,
  home_district_id: orNull,
  home_ta_id: orNull,
  home_village_id: orNull,
  vax_covid: orNull,
  vax_yellow_fever: orNull,
  vax_polio: orNull,
  origin_onboard: or(0),
  onboard_notified_by: orNull,
  onboard_response_team: orNull,
  national_notified_at: orNull,
  temperature_value: orNull,
  temperature_unit: orNull,
  pulse_rate: orNull,
  respiratory_rate: orNull,
  bp_systolic: orNull,
  bp_diastolic: orNull,
  oxygen_saturation: orNull,
  triage_category: orNull,
  emergency_signs_present: or(0),
  general_appearance: orNull,
  syndrome_classification: orNull,
  risk_level: orNull,
  officer_notes: orNull,
  final_disposition: orNull,
  followup_required: or(0),
  followup_assigned_level: orNull,
  dispositioned_at: orNull,
  closed_at: orNull,
} satisfies Partial<Record<keyof SecondaryCase, Rule>>

type CaseField = keyof typeof AS_STORED
type Rules = Readonly<Record<CaseField, Rule>>

const RULES: Readonly<Record<CaseBodyOptions['codes'], Rules>> = {
  checked: {
    ...AS_STORED,
    // Without a value the member is left out, and the server keeps the status it has.
    case_status: (value) => (value === null ? null : checkedCode('case_status', value, undefined)),
    traveler_gender: checked('traveler_gender', 'UNKNOWN'),
    conveyance_type: checked('conveyance_type'),
    temperature_unit: checked('temperature_unit'),
    triage_category: checked('triage_category'),
    general_appearance: checked('general_appearance'),
    risk_level: checked('risk_level'),
    final_disposition: checked('final_disposition'),
    followup_assigned_level: checked('followup_assigned_level'),
  },
  mapped: {
    ...AS_STORED,
    case_status: normaliseCaseStatus,
    vax_covid: or('UNKNOWN'),
    vax_yellow_fever: or('UNKNOWN'),
    vax_polio: or('UNKNOWN'),
    triage_category: normaliseTriageCategory,
    syndrome_classification: normaliseSyndrome,
    risk_level: normaliseRiskLevel,
    final_disposition: normaliseDisposition,
  },
}

/** The lists that go along: their rows' fields as they are stored, then those that may be missing. */
const LISTS = [
  ['symptoms', STORES.SECONDARY_SYMPTOMS, ['symptom_code', 'is_present'], ['onset_date', 'details']],
  ['exposures', STORES.SECONDARY_EXPOSURES, ['exposure_code', 'response'], ['details']],
  ['actions', STORES.SECONDARY_ACTIONS, ['action_code', 'is_done'], ['details']],
  [
    'travel_countries',
    STORES.SECONDARY_TRAVEL_COUNTRIES,
    ['country_code', 'travel_role'],
    ['arrival_date', 'departure_date'],
  ],
  [
    'suspected_diseases',
    STORES.SECONDARY_SUSPECTED_DISEASES,
    ['disease_code', 'rank_order'],
    ['confidence', 'reasoning'],
  ],
] as const

type ListName = (typeof LISTS)[number][0]
type Row = Record<string, unknown>

/** The server replaces whole lists, so one that can't be read must stop the upload. */
async function readLists(caseUuid: string): Promise<Record<ListName, Row[]>> {
  const lists = LISTS.map(async ([name, store, stored, optional]) => {
    const rows: unknown[] = await dbGetByIndex(store, 'secondary_screening_id', caseUuid)
    const entries = (rows as Row[]).map((row) =>
      Object.fromEntries([
        ...stored.map((field) => [field, row[field]]),
        ...optional.map((field) => [field, row[field] ?? null]),
      ]),
    )
    return [name, entries]
  })
  return Object.fromEntries(await Promise.all(lists)) as Record<ListName, Row[]>
}

/** The whole case as the server takes it, with its lists as they are stored now. */
export async function buildCaseSyncPayload(record: SecondaryCase, { userId, codes }: CaseBodyOptions) {
  const fields = Object.entries(RULES[codes]).map(([field, rule]) => [
    field,
    rule(record[field as CaseField]),
  ])
  return {
    user_id: userId,
    record_version: record.record_version || 1,
    ...(Object.fromEntries(fields) as Record<CaseField, unknown>),
    ...(await readLists(record.client_uuid)),
  }
}

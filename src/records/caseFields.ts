import type { RecordEnvelope, SecondaryCase } from '@/db/recordTypes'
import { STORES } from '@/db/schema'

/**
 * What a case consists of, told once for its storage, its upload and the copies that the server sends.
 * A field that is forgotten here doesn't compile.
 */

/** What officers enter; the rest says where a case comes from and how it stands on this device. */
type Entered = Exclude<
  keyof SecondaryCase,
  | keyof RecordEnvelope
  | 'primary_screening_id'
  | 'notification_id'
  | 'opened_by_user_id'
  | 'opened_at'
  | 'opened_timezone'
  | 'symptoms_summary'
  | 'is_partial'
  | 'saved_by_user_ids'
  | 'is_shared'
  | 'told_version'
  | 'shown_since'
  | 'form_draft'
  | 'left_out'
>

type Kind = 'text' | 'number' | 'id' | 'flag' | 'vaccination'

export const CASE_FIELDS = {
  case_status: 'text',
  traveler_full_name: 'text',
  traveler_gender: 'text',
  traveler_age_years: 'number',
  traveler_dob: 'text',
  travel_document_type: 'text',
  travel_document_number: 'text',
  traveler_nationality_country_code: 'text',
  residence_country_code: 'text',
  phone_number: 'text',
  journey_start_country_code: 'text',
  conveyance_type: 'text',
  conveyance_identifier: 'text',
  arrival_datetime: 'text',
  purpose_of_travel: 'text',
  destination_district_code: 'text',
  surname: 'text',
  first_names: 'text',
  airline: 'text',
  vehicle_reg: 'text',
  next_of_kin_name: 'text',
  next_of_kin_phone: 'text',
  closest_landmark: 'text',
  current_district_id: 'id',
  current_ta_id: 'id',
  current_village_id: 'id',
  home_district_id: 'id',
  home_ta_id: 'id',
  home_village_id: 'id',
  vax_covid: 'vaccination',
  vax_yellow_fever: 'vaccination',
  vax_polio: 'vaccination',
  origin_onboard: 'flag',
  onboard_notified_by: 'text',
  onboard_response_team: 'text',
  national_notified_at: 'text',
  temperature_value: 'number',
  temperature_unit: 'text',
  pulse_rate: 'number',
  respiratory_rate: 'number',
  bp_systolic: 'number',
  bp_diastolic: 'number',
  oxygen_saturation: 'number',
  triage_category: 'text',
  emergency_signs_present: 'flag',
  general_appearance: 'text',
  syndrome_classification: 'text',
  risk_level: 'text',
  officer_notes: 'text',
  final_disposition: 'text',
  followup_required: 'flag',
  followup_assigned_level: 'text',
  dispositioned_at: 'text',
  closed_at: 'text',
} as const satisfies Record<Entered, Kind>

export type CaseField = keyof typeof CASE_FIELDS
export const CASE_FIELD_NAMES = Object.keys(CASE_FIELDS) as CaseField[]

/** An entry as it is stored: what was left empty is null, or what stands for "nobody knows". */
export function storedEntry(field: CaseField, entry: unknown): unknown {
  switch (CASE_FIELDS[field]) {
    case 'flag':
      return entry ? 1 : 0
    case 'vaccination':
      return entry || 'UNKNOWN'
    case 'number':
      return entry === '' || entry === undefined ? null : entry
    default:
      return (typeof entry === 'string' ? entry.trim() : entry) || null
  }
}

/** A stored value as a form shows it. */
export function shownEntry(field: CaseField, stored: unknown): unknown {
  return CASE_FIELDS[field] === 'text' ? (stored ?? '') : storedEntry(field, stored)
}

/** A case's lists by their names on the wire, each in a store of its own. */
export const CASE_LISTS = {
  symptoms: STORES.SECONDARY_SYMPTOMS,
  exposures: STORES.SECONDARY_EXPOSURES,
  actions: STORES.SECONDARY_ACTIONS,
  travel_countries: STORES.SECONDARY_TRAVEL_COUNTRIES,
  suspected_diseases: STORES.SECONDARY_SUSPECTED_DISEASES,
  samples: STORES.SECONDARY_SAMPLES,
} as const
export type CaseListName = keyof typeof CASE_LISTS
export const CASE_LIST_NAMES = Object.keys(CASE_LISTS) as CaseListName[]
/** The stores whose rows belong to a case. */
export const CASE_ROW_STORES = Object.values(CASE_LISTS)

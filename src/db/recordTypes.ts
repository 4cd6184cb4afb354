/**
 * What the device stores. Fields that only some writers set are optional; a copy taken from the
 * server may carry more than is named here.
 */

export type SyncStatus = 'UNSYNCED' | 'SYNCED' | 'FAILED'
export type Flag = 0 | 1
/** UTC text "YYYY-MM-DD HH:MM:SS". */
export type RecordTime = string

/**
 * Why a record was hidden: the server no longer lists it, it is another country's, it repeats another one,
 * or the officer put it away. Only the first two may come back by themselves.
 */
export type DeletedReason = 'STALE' | 'FOREIGN' | 'DUPLICATE' | 'DISMISSED'

/** The fields through which uploaders follow a record. */
export interface SyncFields {
  client_uuid: string
  sync_status: SyncStatus
  synced_at?: RecordTime | null
  sync_attempt_count?: number
  last_sync_error?: string | null
  record_version?: number
  updated_at?: RecordTime
  /** The server's id of the record. */
  id?: number | string | null
  server_id?: number | string | null
  last_sync_attempt_at?: RecordTime | null
  sync_retryable?: boolean
  _4xx_streak?: number
  /** The `record_version` that the last accepted upload carried. */
  last_synced_record_version?: number
  /** The version at which the server holds the record, as far as this device has heard. */
  server_version?: number
  /** What the server held of a record that was edited here: the difference is what is still to be sent. */
  base?: object | null
  /** What was last sent of it, while nobody has said whether that arrived. */
  sent?: object | null
  deleted_at?: RecordTime | null
  deleted_reason?: DeletedReason | null
}

export interface ScopeCodes {
  country_code: string | null
  province_code: string | null
  pheoc_code: string | null
  district_code: string | null
  poe_code: string | null
}

export interface RecordEnvelope extends SyncFields, ScopeCodes {
  server_id: number | string | null
  server_received_at: RecordTime | null
  idempotency_key: string | null
  reference_data_version: string
  created_by_user_id: number | null
  created_by_role: string | null
  device_id: string
  app_version: string
  platform: string
  synced_at: RecordTime | null
  sync_attempt_count: number
  last_sync_error: string | null
  sync_note: string | null
  record_version: number
  created_at: RecordTime
  updated_at: RecordTime
}

export type TravelDirection = 'ENTRY' | 'EXIT' | 'TRANSIT'

export interface PrimaryScreening extends RecordEnvelope {
  traveler_direction: TravelDirection
  gender: 'MALE' | 'FEMALE'
  traveler_full_name: string | null
  temperature_value: number | null
  temperature_unit: 'C' | 'F' | null
  symptoms_present: Flag
  /** JSON text of the cardinal signs, in the order in which they were ticked. */
  quick_symptoms_json: string | null
  captured_at: RecordTime
  captured_timezone: string | null
  referral_created: Flag
  record_status: 'COMPLETED' | 'VOIDED'
  void_reason: string | null
  /** Who voided it on this device; another officer may be signed in when the server hears of it. */
  voided_by_user_id?: number | null
  traveler_nationality_country_code: string | null
  travel_document_type: string | null
  travel_document_number: string | null
  traveler_age_years: number | null
  traveler_dob: string | null
}

export type ReferralStatus = 'OPEN' | 'IN_PROGRESS' | 'CLOSED'
export type ReferralPriority = 'CRITICAL' | 'HIGH' | 'NORMAL'

export interface ReferralNotification extends SyncFields, ScopeCodes {
  reference_data_version: string
  /** The screening's `client_uuid`; a mirrored referral may hold the server's id as text. */
  primary_screening_id: string
  primary_uuid?: string | null
  created_by_user_id: number | null
  notification_type: 'SECONDARY_REFERRAL'
  status: ReferralStatus
  priority: ReferralPriority
  reason_code: string
  reason_text: string | null
  assigned_role_key: string
  assigned_user_id: number | null
  opened_at: RecordTime | null
  closed_at: RecordTime | null
  device_id: string
  app_version: string | null
  platform: string
  record_version: number
  created_at: RecordTime
  captured_at?: RecordTime | null
  gender?: string | null
  traveler_full_name?: string | null
  traveler_direction?: string | null
  temperature_value?: number | null
  temperature_unit?: string | null
  /** The signs that a desk elsewhere has ticked; undefined until the server was asked. */
  quick_symptoms_json?: string | null
  screener_name?: string | null
  /** The traveller's screening has been voided. */
  is_voided_primary?: boolean
  server_received_at?: RecordTime | null
  /** The uuid of the server's own referral, where this device made one for the same traveller. */
  server_uuid?: string | null
}

export type CaseStatus = 'OPEN' | 'IN_PROGRESS' | 'DISPOSITIONED' | 'CLOSED'
export type RiskLevel = 'LOW' | 'MEDIUM' | 'HIGH' | 'CRITICAL'

export interface SecondaryCase extends RecordEnvelope {
  primary_screening_id: string | null
  notification_id: string | null
  opened_by_user_id: number | null
  case_status: CaseStatus
  traveler_gender: string
  opened_at: RecordTime
  opened_timezone: string | null
  dispositioned_at: RecordTime | null
  closed_at: RecordTime | null

  traveler_full_name?: string | null
  traveler_age_years?: number | null
  traveler_dob?: string | null
  travel_document_type?: string | null
  travel_document_number?: string | null
  traveler_nationality_country_code?: string | null
  residence_country_code?: string | null
  phone_number?: string | null
  journey_start_country_code?: string | null
  conveyance_type?: string | null
  conveyance_identifier?: string | null
  /** Local wall-clock text as the officer entered it. */
  arrival_datetime?: string | null
  purpose_of_travel?: string | null
  destination_district_code?: string | null
  surname?: string | null
  first_names?: string | null
  airline?: string | null
  vehicle_reg?: string | null
  next_of_kin_name?: string | null
  next_of_kin_phone?: string | null
  closest_landmark?: string | null
  current_district_id?: number | string | null
  current_ta_id?: number | string | null
  current_village_id?: number | string | null
  home_district_id?: number | string | null
  home_ta_id?: number | string | null
  home_village_id?: number | string | null
  vax_yellow_fever?: string | null
  vax_covid?: string | null
  vax_polio?: string | null
  origin_onboard?: Flag | null
  onboard_notified_by?: string | null
  onboard_response_team?: string | null
  national_notified_at?: string | null

  temperature_value?: number | null
  temperature_unit?: string | null
  pulse_rate?: number | null
  respiratory_rate?: number | null
  bp_systolic?: number | null
  bp_diastolic?: number | null
  oxygen_saturation?: number | null
  triage_category?: string | null
  emergency_signs_present?: Flag | null
  general_appearance?: string | null

  syndrome_classification?: string | null
  risk_level?: RiskLevel | null
  final_disposition?: string | null
  officer_notes?: string | null
  followup_required?: Flag | null
  followup_assigned_level?: string | null
  /** Only copies taken from the server carry it. */
  symptoms_summary?: unknown
  /** Known from a list alone: without its details and lists, which the server still has to tell. */
  is_partial?: boolean
  /** Another device has written to it too. */
  is_shared?: boolean
  /** The version that the server itself has told last. Where it told none, `server_version` is this device's own. */
  told_version?: number
  /** The `updated_at` with which the server showed the case before the last upload: by the server's own clock. */
  shown_since?: RecordTime | null
  /** Who has changed the case on this device, the last one at the end; it stays on this device. */
  saved_by_user_ids?: number[]
  /** What the case form held when it was left, by the officer's id; it stays on this device. */
  form_draft?: Record<number, object> | null
  /**
   * What was entered on this device when somebody else had finished the case, as words by field; it stays here. Each
   * field holds what was "saved", and by the officer's id what he had only typed.
   */
  left_out?: Record<string, Record<string, string>>
}

/** A row of one of a case's lists; `secondary_screening_id` is the case's `client_uuid`. */
interface CaseChildRow {
  client_uuid: string
  secondary_screening_id: string
  sync_status: SyncStatus
  id?: number | string | null
  deleted_at?: RecordTime | null
  deleted_reason?: DeletedReason | null
}
export interface CaseSymptom extends CaseChildRow {
  symptom_code: string
  is_present: Flag
  onset_date: string | null
  details: string | null
}
export interface CaseExposure extends CaseChildRow {
  exposure_code: string
  response: 'YES' | 'NO' | 'UNKNOWN'
  details: string | null
}
export interface CaseAction extends CaseChildRow {
  action_code: string
  is_done: Flag
  details: string | null
}
export interface CaseSample extends CaseChildRow {
  sample_collected: Flag
  sample_type: string | null
  sample_identifier: string | null
  lab_destination: string | null
  collected_at: string | null
}
export interface CaseTravelCountry extends CaseChildRow {
  country_code: string
  travel_role: 'VISITED' | 'TRANSIT'
  arrival_date: string | null
  departure_date: string | null
}
export interface CaseSuspectedDisease extends CaseChildRow {
  disease_code: string
  display_name?: string | null
  rank_order: number
  confidence: number | null
  confidence_band?: string | null
  final_score?: number | null
  ihr_category?: string | null
  reasoning: string | null
}

export interface CaseAlert extends RecordEnvelope {
  secondary_screening_id: string
  generated_from: string
  risk_level: RiskLevel
  alert_code: string
  alert_title: string
  alert_details: string | null
  routed_to_level: string
  ihr_tier: string | null
  status: string
  acknowledged_by_user_id: number | null
  acknowledged_at: RecordTime | null
  closed_at: RecordTime | null
}

export interface TracedContact extends SyncFields {
  created_by_user_id: number
  country_code: string
  secondary_screening_id: string | null
  surname: string | null
  first_names: string | null
  sex: 'MALE' | 'FEMALE' | 'UNKNOWN'
  date_of_birth: string | null
  nationality_country_code: string | null
  passport_number: string | null
  phone: string | null
  destination_address_text: string | null
  destination_district_id: number | null
  seat_number: string | null
  contact_type: string | null
  notes: string | null
  record_version: number
  created_at?: string
}

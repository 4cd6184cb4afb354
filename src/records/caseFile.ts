import type { AlertFollowup, AlertView } from '@/db/alertTypes'

/* An alert with everything that the server knows about it. Any field may be missing. */

/** Rows of the case behind the alert, as the server returns them. */
export interface CaseFileSymptom {
  id?: number
  symptom_code?: string
  symptom_name?: string | null
  /** Missing where only the present ones are told. */
  is_present?: boolean | 0 | 1 | null
  severity?: string | null
  is_critical?: boolean | null
  onset_date?: string | null
  details?: string | null
}
interface CaseFileExposure {
  id?: number
  exposure_code?: string
  exposure_label?: string | null
  response?: string | null
  details?: string | null
}
export interface CaseFileTravel {
  id?: number
  country_code?: string | null
  travel_role?: string | null
  days_in_country?: number | null
  arrival_date?: string | null
  departure_date?: string | null
}
export interface CaseFileSample {
  id?: number
  sample_type?: string | null
  sample_collected?: boolean | null
  sample_identifier?: string | null
  lab_destination?: string | null
  collected_at?: string | null
  result?: string | null
  sample_status?: string | null
}
interface CaseFileAction {
  id?: number
  action_code?: string
  action_label?: string | null
  is_done?: boolean | null
  details?: string | null
}
export interface CaseFileDisease {
  id?: number
  disease_code?: string
  disease_name?: string | null
  /** A share of 1 or a percentage. */
  confidence?: number | null
  case_definition?: string | null
  incubation_days_min?: number | null
  incubation_days_max?: number | null
  notifiable_who?: boolean | null
}

/** The server's copy of the secondary case. */
export interface CaseFileScreening {
  client_uuid?: string
  temperature_value?: number | string | null
  temperature_unit?: string | null
  pulse_rate?: number | null
  respiratory_rate?: number | null
  oxygen_saturation?: number | null
  bp_systolic?: number | null
  blood_pressure_systolic?: number | null
  bp_diastolic?: number | null
  blood_pressure_diastolic?: number | null
  triage_category?: string | null
  syndrome_classification?: string | null
  final_disposition?: string | null
  case_status?: string | null
  screening_outcome?: string | null
  emergency_signs_present?: boolean | null
  followup_required?: boolean | null
  followup_assigned_level?: string | null
  disposition_details?: string | null
  officer_notes?: string | null
  concordance_score?: number | null
  scoring_engine_version?: string | null
  override_applied?: boolean | null
  override_reason?: string | null
  journey_start_country_code?: string | null
  embarkation_port_city?: string | null
  conveyance_type?: string | null
  conveyance_identifier?: string | null
  seat_number?: string | null
  /** Local wall-clock texts, as the officer entered them. */
  arrival_datetime?: string | null
  departure_datetime?: string | null
  purpose_of_travel?: string | null
  planned_length_of_stay_days?: number | null
  traveler_full_name?: string | null
  traveler_initials?: string | null
  traveler_dob?: string | null
  traveler_age_years?: number | null
  traveler_gender?: string | null
  traveler_nationality_country_code?: string | null
  traveler_nationality?: string | null
  traveler_occupation?: string | null
  travel_document_number?: string | null
  travel_document_type?: string | null
  phone_number?: string | null
  alternative_phone?: string | null
  email?: string | null
  residence_address_text?: string | null
  residence_country_code?: string | null
  destination_address_text?: string | null
  destination_district_code?: string | null
  emergency_contact_name?: string | null
  emergency_contact_phone?: string | null
  opened_at?: string | null
  dispositioned_at?: string | null
  closed_at?: string | null
  opened_timezone?: string | null
  device_id?: string | null
  app_version?: string | null
  platform?: string | null
}

interface Recommendation {
  ppe_level?: string | null
  ihr_status?: string | null
  referral_level?: string | null
  next_action?: string | null
  samples?: (string | { sample_type?: string | null })[] | null
  traveler_script?: string | null
}
/** The clinical advisor's result. What the recommendation lacks may stand at the top level. */
export interface Advisor extends Omit<Recommendation, 'samples'> {
  insufficient?: boolean
  sufficient?: boolean
  missing_inputs?: { field?: string; why?: string }[]
  rules_fired?: { rule?: string; because?: string }[]
  recommendation?: Recommendation | null
}

export interface TimelineEvent {
  id: number | string
  /** Made on this device, the server has not confirmed it yet. */
  pending?: boolean
  /** Which change made a pending one. */
  kind?: string
  created_at?: string | null
  severity?: 'INFO' | 'WARN' | 'ERROR' | 'CRITICAL'
  event_category?: string | null
  event_code?: string | null
  summary?: string | null
  actor_name?: string | null
  actor_role?: string | null
}

export interface AlertComment {
  id?: number
  body_text?: string | null
  author_name?: string | null
  author_user_id?: number | null
  created_at?: string | null
}

export interface AlertEvidence {
  id?: number
  title?: string | null
  category?: string | null
  description?: string | null
  file_mime?: string | null
  uploader_name?: string | null
  created_at?: string | null
  /** Comes from a colleague: to be opened only when it is http or https. */
  external_url?: string | null
}

export interface CaseOutcome {
  case_classification?: string | null
  case_classification_reason?: string | null
  lab_status?: string | null
  lab_disease_code?: string | null
  lab_test_method?: string | null
  clinical_outcome?: string | null
  ph_action?: string | null
  outbreak_status?: string | null
  ihr_notified?: boolean | null
  ihr_reference?: string | null
  notes?: string | null
  /** "WIZARD" when the close wizard inferred it. */
  source?: string | null
}

export interface BreachReport {
  id?: number
  phase?: string | null
  target_hours?: number | null
  elapsed_hours?: number | null
  root_cause_category?: string | null
  root_cause_text?: string | null
  mitigation_plan?: string | null
  owner_level?: string | null
  status?: string | null
  created_at?: string | null
}

export interface CommsNotice {
  id?: number
  template_code?: string | null
  recipient_email?: string | null
  status?: string | null
  sent_at?: string | null
  error_detail?: string | null
}

export type AlertPermission =
  | 'can_acknowledge'
  | 'can_close'
  | 'can_reopen'
  | 'can_escalate'
  | 'can_reassign'
  | 'can_record_outcome'
  | 'can_log_breach'

export interface CaseFile {
  alert?: AlertView | null
  screening?: CaseFileScreening | null
  symptoms?: CaseFileSymptom[] | null
  exposures?: CaseFileExposure[] | null
  travel?: CaseFileTravel[] | null
  samples?: CaseFileSample[] | null
  actions?: CaseFileAction[] | null
  suspected_diseases?: CaseFileDisease[] | null
  advisor?: Advisor | null
  followups?: AlertFollowup[] | null
  /** The follow-ups that hold the alert open. */
  blockers?: AlertFollowup[] | null
  /** Newest first. */
  timeline?: TimelineEvent[] | null
  comments?: AlertComment[] | null
  evidence?: AlertEvidence[] | null
  case_outcome?: CaseOutcome | null
  breach_reports?: BreachReport[] | null
  permissions?: Partial<Record<AlertPermission, boolean>> | null
}

import type { Flag, RecordTime, RiskLevel, SyncFields } from './recordTypes'

export type AlertStatus = 'OPEN' | 'ACKNOWLEDGED' | 'CLOSED'

/** An alert as the server answers it. Any field but the first ones may be missing. */
export interface AlertView {
  id: number
  client_uuid?: string
  status: AlertStatus
  risk_level: RiskLevel
  record_version?: number
  alert_code?: string | null
  alert_title?: string | null
  /** Free notes. An alert closed by hand may carry "[CLOSED: reason]" in them. */
  alert_details?: string | null
  generated_from?: string | null
  routed_to_level?: string | null
  created_at?: RecordTime | null
  deleted_at?: RecordTime | null
  device_id?: string | null
  origin_device_id?: string | null

  country_code?: string | null
  province_code?: string | null
  pheoc_code?: string | null
  district_code?: string | null
  poe_code?: string | null

  /** Age as the server counts it. */
  hours_since_creation?: number | null
  /** The server's mark; the application never computes it. */
  overdue_24h?: boolean | Flag | null
  acknowledged_at?: RecordTime | null
  acknowledged_by_user_id?: number | null
  acknowledged_by_name?: string | null
  current_owner_user_id?: number | null
  current_owner_level?: string | null
  pheic_declared_at?: RecordTime | null
  closed_at?: RecordTime | null
  reopen_count?: number | null
  close_category?: string | null
  close_note?: string | null
  close_reason_text?: string | null

  syndrome?: string | null
  ihr_tier?: string | null
  top_suspected_disease?: { disease_code?: string | null; disease_name?: string | null } | null
  top_disease_code?: string | null
  top_disease_name?: string | null
  top_disease_confidence?: number | null

  traveler_full_name?: string | null
  traveler_name?: string | null
  traveler_label?: string | null
  traveler_initials?: string | null
  traveler_anonymous_code?: string | null
  traveler_nationality_country_code?: string | null
  traveler_nationality?: string | null
  traveler_age_or_dob?: string | null
  traveler_age_years?: number | null
  traveler_gender?: string | null
  temperature_value?: number | string | null
  temperature_unit?: string | null

  /** The server's id of the case; alerts raised on this device hold the case's `client_uuid` here. */
  secondary_screening_id?: number | string | null
  secondary_case_client_uuid?: string | null
  secondary_case?: {
    client_uuid?: string | null
    case_status?: string | null
    final_disposition?: string | null
    risk_level?: string | null
  } | null
}

export type FollowupStatus = 'PENDING' | 'IN_PROGRESS' | 'COMPLETED' | 'BLOCKED' | 'NOT_APPLICABLE'

/** An action owed on an alert. */
export interface AlertFollowup {
  /** The server's; changes to the follow-up are addressed to it. */
  id?: number | string | null
  /** As it was changed on this device; the server has not confirmed it yet. */
  pending?: boolean
  client_uuid?: string
  alert_id?: number | string | null
  /** Of the alert that has no id yet. */
  alert_client_uuid?: string | null
  created_by_user_id?: number | null
  /** "CUSTOM" for an action in the officer's own words. */
  action_code?: string | null
  action_label?: string | null
  status?: FollowupStatus | null
  due_at?: string | null
  started_at?: RecordTime | null
  completed_at?: RecordTime | null
  assigned_to_user_id?: number | null
  assigned_to_role?: string | null
  notes?: string | null
  evidence_ref?: string | null
  who_notification_reference?: string | null
  /** Holds the alert open until the action is done or found needless. */
  blocks_closure?: Flag | boolean
  device_id?: string | null
  app_version?: string | null
  platform?: string | null
}

/** A follow-up on this device, on its way to the server. */
export type StoredFollowup = SyncFields & AlertFollowup & { country_code?: string | null }

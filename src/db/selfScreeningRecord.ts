import type { Flag } from './recordTypes'

type Text = string | null
/** `HIGH`, `MEDIUM`, `LOW`; `ISSUED`, `USED`, `EXPIRED`, `REVOKED`: the server may know more than these. */
type Code = string | null

/** What anybody who holds a traveller's pass may learn about it. */
export interface PassSummary {
  public_ref: string
  name_initial: Text
  intended_poe_name: Text
  intended_poe_code: Text
  expected_arrival_date: Text
  issued_at: Text
  pass_status: Code
}

/** One line of the list, and what the device keeps of it for work without a network. */
export interface SelfScreeningSummary {
  public_ref: string
  name: Text
  sex: Text
  age_years: number | null
  poe_code: Text
  poe_name: Text
  intended_poe_code: Text
  expected_arrival_date: Text
  risk_band: Code
  is_flagged: Flag
  reason_labels: string[]
  suspected_name: Text
  suspected_confidence: number | null
  pass_status: Code
  has_alert: Flag
  created_at: Text
}

export interface TravelCompanion {
  full_name?: Text
  relationship?: Text
  age_years?: number | null
  seat_number?: Text
}

/** The alert that the server raised for a flagged traveller. */
interface TravellerAlert {
  status?: Code
  acknowledged_at?: Text
  closed_at?: Text
  close_note?: Text
}

/** A traveller's whole declaration; every field may be missing. */
export interface SelfScreeningRecord {
  public_ref?: string
  risk_band?: Code
  is_flagged?: boolean | Flag
  reason_labels?: string[]
  suspected_diseases?: { name: string; confidence: number | null }[]
  suspected?: Text
  suspected_confidence?: number | null
  full_name?: Text
  sex?: Text
  age_years?: number | null
  date_of_birth?: Text
  nationality?: Text
  document?: Text
  phone?: Text
  email?: Text
  home_address?: Text
  in_country_address?: Text
  emergency_contact?: Text
  emergency_phone?: Text
  poe_name?: Text
  poe_code?: Text
  district_name?: Text
  province_name?: Text
  arrival?: Text
  from_country?: Text
  conveyance?: Text
  seat_number?: Text
  visited?: string[]
  travelling_alone?: boolean | Flag | null
  companions?: TravelCompanion[]
  feels_unwell?: boolean | Flag | null
  /** As declared: "38.0 C". */
  temperature?: Text
  onset?: Text
  symptoms?: string[]
  exposures?: string[]
  pass_status?: Code
  created_at?: Text
  used_at?: Text
  used_by_name?: Text
  linked_primary_screening_id?: number | null
  consent_accepted_at?: Text
  consent_notice_version?: Text
  engine_version?: Text
  app_version?: Text
  locale?: Text
  alert?: TravellerAlert | null
  /** Made from a stored summary: the declaration itself is not there. */
  _partial?: true
}

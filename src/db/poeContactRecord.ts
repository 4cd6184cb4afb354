import type { Flag, SyncFields } from './recordTypes'

type Mark = Flag | boolean

/** What a contact may be told of. */
export interface ContactSubscriptions {
  receives_critical: Mark
  receives_high: Mark
  receives_medium: Mark
  receives_low: Mark
  receives_tier1: Mark
  receives_tier2: Mark
  receives_breach_alerts: Mark
  receives_followup_reminders: Mark
  receives_daily_report: Mark
  receives_weekly_report: Mark
}

/** Somebody whom the server tells about alerts and reports of a point of entry. */
export interface PoeContact extends ContactSubscriptions {
  id?: number | null
  /** Country and district as the points of entry name them. */
  country_code: string
  district_code: string
  poe_code: string
  /** For whose alerts: POE, DISTRICT, PHEOC, NATIONAL or WHO. */
  level: string
  /** 1 is told first, larger numbers stand in. */
  priority_order: number | null
  full_name: string
  position: string | null
  organisation: string | null
  phone: string | null
  alternate_phone: string | null
  email: string | null
  alternate_email: string | null
  preferred_channel: string
  /** The next link of the chain; none at its end. */
  escalates_to_contact_id: number | null
  notes: string | null
  is_active: Mark
}

export type StoredPoeContact = PoeContact & SyncFields

import { isFlagSet } from '@/core/text'
import type { LooseRecord } from '@/db/recordTypes'

/** What a contact at a point of entry may be told of. */
const SUBSCRIPTIONS = [
  'receives_critical',
  'receives_high',
  'receives_medium',
  'receives_low',
  'receives_tier1',
  'receives_tier2',
  'receives_breach_alerts',
  'receives_followup_reminders',
  'receives_daily_report',
  'receives_weekly_report',
] as const

/** The wire form of a contact for alert routing, sent in the name of whoever is signed in. */
export const buildPoeContactBody = (contact: LooseRecord, userId: number | null | undefined) => ({
  user_id: userId,
  poe_code: contact.poe_code,
  country_code: contact.country_code,
  district_code: contact.district_code,
  level: contact.level,
  priority_order: contact.priority_order || 1,
  full_name: contact.full_name,
  position: contact.position || null,
  organisation: contact.organisation || null,
  phone: contact.phone || null,
  alternate_phone: contact.alternate_phone || null,
  email: contact.email || null,
  alternate_email: contact.alternate_email || null,
  preferred_channel: contact.preferred_channel || 'EMAIL',
  escalates_to_contact_id: contact.escalates_to_contact_id || null,
  ...Object.fromEntries(SUBSCRIPTIONS.map((name) => [name, isFlagSet(contact[name])])),
  notes: contact.notes || null,
  is_active: contact.is_active !== false,
})

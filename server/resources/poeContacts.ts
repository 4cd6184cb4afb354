import { accepted, bodyOf, invalid } from '../answers'
import { emptyFields, flag, number, readFields, text, type FieldsOf } from '../domain/fields'
import type { Resource } from '../resource'
import type { Row } from '../store/table'
import { now } from '../times'

const CONTACT_FIELDS = {
  poe_code: text,
  country_code: text,
  district_code: text,
  level: text,
  priority_order: number,
  full_name: text,
  position: text,
  organisation: text,
  phone: text,
  alternate_phone: text,
  email: text,
  alternate_email: text,
  preferred_channel: text,
  escalates_to_contact_id: number,
  receives_critical: flag,
  receives_high: flag,
  receives_medium: flag,
  receives_low: flag,
  receives_tier1: flag,
  receives_tier2: flag,
  receives_breach_alerts: flag,
  receives_followup_reminders: flag,
  receives_daily_report: flag,
  receives_weekly_report: flag,
  notes: text,
  is_active: flag,
}

interface PoeContact extends Row, FieldsOf<typeof CONTACT_FIELDS> {
  created_at: string
  updated_at: string
}

/** These bodies carry no uuid: a person is told by place, level, name and address. */
const IDENTITY = ['poe_code', 'level', 'full_name', 'phone', 'email'] as const

export const poeContacts: Resource = (api, { database }) => {
  api.post('/poe-contacts', async (c) => {
    const sent = { ...emptyFields(CONTACT_FIELDS), ...readFields(CONTACT_FIELDS, await bodyOf(c)) }
    const missing = (['full_name', 'level', 'poe_code'] as const).filter((name) => !sent[name])
    if (missing.length)
      return invalid(c, Object.fromEntries(missing.map((name) => [name, [`The ${name} is missing.`]])))
    const contacts = database.table<PoeContact>('poe_contacts')
    const known = contacts
      .where('poe_code', sent.poe_code)
      .find((contact) => IDENTITY.every((name) => contact[name] === sent[name]))
    const at = now()
    const contact = {
      id: known?.id ?? contacts.newId(),
      created_at: known?.created_at ?? at,
      ...sent,
      updated_at: at,
    }
    database.write(contacts.change(contact))
    return accepted(c, contact, 'Contact stored.')
  })
}

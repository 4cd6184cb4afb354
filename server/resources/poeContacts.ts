/*
 * Keeps the contacts of the points of entry and tells each reader which of them they may edit.
 * Reads take the acting account from the query, writes from the body, and mayEdit then weighs its
 * levels and its area. A change passes through asked, which finds the contact and tests the right
 * to it, before the new values are tested in turn. Removed contacts stay in the table with
 * deleted_at set, so reads must go through heldContacts or test that field.
 */
import type { Context } from 'hono'
import type { ScopeCodes } from '@/db/recordTypes'
import { allowedLevels, levelRank } from '@/records/poeContact'
import { accountsOf, type Account } from '../accounts'
import { accepted, bodyOf, invalid, refused } from '../answers'
import { emptyFields, flag, number, readFields, text, type FieldsOf } from '../domain/fields'
import { poeBundle } from '../domain/geography'
import { codesOfPoe } from '../domain/places'
import { scopeOf } from '../domain/scope'
import type { Resource } from '../resource'
import type { Row } from '../store/table'
import { now } from '../times'

/**
 * The one list of what a body may set: ContactFields is derived from it and readFields reads by
 * it, so a new field needs adding only here.
 */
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

type ContactFields = FieldsOf<typeof CONTACT_FIELDS>

interface PoeContact extends Row, ContactFields {
  created_at: string
  updated_at: string
  deleted_at?: string | null
}

/** These bodies carry no uuid: a person is told by place, level, name and address. */
const IDENTITY = ['poe_code', 'level', 'full_name', 'phone', 'email'] as const

/**
 * Null and empty values are left out: A, null, A gives a count of 2 for A and no entry for the
 * null.
 */
const count = (values: readonly (string | null)[]) => {
  const counts: Record<string, number> = {}
  for (const value of values) if (value) counts[value] = (counts[value] ?? 0) + 1
  return counts
}

/** What stands in the way of storing a contact, a message for each field. */
function faultsOf(contact: ContactFields): Record<string, string[]> {
  const faults: Record<string, string[]> = {}
  for (const name of ['full_name', 'level', 'poe_code'] as const)
    if (!contact[name]) faults[name] = [`The ${name} is missing.`]
  // Runs only when a level is there, so a missing one keeps its own message.
  if (contact.level && levelRank(contact.level) < 0) faults.level = ['There is no such level.']
  // One of the two is enough, and the message stands under email even though a phone number would
  // also do.
  if (!contact.email && !contact.phone) faults.email = ['An email or a phone number is needed.']
  return faults
}

export const poeContacts: Resource = (api, { database }) => {
  const contacts = database.table<PoeContact>('poe_contacts')

  /** Within one's own area, and at one's own levels. */
  const mayEdit = (account: Account, contact: Pick<ContactFields, 'level' | 'poe_code'>): boolean =>
    (allowedLevels(account) as readonly unknown[]).includes(contact.level) &&
    scopeOf(account)(codesOfPoe(database, contact.poe_code))

  // Works from the points of entry within the account's scope to their districts, naming each
  // district once. A district without a point of entry does not appear.
  const managedDistricts = (account: Account): string[] => {
    const sees = scopeOf(account)
    const poes = poeBundle(database).poes.filter(({ poe_code }) => sees(codesOfPoe(database, poe_code)))
    return [...new Set(poes.map(({ district }) => district).filter(Boolean))]
  }

  const heldContacts = () => [...contacts.all()].filter((contact) => !contact.deleted_at)
  const readerOf = (c: Context) => {
    const account = accountsOf(database).get(Number(c.req.query('user_id')))
    return account?.is_active ? account : undefined
  }

  api.get('/poe-contacts', (c) => {
    const account = readerOf(c)
    if (!account) return refused(c, 401, 'No active account has this user id.')
    if (!allowedLevels(account).length) return refused(c, 403, 'Your role does not manage contacts.')
    // The list is wider than the right to edit: it shows the reader's whole country and the WHO
    // level of any country, and marks on each contact whether this reader may change it.
    const listed = heldContacts()
      .filter((contact) => contact.country_code === account.country_code || contact.level === 'WHO')
      .map((contact) => ({ ...contact, can_edit_by_me: mayEdit(account, contact) }))
    const meta = {
      total: listed.length,
      editable_here: listed.filter((contact) => contact.can_edit_by_me).length,
      by_country: count(listed.map((contact) => contact.country_code)),
      by_district: count(listed.map((contact) => contact.district_code)),
      by_poe: count(listed.map((contact) => contact.poe_code)),
      by_level: count(listed.map((contact) => contact.level)),
      your_scope: { country_label: account.country_code, managed_districts: managedDistricts(account) },
    }
    return accepted(c, listed, 'OK', { meta })
  })

  api.get('/poe-contacts/system-users', (c) => {
    const account = readerOf(c)
    if (!account) return refused(c, 401, 'No active account has this user id.')
    if (!allowedLevels(account).length) return refused(c, 403, 'Your role does not manage contacts.')
    const { district_code, poe_code } = c.req.query()
    // Asked for point P1 in district D1, this takes the users at P1 and those of D1 who have no
    // point of entry, but not those at another point in D1. With neither code given, nobody
    // matches.
    const worksThere = (user: ScopeCodes) =>
      (Boolean(poe_code) && user.poe_code === poe_code) ||
      (Boolean(district_code) && user.district_code === district_code && (!poe_code || !user.poe_code))
    // Addresses are compared in lower case. With a poe_code, only contacts of that point count, so
    // somebody listed elsewhere can still be offered here.
    const known = new Set(
      heldContacts()
        .filter((contact) => !poe_code || contact.poe_code === poe_code)
        .map(({ email }) => email?.toLowerCase()),
    )
    const users = [...accountsOf(database).all()]
      .filter((user) => user.is_active && worksThere(user))
      .map(({ id, full_name, email, phone, role_key, district_code: district, poe_code: poe }) => ({
        id,
        full_name,
        email,
        phone,
        role_key,
        district_code: district,
        poe_code: poe,
        already_added: known.has(email.toLowerCase()),
      }))
    return accepted(c, { users })
  })

  api.post('/poe-contacts', async (c) => {
    const body = await bodyOf(c)
    const account = accountsOf(database).get(Number(body.user_id))
    // The empty fields come first so that the contact has every field, even those the body leaves
    // out.
    const sent = { ...emptyFields(CONTACT_FIELDS), ...readFields(CONTACT_FIELDS, body) }
    const faults = faultsOf(sent)
    if (Object.keys(faults).length) return invalid(c, faults)
    if (!account?.is_active || !mayEdit(account, sent))
      return refused(c, 403, 'You may not add a contact at this level and point of entry.')
    // Sending the same person twice changes the stored row instead of adding a second one. The
    // match is exact, with two nulls counting as equal, so another phone number makes another
    // contact. Removed contacts do not match, and adding one again gives it a new id.
    const known = contacts
      .where('poe_code', sent.poe_code)
      .find((contact) => !contact.deleted_at && IDENTITY.every((name) => contact[name] === sent[name]))
    const at = now()
    // Of a known contact only the id and created_at survive; fields left out this time become
    // empty rather than keeping their stored values.
    const contact = {
      id: known?.id ?? contacts.newId(),
      created_at: known?.created_at ?? at,
      ...sent,
      updated_at: at,
    }
    database.write(contacts.change(contact))
    return accepted(c, contact, 'Contact stored.')
  })

  /** The contact that a request is about, when its sender may change it; else the refusal. */
  async function asked(c: Context) {
    // Callers must return the refusal first; without one, the account, contact and body are all
    // there.
    const body = await bodyOf(c)
    const account = accountsOf(database).get(Number(body.user_id))
    const contact = contacts.get(Number(c.req.param('id')))
    if (!contact || contact.deleted_at) return { refusal: refused(c, 404, 'There is no such contact.') }
    if (!account?.is_active || !mayEdit(account, contact))
      return { refusal: refused(c, 403, 'This contact is outside your admin scope.') }
    return { account, contact, body }
  }

  api.patch('/poe-contacts/:id', async (c) => {
    const { refusal, account, contact, body } = await asked(c)
    if (refusal) return refusal
    const changed = { ...contact, ...readFields(CONTACT_FIELDS, body), updated_at: now() }
    // Tests the merged contact, not just the fields sent, so a change cannot take away the last
    // phone number or email.
    const faults = faultsOf(changed)
    if (Object.keys(faults).length) return invalid(c, faults)
    // The check in asked covered the old level and point of entry; this one covers the new ones,
    // or a contact could be moved out of the sender's reach.
    if (!mayEdit(account, changed)) return refused(c, 403, 'You may not move a contact there.')
    database.write(contacts.change(changed))
    return accepted(c, changed, 'Contact stored.')
  })

  api.delete('/poe-contacts/:id', async (c) => {
    const { refusal, contact } = await asked(c)
    if (refusal) return refusal
    database.write(contacts.change({ ...contact, deleted_at: now() }))
    return accepted(c, { id: contact.id }, 'Contact removed.')
  })
}

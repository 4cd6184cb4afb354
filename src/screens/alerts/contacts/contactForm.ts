import type { RoleHolder } from '@/access/roles'
import type { PoeContact } from '@/db/poeContactRecord'
import {
  allowedLevels,
  buildPoeContactBody,
  levelRank,
  subscriptionsOf,
  type RoutingLevel,
  type Subscription,
} from '@/records/poeContact'

const TEXTS = [
  'country_code',
  'district_code',
  'poe_code',
  'level',
  'full_name',
  'position',
  'organisation',
  'phone',
  'alternate_phone',
  'email',
  'alternate_email',
  'preferred_channel',
  'notes',
] as const

/** A contact as the editor holds it: every text a text, every mark a yes or no. */
export interface ContactForm extends Record<(typeof TEXTS)[number] | 'province_code', string> {
  id: number | null
  priority_order: string
  escalates_to_contact_id: number | null
  subscriptions: Record<Subscription, boolean>
}

export const emptyContactForm = (): ContactForm => ({
  id: null,
  country_code: '',
  /** Narrows the districts that the editor offers; it is never sent. */
  province_code: '',
  district_code: '',
  poe_code: '',
  level: 'DISTRICT',
  priority_order: '1',
  full_name: '',
  position: '',
  organisation: '',
  phone: '',
  alternate_phone: '',
  email: '',
  alternate_email: '',
  preferred_channel: 'EMAIL',
  escalates_to_contact_id: null,
  subscriptions: {
    receives_critical: true,
    receives_high: true,
    receives_medium: false,
    receives_low: false,
    receives_tier1: true,
    receives_tier2: true,
    receives_breach_alerts: true,
    receives_followup_reminders: true,
    receives_daily_report: false,
    receives_weekly_report: false,
  },
  notes: '',
})

export const formOf = (contact: PoeContact): ContactForm => ({
  ...emptyContactForm(),
  ...(Object.fromEntries(TEXTS.map((name) => [name, contact[name] ?? ''])) as Record<
    (typeof TEXTS)[number],
    string
  >),
  id: contact.id ?? null,
  priority_order: String(contact.priority_order ?? 1),
  escalates_to_contact_id: contact.escalates_to_contact_id || null,
  subscriptions: subscriptionsOf(contact),
})

const textsOf = (form: ContactForm) =>
  Object.fromEntries(TEXTS.map((name) => [name, form[name].trim()])) as Record<(typeof TEXTS)[number], string>

/** The contact that a form makes. It takes part in routing again, whatever it did before. */
export const contactOf = (form: ContactForm): PoeContact => ({
  ...textsOf(form),
  id: form.id,
  priority_order: Math.trunc(Number(form.priority_order)) || 1,
  escalates_to_contact_id: form.escalates_to_contact_id || null,
  ...form.subscriptions,
  is_active: true,
})

/** What a save sends: every text as it stands in the form, an emptied one empty. */
export const contactBody = (form: ContactForm, userId: number | null | undefined) => ({
  ...buildPoeContactBody(contactOf(form), userId),
  ...textsOf(form),
})

interface FormFault {
  field: keyof ContactForm
  message: string
}

/** The first thing that keeps a contact from being saved. */
export function firstFault(form: ContactForm, user: RoleHolder): FormFault | null {
  const contact = contactOf(form)
  if (!contact.level) return { field: 'level', message: 'Escalation level is required.' }
  if (!allowedLevels(user).includes(contact.level as RoutingLevel))
    return { field: 'level', message: 'Your role cannot create contacts at that escalation level.' }
  if (!contact.full_name) return { field: 'full_name', message: 'Full name is required.' }
  if (!contact.email && !contact.phone)
    return { field: 'email', message: 'Provide at least one of email or phone.' }
  if (!contact.country_code) return { field: 'country_code', message: 'Country is required.' }
  if (!contact.district_code) return { field: 'district_code', message: 'District is required.' }
  if (!contact.poe_code)
    return { field: 'poe_code', message: 'POE is required — every contact must be attached to a POE.' }
  return null
}

/** Whom the contact of a form may escalate to: somebody of its country at the same level or higher, or WHO. */
export function escalationTargets(
  contacts: readonly PoeContact[],
  form: Pick<ContactForm, 'id' | 'level' | 'country_code'>,
): PoeContact[] {
  const from = levelRank(form.level)
  return contacts
    .filter(({ id, level, country_code }) => {
      const rank = levelRank(level)
      return (
        id !== form.id &&
        (!form.country_code || country_code === form.country_code || level === 'WHO') &&
        (rank < 0 || rank >= from)
      )
    })
    .sort(
      (a, b) =>
        levelRank(a.level) - levelRank(b.level) ||
        (a.priority_order ?? 1) - (b.priority_order ?? 1) ||
        a.full_name.localeCompare(b.full_name),
    )
}

const OWN_LEVEL: Readonly<Record<string, RoutingLevel>> = {
  NATIONAL_ADMIN: 'NATIONAL',
  PHEOC_OFFICER: 'PHEOC',
  DISTRICT_SUPERVISOR: 'DISTRICT',
}

/** The level at which a user of this role hears of alerts. */
const levelOfRole = (role: string | null | undefined): RoutingLevel => OWN_LEVEL[role ?? ''] ?? 'POE'

/** A new contact starts at the level of whoever adds it. */
export function defaultLevel(user: RoleHolder): RoutingLevel {
  const allowed = allowedLevels(user)
  const own = levelOfRole(user.role_key)
  return allowed.includes(own) ? own : (allowed[0] ?? 'POE')
}

/** An account at the same place, offered as a contact. */
export interface SystemUser {
  id: number
  full_name: string | null
  email: string | null
  phone: string | null
  role_key: string | null
  district_code: string | null
  poe_code: string | null
  already_added: boolean
}

/** What an account fills in; nothing that it lacks is emptied, and no place is moved. */
export function prefillFromSystemUser(form: ContactForm, account: SystemUser, user: RoleHolder): void {
  const level = levelOfRole(account.role_key)
  Object.assign(form, {
    full_name: account.full_name || form.full_name,
    email: account.email || form.email,
    phone: account.phone || form.phone,
    level: allowedLevels(user).includes(level) ? level : form.level,
    district_code: form.district_code || account.district_code || '',
    poe_code: form.poe_code || account.poe_code || '',
  })
}

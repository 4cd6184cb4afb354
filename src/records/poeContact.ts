import { isKnownRole, type Role, type RoleHolder } from '@/access/roles'
import { isFlagSet } from '@/core/text'
import type { ContactSubscriptions, PoeContact } from '@/db/poeContactRecord'

/** From the border up. */
export const ROUTING_LEVELS = ['POE', 'DISTRICT', 'PHEOC', 'NATIONAL', 'WHO'] as const
export type RoutingLevel = (typeof ROUTING_LEVELS)[number]

/** Where a level stands among the five; below all of them when it is none. */
export const levelRank = (level: unknown): number => ROUTING_LEVELS.indexOf(level as RoutingLevel)

const LEVELS_OF_ROLE: Readonly<Partial<Record<Role, readonly RoutingLevel[]>>> = {
  NATIONAL_ADMIN: ROUTING_LEVELS,
  PHEOC_OFFICER: ['POE', 'DISTRICT', 'PHEOC'],
  DISTRICT_SUPERVISOR: ['POE', 'DISTRICT'],
  POE_ADMIN: ['POE'],
}

/** The levels at which a user may create or change contacts. */
export const allowedLevels = (user: RoleHolder | null | undefined): readonly RoutingLevel[] =>
  (isKnownRole(user?.role_key) && LEVELS_OF_ROLE[user.role_key]) || []

export const canManageContacts = (user: RoleHolder | null | undefined): boolean =>
  allowedLevels(user).length > 0

export const SUBSCRIPTIONS = [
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
] as const satisfies readonly (keyof ContactSubscriptions)[]

export type Subscription = (typeof SUBSCRIPTIONS)[number]

export const subscriptionsOf = (contact: Partial<PoeContact>) =>
  Object.fromEntries(SUBSCRIPTIONS.map((name) => [name, isFlagSet(contact[name])])) as Record<
    Subscription,
    boolean
  >

/** The wire form of a contact, sent in the name of whoever is signed in. */
export const buildPoeContactBody = (contact: PoeContact, userId: number | null | undefined) =>
  ({
    user_id: userId,
    country_code: contact.country_code,
    district_code: contact.district_code,
    poe_code: contact.poe_code,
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
    ...subscriptionsOf(contact),
    notes: contact.notes || null,
    is_active: contact.is_active !== false,
  }) satisfies Record<Exclude<keyof PoeContact, 'id'>, unknown> & Record<string, unknown>

import { isNationalAdmin } from '@/access/roles'
import type { SessionRecord } from '@/access/session'
import { isFlagSet } from '@/core/text'
import type { PoeContact } from '@/db/poeContactRecord'
import type { RoutingLevel, Subscription } from '@/records/poeContact'

/** The letters of two words, or the first two of one. */
function initials(words: readonly string[]): string {
  const [first = '', second] = words
  const letters = Array.from(first)
  return `${letters[0] ?? ''}${(second ? Array.from(second)[0] : letters[1]) ?? ''}`.toUpperCase()
}

export const contactInitials = (name: string): string => initials(name.trim().split(/\s+/)) || '?'
export const roleInitials = (role: string | null | undefined): string =>
  initials((role ?? '').split('_')) || '?'

/** The same name has the same colours on every phone. */
export function avatarColours(name: string): string {
  if (!name) return 'linear-gradient(135deg, #94a3b8, #64748b)'
  let hash = 0
  for (let at = 0; at < name.length; at += 1) hash = (hash * 31 + name.charCodeAt(at)) & 0xffffff
  const hue = hash % 360
  return `linear-gradient(135deg, hsl(${hue}, 60%, 55%), hsl(${(hue + 40) % 360}, 70%, 40%))`
}

export function scopeText(user: Partial<SessionRecord>): string {
  const { country_code, district_code, poe_code } = user
  if (isNationalAdmin(user)) return `${country_code || 'Country'} — full authority`
  const place = district_code || poe_code ? [country_code, district_code, poe_code] : [country_code]
  return place.filter(Boolean).join(' · ') || '—'
}

/** Whom a level hears for. */
export const LEVEL_HINTS: Readonly<Record<RoutingLevel, string>> = {
  POE: 'Gets alerted when this specific POE raises an alert.',
  DISTRICT: 'Gets alerted for any alert escalated to District level.',
  PHEOC: 'Gets alerted for any alert escalated to PHEOC level.',
  NATIONAL: 'Gets alerted for any alert escalated nationally.',
  WHO: 'Gets Tier-1 IHR notifications only (WHO contacts).',
}

/** Each level has its colour, on its mark in the filters and over its groups. */
const LEVEL_COLOURS: Readonly<Record<RoutingLevel, string>> = {
  POE: 'info',
  DISTRICT: 'ok',
  PHEOC: 'region',
  NATIONAL: 'signal',
  WHO: 'warning',
}
export function levelColours(level: string): Record<string, string> {
  const colour = LEVEL_COLOURS[level as RoutingLevel] ?? 'neutral'
  return { '--tone': `var(--${colour})`, '--tone-soft': `var(--${colour}-soft)` }
}

const MARKS: readonly (readonly [Subscription, string])[] = [
  ['receives_critical', 'CRIT'],
  ['receives_high', 'HIGH'],
  ['receives_medium', 'MED'],
  ['receives_low', 'LOW'],
  ['receives_tier1', 'T1'],
  ['receives_tier2', 'T2'],
  ['receives_breach_alerts', '7-1-7'],
  ['receives_daily_report', 'Daily'],
  ['receives_weekly_report', 'Weekly'],
  ['receives_followup_reminders', 'Reminders'],
]

/** What somebody is told of, in short. */
export const subscriptionMarks = (contact: PoeContact): string[] =>
  MARKS.filter(([name]) => isFlagSet(contact[name])).map(([, mark]) => mark)

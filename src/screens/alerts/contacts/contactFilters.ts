import type { RoleHolder } from '@/access/roles'
import { isFlagSet } from '@/core/text'
import { canManageContacts, levelRank, type Subscription } from '@/records/poeContact'
import type { ListedContact } from './useContacts'

/** The marks that the list can be narrowed to. */
export const SUBSCRIPTION_FILTERS = [
  { key: 'tier1', label: 'IHR Tier 1', flag: 'receives_tier1' },
  { key: 'tier2', label: 'IHR Tier 2', flag: 'receives_tier2' },
  { key: 'critical', label: 'Critical alerts', flag: 'receives_critical' },
  { key: 'breach', label: '7-1-7 breaches', flag: 'receives_breach_alerts' },
  { key: 'daily', label: 'Daily report', flag: 'receives_daily_report' },
  { key: 'weekly', label: 'Weekly report', flag: 'receives_weekly_report' },
] as const satisfies readonly { key: string; label: string; flag: Subscription }[]

type SubscriptionKey = (typeof SUBSCRIPTION_FILTERS)[number]['key']

export interface ContactFilters {
  search: string
  level: string | null
  subscription: SubscriptionKey | null
  country: string
  district: string
  poe: string
}

export const noFilters = (): ContactFilters => ({
  search: '',
  level: null,
  subscription: null,
  country: '',
  district: '',
  poe: '',
})

interface ActiveFilter {
  /** What the label says before the value. */
  name?: string
  value: string
  clear: Partial<ContactFilters>
}

/** The filters that are set, each with what takes it off. A place takes those within it along. */
export function activeFilters(filters: ContactFilters): ActiveFilter[] {
  const { search, level, subscription, country, district, poe } = filters
  const active: (ActiveFilter | false)[] = [
    Boolean(search.trim()) && { name: 'Search', value: `"${search.trim()}"`, clear: { search: '' } },
    Boolean(level) && { name: 'Level:', value: level!, clear: { level: null } },
    Boolean(subscription) && { name: 'Sub:', value: subscription!, clear: { subscription: null } },
    Boolean(country) && { value: `🌍 ${country}`, clear: { country: '', district: '', poe: '' } },
    Boolean(district) && { value: `🏛 ${district}`, clear: { district: '', poe: '' } },
    Boolean(poe) && { value: `📍 ${poe}`, clear: { poe: '' } },
  ]
  return active.filter((filter) => filter !== false)
}

function passes(contact: ListedContact, filters: ContactFilters): boolean {
  const wanted = filters.search.trim().toLowerCase()
  const { full_name, email, phone, position, organisation } = contact
  const mark = SUBSCRIPTION_FILTERS.find(({ key }) => key === filters.subscription)
  return (
    (!wanted ||
      [full_name, email, phone, position, organisation].some((text) =>
        text?.toLowerCase().includes(wanted),
      )) &&
    (!filters.level || contact.level === filters.level) &&
    (!mark || isFlagSet(contact[mark.flag])) &&
    (!filters.country || contact.country_code === filters.country) &&
    (!filters.district || contact.district_code === filters.district) &&
    (!filters.poe || contact.poe_code === filters.poe)
  )
}

interface ContactGroup {
  key: string
  poe_code: string
  district_code: string
  level: string
  contacts: ListedContact[]
}

/** What the filters leave, by point of entry and level. */
export function groupedContacts(contacts: readonly ListedContact[], filters: ContactFilters): ContactGroup[] {
  const groups = new Map<string, ContactGroup>()
  for (const contact of contacts) {
    if (!passes(contact, filters)) continue
    const { poe_code, district_code, level } = contact
    const key = `${poe_code ?? ''}|${level}`
    const group = groups.get(key)
    if (group) group.contacts.push(contact)
    else
      groups.set(key, {
        key,
        poe_code: poe_code ?? '',
        district_code: district_code ?? '',
        level,
        contacts: [contact],
      })
  }
  return [...groups.values()].sort(
    (a, b) => a.poe_code.localeCompare(b.poe_code) || levelRank(a.level) - levelRank(b.level),
  )
}

/** The groups that the first so many contacts fill. */
export function firstOf(groups: readonly ContactGroup[], count: number): ContactGroup[] {
  const first: ContactGroup[] = []
  for (const group of groups) {
    if (count <= 0) break
    first.push({ ...group, contacts: group.contacts.slice(0, count) })
    count -= group.contacts.length
  }
  return first
}

export interface Jurisdiction {
  code: string
  count: number
  /** Districts of a country, points of entry of a district. */
  parts: Jurisdiction[]
}

const PLACES = ['country_code', 'district_code', 'poe_code'] as const

/** Where the listed contacts are attached, with how many there are. */
export function jurisdictionTree(contacts: readonly ListedContact[], depth = 0): Jurisdiction[] {
  const field = PLACES[depth]
  if (!field) return []
  const members = new Map<string, ListedContact[]>()
  for (const contact of contacts) {
    const code = contact[field] ?? ''
    const others = members.get(code)
    if (others) others.push(contact)
    else members.set(code, [contact])
  }
  return [...members]
    .map(([code, inside]) => ({ code, count: inside.length, parts: jurisdictionTree(inside, depth + 1) }))
    .sort((a, b) => a.code.localeCompare(b.code))
}

/** Whether the chosen place is one in which the user may add somebody. */
export function canAddHere(
  contacts: readonly ListedContact[],
  { country, district, poe }: Pick<ContactFilters, 'country' | 'district' | 'poe'>,
  editableHere: number,
  user: RoleHolder,
): boolean {
  const isEditable = (contact: ListedContact) => isFlagSet(contact.can_edit_by_me)
  if (poe) return contacts.some((contact) => contact.poe_code === poe && isEditable(contact))
  if (district) return contacts.some((contact) => contact.district_code === district && isEditable(contact))
  if (country) return contacts.some((contact) => contact.country_code === country && isEditable(contact))
  return editableHere > 0 || canManageContacts(user)
}

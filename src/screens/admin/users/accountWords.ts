/*
 * Supplies the words for accounts: roles, hints on their places, field entries, upload states and
 * short numbers. USER_ROLE_OPTIONS is the source for the roles; offeredRoles narrows it, and
 * roleLabel and through it entriesOf speak from that narrower list. Unknown values mostly show as
 * themselves or as a dash.
 */
import { SYNC_STATUS } from '@/db/envelope'
import type { LocalUserRecord } from '@/db/accountRecord'
import { t } from '@/i18n/displayLanguage'
import { poeDisplayName } from '@/services/poe/poeNames'
import type { Tone } from '@/ui/tone'

/**
 * Freezing covers the list alone, not the options in it. Setting hidden takes a role out of
 * offeredRoles and so also takes its label from roleLabel.
 */
export const USER_ROLE_OPTIONS = Object.freeze([
  { value: 'SCREENER', label: 'Screener', scope: 'POE — primary & secondary screening', hidden: false },
  { value: 'POE_PRIMARY', label: 'POE Primary Officer', scope: 'POE — primary screening lane', hidden: true },
  {
    value: 'POE_SECONDARY',
    label: 'POE Secondary Officer',
    scope: 'POE — secondary screening lane',
    hidden: true,
  },
  { value: 'POE_DATA_OFFICER', label: 'POE Data Officer', scope: 'POE — aggregated reporting', hidden: true },
  { value: 'POE_ADMIN', label: 'POE Admin', scope: 'POE — manages users at this POE', hidden: true },
  {
    value: 'DISTRICT_SUPERVISOR',
    label: 'District Supervisor',
    scope: 'District — monitors all POEs in district',
    hidden: false,
  },
  {
    value: 'PHEOC_OFFICER',
    label: 'PHEOC Officer',
    scope: 'Provincial PHEOC — monitors all districts',
    hidden: false,
  },
  { value: 'NATIONAL_ADMIN', label: 'National Admin', scope: 'National — full system access', hidden: false },
])

export const offeredRoles = USER_ROLE_OPTIONS.filter(({ hidden }) => !hidden)

/** Only the roles that the form offers have a word here; others show their key. */
export const roleLabel = (role: string | null | undefined): string =>
  offeredRoles.find(({ value }) => value === role)?.label ?? (role || '—')

const GEO_HINTS: Readonly<Record<string, string>> = {
  SCREENER: 'POE screener — requires Provincial PHEOC, district, and POE assignment.',
  DISTRICT_SUPERVISOR: 'Monitors all POEs in a district — requires Provincial PHEOC + district only.',
  PHEOC_OFFICER: 'Monitors all districts in Provincial PHEOC — requires Provincial PHEOC only.',
  NATIONAL_ADMIN: 'Full national access — no geographic assignment required.',
}
/**
 * Roles without a hint of their own, the hidden ones among them, get the same sentence as no role.
 */
export const roleGeoHint = (role: string): string =>
  GEO_HINTS[role] ?? 'Select a role to see geographic requirements.'

/** The fields of an account in the words of its form, and what stands in them. */
const ENTRIES: Readonly<Partial<Record<keyof LocalUserRecord, string>>> = {
  full_name: 'Full Name',
  username: 'Username',
  email: 'Email',
  phone: 'Phone',
  role_key: 'Role',
  is_active: 'Account Status',
  province_code: 'Provincial PHEOC',
  district_code: 'District',
  poe_code: 'Point of Entry',
}
/**
 * Status, role and point of entry are stored as codes or booleans and need words; the other fields
 * show their value, or a dash when empty.
 */
const entryOf = (row: Partial<LocalUserRecord>, field: keyof LocalUserRecord): string => {
  if (field === 'is_active') return t(row.is_active ? 'Active' : 'Inactive')
  if (field === 'role_key') return t(roleLabel(row.role_key))
  return field === 'poe_code' ? poeDisplayName(row.poe_code) : String(row[field] || '—')
}
/**
 * Names only the fields present in the row, in the order of ENTRIES, so a partial row lists just
 * its own. A phone that is present but null reads: Phone “—”.
 */
export const entriesOf = (row: Partial<LocalUserRecord>): string =>
  (Object.keys(ENTRIES) as (keyof LocalUserRecord)[])
    .filter((field) => field in row)
    .map((field) => `${t(ENTRIES[field])} “${entryOf(row, field)}”`)
    .join(', ')

export const nameOf = (row: LocalUserRecord): string => row.full_name || row.name || '—'

/**
 * A status without a label is shown as it is stored.
 */
export const syncLabel = (row: LocalUserRecord): string =>
  SYNC_STATUS.LABELS[row.sync_status] ?? row.sync_status
/**
 * Rejected rows get the same warning tone as waiting ones.
 */
export const syncTone = (row: LocalUserRecord): Tone => (row.sync_status === 'SYNCED' ? 'ok' : 'warning')

/**
 * Drops a trailing ".0", so 2000 reads "2K" and not "2.0K".
 */
const short = (number: number, unit: string, digits: number) =>
  `${number.toFixed(digits).replace(/\.0$/, '')}${unit}`

/** 1,234 as "1.2K": a counter has room for four characters. */
export function formatCompactCount(value: unknown): string {
  // Null and undefined count as 0, and text that is no number ends as "0" too.
  const count = Number(value ?? 0)
  if (!Number.isFinite(count)) return '0'
  // From ten million on the decimal goes: 1,234,567 gives "1.2M" and 12,345,678 gives "12M".
  if (count >= 1e6) return short(count / 1e6, 'M', count >= 1e7 ? 0 : 1)
  // Rounded down, because 999,999 would otherwise read "1000K"; it gives "999K".
  if (count >= 1e5) return short(Math.floor(count / 1000), 'K', 0)
  return count >= 1000 ? short(count / 1000, 'K', 1) : String(count)
}

import { deployment } from '@/core/deployment'
import { cleanPhone } from '@/core/reach'
import { initialsOf } from '@/core/text'
import { t } from '@/i18n/displayLanguage'
import { USER_ROLE_OPTIONS } from '../users/accountWords'
import type { DirectoryEntry } from './directoryList'

/** "POE_OFFICER" stands for all who work at a point of entry. */
export const DIRECTORY_ROLE_CHIPS = Object.freeze([
  { value: '', label: 'Everyone' },
  { value: 'NATIONAL_ADMIN', label: 'National' },
  { value: 'PHEOC_OFFICER', label: 'PHEOC' },
  { value: 'DISTRICT_SUPERVISOR', label: 'District' },
  { value: 'POE_ADMIN', label: 'POE Admin' },
  { value: 'POE_OFFICER', label: 'POE Officer' },
])

const DIRECTORY_ROLE_LABELS: ReadonlyMap<string, string> = new Map(
  USER_ROLE_OPTIONS.map(({ value, label }) => [value, label]),
)

export function roleOf({ role_key }: DirectoryEntry): string {
  const label = DIRECTORY_ROLE_LABELS.get(role_key ?? '')
  return label ? t(label) : role_key || '—'
}

export const nameOf = ({ full_name, name, username }: DirectoryEntry): string =>
  full_name || name || username || '—'

export const initialsOfEntry = ({ full_name, name, username }: DirectoryEntry): string =>
  initialsOf(full_name || name || username) || '?'

/** Where somebody works: the two nearest units that are known. */
export function scopeLine(entry: DirectoryEntry): string {
  const units = [entry.poe_code, entry.district_code, entry.pheoc_code, entry.province_code].filter(Boolean)
  return units.slice(0, 2).join(' · ') || entry.country_code || '—'
}

/** "+990 70 123 4567" for a service phone, any other as it is dialled. */
export function formatDirectoryPhone(phone: unknown): string {
  const number = cleanPhone(phone)
  const code = deployment.staffDiallingCode
  const national = number.slice(code.length)
  return number.startsWith(code) && national.length === 9
    ? [code, national.slice(0, 2), national.slice(2, 5), national.slice(5)].join(' ')
    : number
}

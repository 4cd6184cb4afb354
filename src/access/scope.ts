import { resolveOwnCountryCode } from '@/core/deployment'
import { listedIn, type Listed, type RequestResult } from '@/core/http'
import type { ScopeCodes } from '@/db/recordTypes'
import { sameCountry } from './countryNames'
import { isKnownRole, isNationalAdmin, POE_ROLES, type RoleHolder } from './roles'

export interface ScopedUser extends RoleHolder {
  country_code?: string | null
  province_code?: string | null
  pheoc_code?: string | null
  district_code?: string | null
  poe_code?: string | null
}

/** The country that a user works for: the deployment's, where the account names none. */
export const countryOf = (user: Pick<ScopedUser, 'country_code'>): string =>
  user.country_code || resolveOwnCountryCode()

export interface RoleScope {
  level: 'NONE' | 'NATIONAL' | 'PHEOC' | 'DISTRICT' | 'POE' | 'UNKNOWN'
  code: string | null
  label: string
}

/** The geographic unit that a user answers for. */
export function roleScope(user: ScopedUser | null | undefined): RoleScope {
  const role = user?.role_key
  if (!user || !role) return { level: 'NONE', code: null, label: 'No scope' }
  if (!isKnownRole(role)) return { level: 'UNKNOWN', code: null, label: role }
  switch (role) {
    case 'NATIONAL_ADMIN':
      return { level: 'NATIONAL', code: user.country_code || null, label: 'National' }
    case 'PHEOC_OFFICER':
      return {
        level: 'PHEOC',
        code: user.pheoc_code || user.province_code || null,
        label: 'PHEOC / Province',
      }
    case 'DISTRICT_SUPERVISOR':
      return { level: 'DISTRICT', code: user.district_code || null, label: 'District' }
    default:
      return { level: 'POE', code: user.poe_code || null, label: 'POE' }
  }
}

function scopeField(role: string | null | undefined) {
  if (POE_ROLES.includes(role ?? '')) return 'poe_code'
  if (role === 'DISTRICT_SUPERVISOR') return 'district_code'
  if (role === 'PHEOC_OFFICER') return 'pheoc_code'
  return 'country_code'
}

/** Where a record lies. */
export const PLACE_CODES = [
  'country_code',
  'province_code',
  'pheoc_code',
  'district_code',
  'poe_code',
] as const

/** Which code bounds what a user sees. His province may stand in for its PHEOC. */
function boundOf(user: ScopedUser) {
  const field = scopeField(user.role_key)
  return field === 'pheoc_code' && !user.pheoc_code ? 'province_code' : field
}

/** Names the records that a user sees. */
export function areaOf(user: ScopedUser): string {
  const field = boundOf(user)
  return `${field}:${user[field]}`
}

const codeOf = (user: ScopedUser) => (isNationalAdmin(user) ? countryOf(user) : user[boundOf(user)])

/** Which of the device's records a user sees in its lists: phones go from hand to hand. */
export function seenBy(user: ScopedUser): (record: Partial<ScopeCodes>) => boolean {
  const field = boundOf(user)
  const code = codeOf(user)
  if (!code) return () => false
  return (record) =>
    record[field] === code ||
    (field === 'country_code' && (!record.country_code || sameCountry(record.country_code, code)))
}

/** What the server lists for a user lies in his area, also where it leaves out the code. */
export function listedFor<Row extends object, More = unknown>(
  user: ScopedUser,
  answer: Pick<RequestResult, 'ok' | 'body'> | null,
): (Listed<Row> & More) | null {
  const listed = listedIn<Row, More>(answer)
  const field = boundOf(user)
  const code = codeOf(user)
  if (!listed || !code) return listed
  const items = listed.items.map((row) =>
    (row as Partial<ScopeCodes>)[field] ? row : { ...row, [field]: code },
  )
  return { ...listed, items }
}

/** Whether a record counts in the menu's badges. Unlike in `seenBy`, no code stands in for a missing one. */
export function isInUserScope(
  record: (Omit<ScopedUser, 'role_key'> & { deleted_at?: unknown }) | null | undefined,
  user: ScopedUser | null | undefined,
  role: string | null | undefined = user?.role_key,
): boolean {
  if (!record || record.deleted_at) return false
  const field = scopeField(role)
  return Boolean(user?.[field]) && user![field] === record[field]
}

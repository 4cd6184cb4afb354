import { resolveOwnCountryCode } from '@/core/deployment'
import type { LocalUserRecord } from '@/db/accountRecord'

export interface UserForm {
  /** The row that the form changes; a new account gets one with its first save. */
  key: string | null
  full_name: string
  username: string
  email: string
  phone: string
  password: string
  role_key: string
  is_active: boolean
  assignment: { province_code: string; pheoc_code: string; district_code: string; poe_code: string }
}

export const emptyUserForm = (): UserForm => ({
  key: null,
  full_name: '',
  username: '',
  email: '',
  phone: '',
  password: '',
  role_key: 'SCREENER',
  is_active: true,
  assignment: { province_code: '', pheoc_code: '', district_code: '', poe_code: '' },
})

/** `poeCodeOf` brings a stored point of entry, which may be a name, to the code that the list offers. */
export function userFormOf(row: LocalUserRecord, poeCodeOf: (stored: string) => string): UserForm {
  const code = (name: 'province_code' | 'pheoc_code' | 'district_code' | 'poe_code') =>
    row.assignment?.[name] || row[name] || ''
  return {
    key: row.client_uuid,
    full_name: row.full_name || row.name || '',
    username: row.username ?? '',
    email: row.email ?? '',
    phone: row.phone ?? '',
    password: '',
    role_key: row.role_key || 'SCREENER',
    is_active: Boolean(row.is_active),
    assignment: {
      province_code: code('province_code'),
      pheoc_code: code('pheoc_code') || code('province_code'),
      district_code: code('district_code'),
      poe_code: poeCodeOf(code('poe_code')),
    },
  }
}

/** What the form says of an account, as it is stored. */
export function typedAccount(form: UserForm) {
  const full_name = form.full_name.trim()
  const username = form.username.trim().toLowerCase()
  const email = form.email.trim() || null
  const { province_code, pheoc_code, district_code, poe_code } = form.assignment
  const place = {
    country_code: resolveOwnCountryCode(),
    province_code: province_code || null,
    pheoc_code: pheoc_code || province_code || null,
    district_code: district_code || null,
    poe_code: poe_code || null,
  }
  return {
    role_key: form.role_key,
    full_name,
    name: full_name,
    username,
    username_ci: username,
    email,
    email_ci: (email ?? '').toLowerCase(),
    phone: form.phone.trim() || null,
    is_active: form.is_active,
    ...place,
    assignment: { ...place, is_primary: 1, is_active: 1 },
  } satisfies Partial<LocalUserRecord>
}

const POE_ROLE = ['province_or_pheoc', 'district_code', 'poe_code'] as const
export type GeoRequirement = (typeof POE_ROLE)[number]

const ROLE_GEO_REQUIREMENTS: Readonly<Record<string, readonly GeoRequirement[]>> = Object.freeze({
  SCREENER: POE_ROLE,
  POE_PRIMARY: POE_ROLE,
  POE_SECONDARY: POE_ROLE,
  POE_DATA_OFFICER: POE_ROLE,
  POE_ADMIN: POE_ROLE,
  DISTRICT_SUPERVISOR: ['province_or_pheoc', 'district_code'],
  PHEOC_OFFICER: ['province_or_pheoc'],
  NATIONAL_ADMIN: [],
})

export const requires = (role: string, what: GeoRequirement): boolean =>
  ROLE_GEO_REQUIREMENTS[role]?.includes(what) ?? false

const PASSWORD_MIN_LENGTH = 8

/** Messages by field, under the names that the server uses too; none when the account can be saved. */
export function validateUserForm(form: UserForm, isNew: boolean): Record<string, string> {
  const { password, role_key, assignment } = form
  const checks: [field: string, isWrong: boolean, message: string][] = [
    ['full_name', form.full_name.trim().length < 2, 'Full name required (min 2 characters)'],
    ['username', form.username.trim().length < 4, 'Username required (min 4 characters)'],
    [
      'username',
      form.username !== '' && !/^[\w.-]+$/.test(form.username),
      'Only letters, numbers, dots, underscores, hyphens',
    ],
    ['role_key', !role_key, 'Role is required'],
    ['password', isNew && password.length < PASSWORD_MIN_LENGTH, 'Password required (min 8 characters)'],
    [
      'password',
      !isNew && password !== '' && password.length < PASSWORD_MIN_LENGTH,
      'Password must be at least 8 characters',
    ],
    ['email', form.email !== '' && !/^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(form.email), 'Invalid email format'],
    [
      'assignment.province_code',
      requires(role_key, 'province_or_pheoc') && !assignment.province_code,
      'Provincial PHEOC required for this role',
    ],
    [
      'assignment.district_code',
      requires(role_key, 'district_code') && !assignment.district_code,
      'District required for this role',
    ],
    [
      'assignment.poe_code',
      requires(role_key, 'poe_code') && !assignment.poe_code,
      'POE required for this role',
    ],
  ]
  return Object.fromEntries(
    checks.filter(([, isWrong]) => isWrong).map(([field, , message]) => [field, message]),
  )
}

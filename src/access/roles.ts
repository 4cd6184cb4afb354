export const ROLES = Object.freeze({
  NATIONAL_ADMIN: 'NATIONAL_ADMIN',
  PHEOC_OFFICER: 'PHEOC_OFFICER',
  DISTRICT_SUPERVISOR: 'DISTRICT_SUPERVISOR',
  POE_ADMIN: 'POE_ADMIN',
  POE_PRIMARY: 'POE_PRIMARY',
  POE_SECONDARY: 'POE_SECONDARY',
  POE_DATA_OFFICER: 'POE_DATA_OFFICER',
  SCREENER: 'SCREENER',
} as const)

export type Role = keyof typeof ROLES

export const ROLE_LEVELS: Readonly<Record<Role, number>> = Object.freeze({
  NATIONAL_ADMIN: 5,
  PHEOC_OFFICER: 4,
  DISTRICT_SUPERVISOR: 3,
  POE_ADMIN: 2,
  POE_PRIMARY: 1,
  POE_SECONDARY: 1,
  POE_DATA_OFFICER: 1,
  SCREENER: 1,
})

/** The roles that work at one point of entry. */
export const POE_ROLES: readonly string[] = Object.freeze([
  'POE_ADMIN',
  'POE_PRIMARY',
  'POE_SECONDARY',
  'POE_DATA_OFFICER',
  'SCREENER',
])

/** They look after the posts of a district, a province or the country. */
const AREA_ROLES: readonly string[] = ['NATIONAL_ADMIN', 'PHEOC_OFFICER', 'DISTRICT_SUPERVISOR']

/** What the checks read of a user; a stored record may lack any of it. */
export interface RoleHolder {
  role_key?: string | null
}

export const isKnownRole = (role: unknown): role is Role =>
  typeof role === 'string' && Object.hasOwn(ROLES, role)

export const looksAfterArea = (user: RoleHolder | null | undefined): boolean =>
  AREA_ROLES.includes(String(user?.role_key).toUpperCase())

export const isNationalAdmin = (user: RoleHolder | null | undefined): boolean =>
  user?.role_key === ROLES.NATIONAL_ADMIN

export const isAdminLevel = (user: RoleHolder | null | undefined): boolean =>
  isKnownRole(user?.role_key) && ROLE_LEVELS[user.role_key] >= ROLE_LEVELS.POE_ADMIN

export const isPoeLevelRole = (user: RoleHolder | null | undefined): boolean =>
  POE_ROLES.includes(user?.role_key ?? '')

import { serverBase } from '@/core/deployment'
import { readJson, readText, removeKey, writeJson } from '@/core/storage'
import type { ScopedUser } from './scope'
import { isKnownRole, type Role } from './roles'

const PERMISSION_FLAGS = [
  'can_do_primary_screening',
  'can_do_secondary_screening',
  'can_submit_aggregated',
  'can_manage_users',
  'can_view_all_poe_data',
  'can_view_district_data',
  'can_view_province_data',
  'can_view_national_data',
  'can_manage_poes',
  'can_acknowledge_alerts',
  'can_close_notifications',
] as const

export type PermissionFlag = (typeof PERMISSION_FLAGS)[number]
export type PermissionFlags = Record<PermissionFlag, boolean>

// Each row of officers may do what the one before may, and more.
const SCREENING: readonly PermissionFlag[] = [
  'can_do_primary_screening',
  'can_view_all_poe_data',
  'can_close_notifications',
]
const REPORTING: readonly PermissionFlag[] = [
  ...SCREENING,
  'can_do_secondary_screening',
  'can_submit_aggregated',
  'can_acknowledge_alerts',
]
const MANAGING: readonly PermissionFlag[] = [...REPORTING, 'can_manage_users', 'can_manage_poes']
const DISTRICT: readonly PermissionFlag[] = [...MANAGING, 'can_view_district_data']
const PROVINCE: readonly PermissionFlag[] = [...DISTRICT, 'can_view_province_data']

const ROLE_PERMISSION_FLAGS: Readonly<Record<Role, readonly PermissionFlag[]>> = {
  SCREENER: SCREENING,
  POE_PRIMARY: SCREENING,
  POE_SECONDARY: [
    'can_do_secondary_screening',
    'can_view_all_poe_data',
    'can_acknowledge_alerts',
    'can_close_notifications',
  ],
  POE_DATA_OFFICER: REPORTING,
  POE_ADMIN: MANAGING,
  DISTRICT_SUPERVISOR: DISTRICT,
  PHEOC_OFFICER: PROVINCE,
  NATIONAL_ADMIN: [...PROVINCE, 'can_view_national_data'],
}

export function permissionFlagsForRole(role: unknown): PermissionFlags {
  const set = isKnownRole(role) ? ROLE_PERMISSION_FLAGS[role] : []
  return Object.fromEntries(PERMISSION_FLAGS.map((flag) => [flag, set.includes(flag)])) as PermissionFlags
}

/** The server's user record as received, with what the sign-in adds. */
export interface SessionRecord extends ScopedUser {
  id: number
  username?: string | null
  full_name?: string | null
  name?: string | null
  email?: string | null
  phone?: string | null
  is_active?: boolean
  last_login_at?: string | null
  created_at?: string | null
  updated_at?: string | null
  email_verified_at?: string | null
  assignment?: Record<string, unknown> | null
  all_assignments?: Record<string, unknown>[] | null
  _permissions: PermissionFlags
  _logged_in_at: string
  _server_key: string
  _offline_login?: boolean
}

const KEY = 'AUTH_DATA'

/** The signed-in user as stored now; an empty record when nobody is signed in. */
export function readSignedInUser(): Partial<SessionRecord> {
  const stored = readJson(KEY, 'tab')
  return stored !== null && typeof stored === 'object' && !Array.isArray(stored) ? stored : {}
}

/**
 * Whether figures kept on this device were counted for the officer who is signed in now: phones go from
 * hand to hand. Figures without a name on them may be anyone's.
 */
export const isForSignedInUser = ({ user_id }: { user_id?: unknown }): boolean =>
  user_id === undefined || user_id === readSignedInUser().id

/** Ties a session and the offline credentials to the server they came from. */
export const currentServerKey = (): string => serverBase().toLowerCase() || 'unknown'

export const storeSession = (record: SessionRecord): boolean => writeJson(KEY, record, 'tab')
export const endSession = (): boolean => removeKey(KEY, 'tab')

const isComplete = (record: Partial<SessionRecord>): record is SessionRecord =>
  Boolean(record.id) && record.is_active === true && typeof record._logged_in_at === 'string'

/** The session that survives a reload of the page, or null after clearing an unusable one. */
export function restoreSession(): SessionRecord | null {
  if (readText(KEY, 'tab') === null) return null
  const record = readSignedInUser()
  const serverKey = currentServerKey()
  if (typeof record._server_key !== 'string') {
    record._server_key = serverKey
    if (isComplete(record)) {
      storeSession(record)
      console.info('[POE AUTH] Legacy session adopted current server key', serverKey)
    }
  }
  if (isComplete(record) && record._server_key === serverKey) {
    logSession(record)
    return record
  }
  const reason = isComplete(record) ? 'server changed' : 'incomplete or inactive record'
  console.info('[POE AUTH] Stale/invalid session cleared', reason)
  endSession()
  return null
}

function logSession(record: SessionRecord) {
  console.groupCollapsed(`[POE AUTH] Session restored — ${record.username ?? record.id}`)
  console.info('identity', { id: record.id, role_key: record.role_key })
  console.info('scope', {
    country_code: record.country_code,
    province_code: record.province_code,
    pheoc_code: record.pheoc_code,
    district_code: record.district_code,
    poe_code: record.poe_code,
  })
  console.info('permissions', record._permissions, 'since', record._logged_in_at)
  console.groupEnd()
}

import type { RecordTime, ScopeCodes, SyncFields } from './recordTypes'

/** Where an account works; both marks come as 1 from the device and as the server likes from there. */
export interface AccountAssignment extends ScopeCodes {
  is_primary?: boolean | 0 | 1
  is_active?: boolean | 0 | 1
}

/**
 * An account as user administration keeps it: typed on this device, or a copy of the server's under
 * "srv-<id>". It never holds a password.
 */
export interface LocalUserRecord extends SyncFields, ScopeCodes {
  id: number | null
  role_key: string
  full_name: string
  name: string
  username: string
  username_ci: string
  email: string | null
  email_ci: string
  phone: string | null
  is_active: boolean
  created_at: RecordTime
  updated_at: RecordTime
  last_login_at: RecordTime | null
  assignment: AccountAssignment | null
  synced_at: RecordTime | null
  sync_attempt_count: number
  last_sync_error: string | null
  record_version: number
  /** Who changed it here, or was listed it by the server: not every administrator of a shared phone may see it. */
  kept_for_user_id?: number | null
  /** A password was typed that the server does not have yet. */
  awaits_password?: boolean
  /** What somebody else had entered where it was changed here too, until its author has read that. */
  overruled?: Partial<LocalUserRecord> | null
}

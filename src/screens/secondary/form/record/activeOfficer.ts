import { readSignedInUser, type SessionRecord } from '@/access/session'

export const SESSION_EXPIRED = 'Session expired. Please log in again.'

/** Who is signed in now, or nobody: an account may be switched off while the form is open. */
export function activeOfficer(): Partial<SessionRecord> | null {
  const user = readSignedInUser()
  return user.id && user.is_active ? user : null
}

import type { SessionRecord } from '@/access/session'
import type { TravelDirection } from '@/db/recordTypes'
import { t, tWith } from '@/i18n/displayLanguage'
import { findPoe } from '@/services/poe/poeNames'

type Officer = Partial<SessionRecord>

/** Why this officer can't screen, with field names in backticks; null when nothing stands in the way. */
export function screeningObstacle(officer: Officer): string | null {
  if (!officer.id) return t('Not signed in. Tap the menu and sign in to continue.')
  if (officer.is_active !== true) return t('Your account is inactive. Ask an admin to reactivate it.')
  if (!officer._permissions?.can_do_primary_screening)
    return tWith('Role {role} is not permitted to perform primary screening.', {
      role: String(officer.role_key),
    })
  if (!officer.poe_code)
    return t(
      'Your account has no Point of Entry assigned. Ask an admin to set `poe_code` on your `user_assignments` row.',
    )
  return null
}

/** Only an airport has travellers in transit. A point of entry of unknown kind offers every direction. */
export function offeredDirections(officer: Officer): TravelDirection[] {
  const { poe_code: code, poe_type } = officer as Officer & { poe_type?: string | null }
  const kind = String(poe_type || findPoe(code)?.poe_type || '').toLowerCase()
  return !kind || kind.includes('air') ? ['ENTRY', 'EXIT', 'TRANSIT'] : ['ENTRY', 'EXIT']
}

import { isNationalAdmin } from '@/access/roles'
import { readSignedInUser } from '@/access/session'
import { poeDisplayName } from '@/services/poe/poeNames'

export interface ReportScope {
  level: 'NATIONAL' | 'POE'
  label: string
}

/** Whose figures a report holds: the whole country's or a chosen port's, else the officer's own port's. */
export function reportScope(poe: string, user = readSignedInUser()): ReportScope {
  return isNationalAdmin(user)
    ? { level: 'NATIONAL', label: poe || 'All POEs' }
    : { level: 'POE', label: user.poe_code ? poeDisplayName(user.poe_code) : 'N/A' }
}

/** The scope as the screen names it. */
export function scopeTag(poe: string, user = readSignedInUser()): string {
  const { level, label } = reportScope(poe, user)
  return `${level} · ${level === 'NATIONAL' && poe ? poeDisplayName(poe) : label}`
}

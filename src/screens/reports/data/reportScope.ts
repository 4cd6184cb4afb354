import { roleScope } from '@/access/scope'
import { readSignedInUser } from '@/access/session'
import { poeDisplayName } from '@/services/poe/poeNames'

export interface ReportScope {
  level: 'NATIONAL' | 'PHEOC' | 'DISTRICT' | 'POE'
  label: string
}

/** Whose figures a report holds: the whole country's or a chosen port's, else those of the officer's own area. */
export function reportScope(poe: string, user = readSignedInUser()): ReportScope {
  const { level, code } = roleScope(user)
  if (level === 'NATIONAL') return { level, label: poe || 'All POEs' }
  if (level === 'PHEOC' || level === 'DISTRICT') return { level, label: code || 'N/A' }
  return { level: 'POE', label: code ? poeDisplayName(code) : 'N/A' }
}

/** The scope as the screen names it. */
export function scopeTag(poe: string, user = readSignedInUser()): string {
  const { level, label } = reportScope(poe, user)
  return `${level} · ${level === 'NATIONAL' && poe ? poeDisplayName(poe) : label}`
}

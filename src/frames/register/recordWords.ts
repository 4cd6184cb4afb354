import { readSignedInUser } from '@/access/session'
import { codeText } from '@/core/text'
import { t } from '@/i18n/displayLanguage'
import { GENDER_LABELS } from '@/records/primaryLabels'
import type { Tone } from '@/ui/tone'

/* Words that the registers have in common. */

const CASE_STATUS_LABELS: Readonly<Record<string, string>> = Object.freeze({
  OPEN: 'Open',
  IN_PROGRESS: 'In Progress',
  DISPOSITIONED: 'Dispositioned',
  CLOSED: 'Closed',
})
export const caseStatusLabel = (status: unknown): string =>
  CASE_STATUS_LABELS[String(status)] ?? codeText(status)

/** "Male" in the officer's language; nothing when there is no word for it. */
export function genderWord(gender: string | null | undefined): string {
  const label = GENDER_LABELS[gender ?? '']
  return label && label !== '—' ? t(label) : ''
}

/** By the flag of a temperature. */
export const TEMPERATURE_TONES: Readonly<Record<string, Tone>> = Object.freeze({
  CRITICAL: 'critical',
  HIGH: 'high',
  LOW: 'info',
})

/** "38.6°C", or nothing when it was not measured. */
export const temperatureText = (value: unknown, unit: unknown): string =>
  value == null || value === '' ? '' : `${Math.round(Number(value) * 100) / 100}°${unit || 'C'}`

/** Who made a record. The server names every officer; until then this device knows its own. */
export function officerName(named: unknown, userId: unknown): string | null {
  if (named) return String(named)
  const user = readSignedInUser()
  const isOwn = user.id !== undefined && userId === user.id
  return isOwn ? user.full_name || user.username || null : null
}

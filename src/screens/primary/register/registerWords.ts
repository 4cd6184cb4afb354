import { readSignedInUser } from '@/access/session'
import { codeText } from '@/core/text'
import type { SyncStatus } from '@/db/recordTypes'
import { GENDER_LABELS } from '@/records/primaryLabels'
import type { IconName } from '@/ui/icons'
import type { Tone } from '@/ui/tone'
import type { PrimaryRegisterEntry } from './registerEntry'

export const SYNC_LABELS: Readonly<Record<SyncStatus, string>> = Object.freeze({
  SYNCED: 'Synced',
  UNSYNCED: 'Pending',
  FAILED: 'Failed',
})

export const SYNC_TONES: Readonly<Record<SyncStatus, Tone>> = Object.freeze({
  SYNCED: 'ok',
  UNSYNCED: 'warning',
  FAILED: 'critical',
})

export const SYNC_ICONS: Readonly<Record<SyncStatus, IconName>> = Object.freeze({
  SYNCED: 'uploaded',
  UNSYNCED: 'upload',
  FAILED: 'upload',
})

const CASE_STATUS_LABELS: Readonly<Record<string, string>> = Object.freeze({
  OPEN: 'Open',
  IN_PROGRESS: 'In Progress',
  DISPOSITIONED: 'Dispositioned',
  CLOSED: 'Closed',
})
export const caseStatusLabel = (status: unknown): string =>
  CASE_STATUS_LABELS[String(status)] ?? codeText(status)

/** "Male"; nothing when there is no word for it. */
export function genderWord(gender: string | null): string {
  const label = GENDER_LABELS[gender ?? ''] ?? ''
  return label === '—' ? '' : label
}

export const TEMPERATURE_TONES: Readonly<Record<string, Tone>> = Object.freeze({
  CRITICAL: 'critical',
  HIGH: 'high',
  LOW: 'info',
})

/** "38.6°C", or nothing when it was not measured. */
export function temperatureText(
  entry: Pick<PrimaryRegisterEntry, 'temperature_value' | 'temperature_unit'>,
): string {
  const { temperature_value, temperature_unit } = entry
  return temperature_value === null
    ? ''
    : `${Math.round(Number(temperature_value) * 100) / 100}°${temperature_unit || 'C'}`
}

/** Who captured it. The server names every officer; until then this device knows its own. */
export function officerName(
  entry: Pick<PrimaryRegisterEntry, 'screener_name' | 'captured_by_user_id'>,
): string | null {
  if (entry.screener_name) return String(entry.screener_name)
  const user = readSignedInUser()
  const isOwn = user.id !== undefined && entry.captured_by_user_id === user.id
  return isOwn ? user.full_name || user.username || null : null
}

import { readSignedInUser } from '@/access/session'
import { codeText, plural } from '@/core/text'
import type { SyncStatus } from '@/db/recordTypes'
import type { RegisterWords } from '@/frames/register/registerWords'
import { DAMAGED_ATTEMPT_THRESHOLD } from '@/frames/register/uploadState'
import { t } from '@/i18n/displayLanguage'
import { GENDER_LABELS } from '@/records/primaryLabels'
import type { Tone } from '@/ui/tone'
import type { PrimaryRegisterEntry } from './registerEntry'

export const SYNC_LABELS: Readonly<Record<SyncStatus, string>> = Object.freeze({
  SYNCED: 'Synced',
  UNSYNCED: 'Pending',
  FAILED: 'Failed',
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

export const PAGE_WORDS: RegisterWords<PrimaryRegisterEntry> = {
  title: 'Screening Records',
  eyebrow: 'IHR Art.23 · Primary Screening',
  loading: 'Loading screening records…',
  noMatch: 'Try different search terms or clear filters.',
  noneFound: 'No primary screenings match the current filters.',
  showAll: 'Show all',
  waiting: 'Pending',
  notUploaded: 'pending upload',
  offline: (cached) => `${t('Offline')} · ${cached} ${t('cached records')}`,
  damaged: {
    title: (count) => plural(count, 'Damaged Record'),
    hint: `Failed to sync ${DAMAGED_ATTEMPT_THRESHOLD}+ times. Isolated to protect data integrity.`,
    retry: 'Retry',
    delete: 'Delete',
    nameOf: (entry) => entry.traveler_full_name || genderWord(entry.gender) || t('Unknown'),
  },
}

import { plural } from '@/core/text'
import type { SyncStatus } from '@/db/recordTypes'
import { genderWord } from '@/frames/register/recordWords'
import type { RegisterWords } from '@/frames/register/registerWords'
import { DAMAGED_ATTEMPT_THRESHOLD } from '@/sync/damaged'
import { t, tCount } from '@/i18n/displayLanguage'
import type { PrimaryRegisterEntry } from './registerEntry'

export const SYNC_LABELS: Readonly<Record<SyncStatus, string>> = Object.freeze({
  SYNCED: 'Synced',
  UNSYNCED: 'Pending',
  FAILED: 'Failed',
})

export const PAGE_WORDS: RegisterWords<PrimaryRegisterEntry> = {
  title: 'Screening Records',
  eyebrow: 'IHR Art.23 · Primary Screening',
  loading: 'Loading screening records…',
  noMatch: 'Try different search terms or clear filters.',
  noneFound: 'No primary screenings match the current filters.',
  showAll: 'Show all',
  waiting: 'Pending',
  notUploaded: 'pending upload',
  offline: (cached) => `${t('Offline')} · ${tCount(cached, 'cached record')}`,
  damaged: {
    title: (count) => plural(count, 'Damaged Record'),
    hint: `Failed to sync ${DAMAGED_ATTEMPT_THRESHOLD}+ times. Isolated to protect data integrity.`,
    retry: 'Retry',
    delete: 'Delete',
    nameOf: (entry) => entry.traveler_full_name || genderWord(entry.gender) || t('Unknown'),
  },
}

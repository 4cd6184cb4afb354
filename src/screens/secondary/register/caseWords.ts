import { timeAgo } from '@/i18n/ago'
import { codeText, plural } from '@/core/text'
import type { SyncStatus } from '@/db/recordTypes'
import { genderWord } from '@/frames/register/recordWords'
import type { RegisterWords } from '@/frames/register/registerWords'
import { DAMAGED_ATTEMPT_THRESHOLD } from '@/sync/damaged'
import { t, tCount } from '@/i18n/displayLanguage'
import type { CaseRegisterRow } from './caseRow'

export const SYNC_LABELS: Readonly<Record<SyncStatus, string>> = Object.freeze({
  SYNCED: 'Synced',
  UNSYNCED: 'Not Synced',
  FAILED: 'Sync Failed',
})

/** The traveller, or what is known of a nameless one. */
export const travellerName = ({ traveler_full_name, traveler_gender }: CaseRegisterRow): string =>
  traveler_full_name || `${t('Anonymous')} · ${genderWord(traveler_gender) || t('Unknown')}`

/** "CHOLERA · 41.7%"; nothing before a disease is suspected. */
export function diseaseText({ top_disease }: CaseRegisterRow): string {
  if (!top_disease?.disease_code) return ''
  const { disease_code, confidence } = top_disease
  return [codeText(disease_code).toUpperCase(), confidence && `${confidence}%`].filter(Boolean).join(' · ')
}

export const PAGE_WORDS: RegisterWords<CaseRegisterRow> = {
  title: 'Screening Records',
  eyebrow: 'IHR Art.23 · Case Register',
  loading: 'Loading case register…',
  noMatch: 'Try different search terms or adjust filters.',
  noneFound: 'No cases match the current filters.',
  showAll: 'Show all records',
  full: 'These are the gravest cases. Search or filter to find others.',
  waiting: 'Unsynced',
  notUploaded: 'not yet on server',
  offline: (cached) => `${t('Offline')} — ${tCount(cached, 'cached record')}`,
  damaged: {
    title: (count) => `${plural(count, 'Damaged Record')} Quarantined`,
    hint: `These records failed to sync ${DAMAGED_ATTEMPT_THRESHOLD} times and have been isolated to protect data integrity.`,
    retry: 'Retry sync',
    delete: 'Delete damaged record',
    nameOf: (row) => row.traveler_full_name || t('Anonymous'),
    noteOf: ({ sync_attempt_count, updated_at, opened_at }) =>
      `${plural(sync_attempt_count, 'attempt')} · ${timeAgo(updated_at || opened_at)}`,
  },
}

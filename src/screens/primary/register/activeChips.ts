import { t } from '@/i18n/displayLanguage'
import type { ActiveChip } from '@/frames/register/RegisterFinder.vue'
import { PERIOD_LABELS, type RegisterFilters } from './filters'
import { SYNC_LABELS } from './screeningWords'

/** The filters that are set, as words, each with what takes it off. */
export function activeChips(filters: RegisterFilters): ActiveChip[] {
  const { gender, symptoms_present, referral_created, sync_status, period, temp_min, fever_only } = filters
  const chips: [isSet: unknown, label: string, clear: Partial<RegisterFilters>][] = [
    [gender, gender ?? '', { gender: null }],
    [symptoms_present, symptoms_present === '1' ? 'Symptomatic' : 'Asymptomatic', { symptoms_present: null }],
    [referral_created === '1', 'Referred', { referral_created: null }],
    [sync_status, SYNC_LABELS[sync_status ?? 'SYNCED'], { sync_status: null }],
    [period !== 'all', PERIOD_LABELS[period], { period: 'all' }],
    [temp_min, `≥${temp_min}°C`, { temp_min: null }],
    [fever_only, 'Fever only', { fever_only: false }],
  ]
  return chips
    .filter(([isSet]) => isSet)
    .map(([, label, clear]) => ({ label: t(label), clear: () => void Object.assign(filters, clear) }))
}

import { PERIOD_LABELS, type RegisterFilters } from './filters'
import { SYNC_LABELS } from './registerWords'

interface ActiveChip {
  label: string
  clear: Partial<RegisterFilters>
}

/** The filters that are set, as words, each with what takes it off. */
export function activeChips(filters: RegisterFilters): ActiveChip[] {
  const { gender, symptoms_present, referral_created, sync_status, period, temp_min, fever_only } = filters
  const chips: (ActiveChip | false | null)[] = [
    gender && { label: gender, clear: { gender: null } },
    symptoms_present && {
      label: symptoms_present === '1' ? 'Symptomatic' : 'Asymptomatic',
      clear: { symptoms_present: null },
    },
    referral_created === '1' && { label: 'Referred', clear: { referral_created: null } },
    sync_status && { label: SYNC_LABELS[sync_status], clear: { sync_status: null } },
    period !== 'all' && { label: PERIOD_LABELS[period], clear: { period: 'all' } },
    temp_min && { label: `≥${temp_min}°C`, clear: { temp_min: null } },
    fever_only && { label: 'Fever only', clear: { fever_only: false } },
  ]
  return chips.filter((chip) => Boolean(chip)) as ActiveChip[]
}

import { formatRecordTime } from '@/core/recordTime'
import type { PrimaryScreening } from '@/db/recordTypes'
import { genderWord } from '@/frames/register/recordWords'
import { t } from '@/i18n/displayLanguage'
import { directionLabel } from '@/records/primaryLabels'

/** Hour and minute, for lists in which the day is known. */
export const TIME_OF_DAY: Intl.DateTimeFormatOptions = { hour: '2-digit', minute: '2-digit', hour12: false }

interface Measured {
  temperature_value?: number | null
  temperature_unit?: string | null
}

/** "38.2°C"; empty when not measured. */
export const degreesText = ({ temperature_value: value, temperature_unit: unit }: Measured): string =>
  value == null ? '' : `${Number(value).toFixed(1)}°${unit ?? 'C'}`

export const sexText = (gender: string | null | undefined): string => genderWord(gender) || '—'

export const directionText = (direction: string | null | undefined): string =>
  direction ? t(directionLabel(direction)) : '—'

/** Who a screening is about; most healthy travellers are recorded without a name. */
export const travellerOf = (screening: PrimaryScreening): string =>
  screening.traveler_full_name || sexText(screening.gender)

export const capturedAt = (screening: PrimaryScreening): string =>
  formatRecordTime(screening.captured_at, TIME_OF_DAY)

/** "Female · Entry · 38.2°C" */
export const aboutTraveller = (screening: PrimaryScreening): string =>
  [sexText(screening.gender), directionText(screening.traveler_direction), degreesText(screening)]
    .filter(Boolean)
    .join(' · ')

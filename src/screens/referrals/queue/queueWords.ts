import { t } from '@/i18n/displayLanguage'
import { genderLabel } from '@/records/primaryLabels'
import { temperatureFlagFor, toCelsius } from '@/records/temperature'
import type { Tone } from '@/ui/tone'
import type { QueueRow } from '@/frames/referrals/queueRow'

/* How the queue writes what it shows. */

const shortened = (count: number, unit: number, letter: string) =>
  `${(count / unit).toFixed(1).replace(/\.0$/, '')}${letter}`

/** "1.2K"; nothing counted reads "0". */
export function countText(count: number | null | undefined): string {
  if (!count) return '0'
  if (count >= 1_000_000) return shortened(count, 1_000_000, 'M')
  return count >= 1000 ? shortened(count, 1000, 'K') : String(count)
}

type Measured = Pick<QueueRow, 'temperature_value' | 'temperature_unit'>

/** "38.9°C"; empty when not measured. Some servers write numbers as text. */
export function degreesText({ temperature_value: value, temperature_unit: unit }: Measured): string {
  return value == null ? '' : `${Number(value).toFixed(1)}°${unit || 'C'}`
}

/** How alarming a temperature is, in the unit in which it was taken. */
export function degreesTone({
  temperature_value: value,
  temperature_unit: unit,
}: Measured): Tone | undefined {
  const flag = temperatureFlagFor(toCelsius(value, unit))
  if (flag === 'CRITICAL') return 'critical'
  return flag === 'HIGH' ? 'high' : undefined
}

export const genderText = (gender: string | null): string => (gender ? t(genderLabel(gender)) : '')

/** The traveller, as far as known. */
export const travellerOf = (row: QueueRow): string =>
  row.traveler_full_name || [genderText(row.gender), t('Anonymous traveler')].filter(Boolean).join(' · ')

import { isFlagSet } from '@/core/text'
import { dbGetByIndex } from '@/db/operations'
import type { PrimaryScreening } from '@/db/recordTypes'
import { STORES } from '@/db/schema'
import { toCelsius } from '@/records/temperature'

const FEVER_COUNTED_C = 38

const COUNTED: Readonly<Record<string, (screening: PrimaryScreening) => boolean>> = {
  total_screened: () => true,
  total_male: ({ gender }) => gender === 'MALE',
  total_female: ({ gender }) => gender === 'FEMALE',
  total_symptomatic: ({ symptoms_present }) => isFlagSet(symptoms_present),
  total_asymptomatic: ({ symptoms_present }) => !isFlagSet(symptoms_present),
  fever_above_38: ({ symptoms_present, temperature_value, temperature_unit }) =>
    isFlagSet(symptoms_present) && (toCelsius(temperature_value, temperature_unit) ?? 0) >= FEVER_COUNTED_C,
}

/** What the screenings on this device add up to, by the key of the column that asks for it. */
export async function countLocalScreenings(poeCode: string, from: string, to: string) {
  const period = IDBKeyRange.bound(`${from} 00:00:00`, `${to} 23:59:59`)
  const screenings = (await dbGetByIndex(STORES.PRIMARY_SCREENINGS, 'captured_at', period)).filter(
    ({ poe_code, record_status, deleted_at }) =>
      poe_code === poeCode && record_status === 'COMPLETED' && !deleted_at,
  )
  const counts = Object.entries(COUNTED).map(
    ([key, counts]) => [key, screenings.filter(counts).length] as const,
  )
  return { found: screenings.length, counts }
}

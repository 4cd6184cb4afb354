export const FEVER_C = 37.5
export const HIGH_FEVER_C = 38.5

/** A stored value in degrees Celsius, whatever its unit; null when there is none. */
export function toCelsius(value: unknown, unit?: unknown): number | null {
  if (value === null || value === undefined || value === '') return null
  const degrees = Number(value)
  if (!Number.isFinite(degrees)) return null
  return String(unit ?? 'C')
    .toUpperCase()
    .startsWith('F')
    ? ((degrees - 32) * 5) / 9
    : degrees
}

export type TemperatureFlag = 'CRITICAL' | 'HIGH' | 'LOW' | 'NORMAL'

/** What a temperature in °C says, for records that carry no flag of their own. */
export function temperatureFlagFor(celsius: number | null | undefined): TemperatureFlag | null {
  if (celsius == null) return null
  if (celsius >= HIGH_FEVER_C) return 'CRITICAL'
  if (celsius >= FEVER_C) return 'HIGH'
  return celsius < 36 ? 'LOW' : 'NORMAL'
}

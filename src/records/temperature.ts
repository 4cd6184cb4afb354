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

/** To one decimal, as thermometers show it. */
export const toFahrenheit = (celsius: number): number => Math.round(celsius * 18 + 320) / 10

/** What a thermometer can show of a living person; a reading beyond it is a slip. */
export const PLAUSIBLE_C = { lowest: 25, highest: 45 }
export const isPlausible = (celsius: number): boolean =>
  celsius >= PLAUSIBLE_C.lowest && celsius <= PLAUSIBLE_C.highest

/**
 * The degrees Celsius that a traveller declared in his own words: "36,8 C", "100.4 F", "38", or "385" without its point.
 * No number is a body's temperature on both scales, so the unit need not be there; null when none is one.
 */
export function declaredCelsius(text: unknown): number | null {
  const numbers = Array.from(String(text ?? '').matchAll(/\d+(?:[.,]\d+)?/g), ([number]) =>
    Number(number.replace(',', '.')),
  )
  const celsius = [...numbers, ...numbers.map((number) => number / 10)]
    .flatMap((degrees) => [degrees, toCelsius(degrees, 'F')!])
    .find(isPlausible)
  return celsius === undefined ? null : Math.round(celsius * 10) / 10
}

const DECLARED_FEVER_C = 38
export const isDeclaredFever = (text: unknown): boolean => (declaredCelsius(text) ?? 0) >= DECLARED_FEVER_C

export type TemperatureFlag = 'CRITICAL' | 'HIGH' | 'LOW' | 'NORMAL'

/** What a temperature in °C says, for records that carry no flag of their own. */
export function temperatureFlagFor(celsius: number | null | undefined): TemperatureFlag | null {
  if (celsius == null) return null
  if (celsius >= HIGH_FEVER_C) return 'CRITICAL'
  if (celsius >= FEVER_C) return 'HIGH'
  return celsius < 36 ? 'LOW' : 'NORMAL'
}

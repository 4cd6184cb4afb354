/** Hour and minute, for lists in which the day is known. */
export const TIME_OF_DAY: Intl.DateTimeFormatOptions = { hour: '2-digit', minute: '2-digit', hour12: false }

interface Measured {
  temperature_value?: number | null
  temperature_unit?: string | null
}

/** "38.2°C"; empty when not measured. */
export const degreesText = ({ temperature_value: value, temperature_unit: unit }: Measured): string =>
  value == null ? '' : `${Number(value).toFixed(1)}°${unit ?? 'C'}`

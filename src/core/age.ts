import { DAY_MS, HOUR_MS } from './durations'

const UNITS = [
  ['d', DAY_MS],
  ['h', HOUR_MS],
  ['m', 60_000],
] as const

/** An age in its largest unit, "5m" or "3h" or "2d"; empty while it is under a minute. */
export function shortAge(ms: number, round: (units: number) => number = Math.floor): string {
  const unit = UNITS.find(([, length]) => ms >= length)
  return unit ? `${round(ms / unit[1])}${unit[0]}` : ''
}

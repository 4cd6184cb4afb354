import type { ReferralPriority } from '@/db/recordTypes'

const FEVER_C = 37.5
const HIGH_FEVER_C = 38.5
const LOW_C = 36

export function celsius(value: number | null, unit: string | null): number | null {
  if (value === null) return null
  return unit === 'F' ? Math.round(((value - 32) * 500) / 9) / 100 : value
}

export const isFever = (degrees: number | null): boolean => degrees !== null && degrees >= FEVER_C

export function temperatureFlag(degrees: number | null) {
  if (degrees === null) return null
  if (degrees >= HIGH_FEVER_C) return 'CRITICAL'
  if (isFever(degrees)) return 'HIGH'
  return degrees < LOW_C ? 'LOW' : 'NORMAL'
}

export function referralPriority(degrees: number | null): ReferralPriority {
  const found = temperatureFlag(degrees)
  return found === 'CRITICAL' || found === 'HIGH' ? found : 'NORMAL'
}

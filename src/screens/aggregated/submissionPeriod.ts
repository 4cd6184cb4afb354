import { DAY_MS } from '@/core/durations'

/** Days from the first to the last, both included; 0 or less when there is no such period. */
export const daysCovered = (from: string, to: string): number =>
  from && to ? Math.round((Date.parse(to) - Date.parse(from)) / DAY_MS) + 1 : 0

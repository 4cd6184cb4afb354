import { DAY_MS, HOUR_MS } from '@/core/durations'
/** UTC text as all records carry it: "2026-03-01 10:00:00". */
const timeText = (at: Date): string => at.toISOString().slice(0, 19).replace('T', ' ')

export const now = (): string => timeText(new Date())

export const hoursAgo = (hours: number): string => timeText(new Date(Date.now() - hours * HOUR_MS))

const HAS_ZONE = /(z|[+-]\d\d:?\d\d)$/i

/** A sent time as record text; without a zone it is UTC. Null when it is none. */
export function readTime(value: unknown): string | null {
  const text = String(value ?? '').trim()
  if (!/^\d{4}-\d\d-\d\d/.test(text)) return null
  const timed = text.length === 10 ? `${text}T00:00:00` : text.replace(' ', 'T')
  const at = new Date(HAS_ZONE.test(timed) ? timed : `${timed}Z`)
  return Number.isNaN(at.getTime()) ? null : timeText(at)
}

/** The UTC day so many days before today, "2026-03-01". */
export const dayBefore = (days: number): string =>
  new Date(Date.now() - days * DAY_MS).toISOString().slice(0, 10)

export const today = (): string => dayBefore(0)

/** Monday of this week, or of one so many weeks ago. */
export const mondayBefore = (weeks: number): string =>
  dayBefore(((new Date().getUTCDay() + 6) % 7) + weeks * 7)

export const minutesSince = (time: string): number =>
  Math.max(0, Math.floor((Date.now() - Date.parse(`${time.replace(' ', 'T')}Z`)) / 60_000))

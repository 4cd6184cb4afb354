import { isFlagSet } from '@/core/text'
import type { AlertView } from '@/db/alertTypes'
import type { Tone } from '@/ui/tone'

/* How the screens of alerts show them. */

/** Open is amber: red stays for what is late or critical. */
export const STATUS_TONES: Readonly<Record<string, Tone>> = {
  OPEN: 'warning',
  ACKNOWLEDGED: 'info',
  CLOSED: 'neutral',
}
export const STATUS_LABELS: Readonly<Record<string, string>> = {
  OPEN: 'Open',
  ACKNOWLEDGED: "Ack'd",
  CLOSED: 'Closed',
}

/** Said in place of a closing: a colleague was quicker. */
export const CLOSED_ALREADY = 'This alert is closed already. What was recorded stays.'

/** The server's mark, as long as it matters. */
export const isLate = ({ overdue_24h, status }: AlertView): boolean =>
  isFlagSet(overdue_24h) && status !== 'CLOSED'

/** Hours in the unit that says most: "30m", "5.3h", "1.5d". */
export function durationText(hours: number | null | undefined): string {
  if (hours == null) return '—'
  const rounded = (value: number) => Math.round(value * 10) / 10
  if (hours < 1) return `${Math.round(hours * 60)}m`
  return hours < 24 ? `${rounded(hours)}h` : `${rounded(hours / 24)}d`
}

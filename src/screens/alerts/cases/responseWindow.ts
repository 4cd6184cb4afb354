import { isFlagSet } from '@/core/text'
import type { AlertView } from '@/db/alertTypes'
import { riskWeight } from '@/records/alertRules'
import { AT_RISK_HOURS, hoursBetween, TARGETS_7_1_7 } from '@/records/alertTimeliness'

/* How long an alert may still wait for its next step, and whose desk it lies on. */

export type CasesTab = 'open' | 'mine' | 'sla'

/** Null when the time can't be read. */
const ageOf = ({ created_at }: AlertView): number | null => (created_at ? hoursBetween(created_at) : 0)

const windowOf = ({ acknowledged_at }: AlertView): number =>
  acknowledged_at ? TARGETS_7_1_7.respond_hrs : TARGETS_7_1_7.notify_hrs

/** Until somebody takes the alert, and from then on until it is closed; never below 0. */
export function hoursLeft(alert: AlertView): number | null {
  const used = alert.acknowledged_at ? hoursBetween(alert.acknowledged_at) : ageOf(alert)
  return used === null ? null : Math.max(0, windowOf(alert) - used)
}

/** How much of the running window is gone, as a share of 1. */
export const windowUsed = (alert: AlertView): number =>
  Math.min(1, 1 - (hoursLeft(alert) ?? 0) / windowOf(alert))

/** The alert's age alone decides: it may be late while its response still has time. */
export const isOverdue = (alert: AlertView): boolean =>
  alert.status !== 'CLOSED' &&
  (isFlagSet(alert.overdue_24h) || (ageOf(alert) ?? 0) > TARGETS_7_1_7.notify_hrs)

export function timeLeftText(alert: AlertView): string {
  const hours = hoursLeft(alert)
  if (hours === null) return '—'
  if (hours === 0) return 'OVERDUE'
  if (hours < 1) return `${Math.round(hours * 60)}m left`
  return hours < 24 ? `${Math.round(hours)}h left` : `${(hours / 24).toFixed(1)}d left`
}

const belongs: Readonly<Record<CasesTab, (alert: AlertView, userId: number) => boolean>> = {
  open: ({ status }) => status === 'OPEN',
  mine: ({ acknowledged_by_user_id, current_owner_user_id }, userId) =>
    userId > 0 && [acknowledged_by_user_id, current_owner_user_id].map(Number).includes(userId),
  sla: (alert) =>
    alert.status !== 'CLOSED' && (isFlagSet(alert.overdue_24h) || (ageOf(alert) ?? 0) > AT_RISK_HOURS),
}

/** The alerts of a tab, the gravest first. */
export const casesOf = (tab: CasesTab, alerts: readonly AlertView[], userId: number): AlertView[] =>
  alerts.filter((alert) => belongs[tab](alert, userId)).sort((a, b) => riskWeight(b) - riskWeight(a))

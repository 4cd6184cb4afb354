import { HOUR_MS } from '@/core/durations'
import { parseRecordTime } from '@/core/recordTime'
import type { AlertView } from '@/db/alertTypes'
import { classifyIhrTier, evaluateAnnex2 } from './alertRules'

/* How timely the response to an alert is, measured against the 7-1-7 targets. */

/** Seven days to detect, one to notify, seven to respond. */
export const TARGETS_7_1_7 = Object.freeze({ detect_hrs: 168, notify_hrs: 24, respond_hrs: 168 })
/** An open alert is at risk from three quarters of its time on. */
export const AT_RISK_HOURS = TARGETS_7_1_7.notify_hrs * 0.75

const instantOf = (time: unknown): number | null => parseRecordTime(time)?.getTime() ?? null

/** Hours from one record time to another, or to now; null when there is none to count from. */
export function hoursBetween(from: unknown, to: unknown = Date.now()): number | null {
  const [start, end] = [instantOf(from), instantOf(to)]
  return start === null || end === null ? null : (end - start) / HOUR_MS
}

export type Phase = 'DETECT' | 'NOTIFY' | 'RESPOND'
export interface PhaseScore {
  hrs: number | null
  target: number
  /** Null while the response has not ended. */
  on_target: boolean | null
  label: string
}
export interface Scorecard {
  detect: PhaseScore
  notify: PhaseScore
  respond: PhaseScore
  bottleneck: Phase | null
  overall: 'ON_TARGET' | 'AT_RISK' | 'BREACH'
}

export function scoreAlert717(alert: Partial<AlertView> | null | undefined): Scorecard {
  const now = Date.now()
  const { created_at, acknowledged_at, closed_at, hours_since_creation } = alert ?? {}
  const isClosed = instantOf(closed_at) !== null
  const ageAt = (time: unknown) => {
    const hours = hoursBetween(created_at, instantOf(time) ?? now)
    return hours === null ? null : Math.max(0, hours)
  }
  const within = (hours: number | null, target: number) => hours !== null && hours <= target

  const { detect_hrs, notify_hrs, respond_hrs } = TARGETS_7_1_7
  const detected = typeof hours_since_creation === 'number' ? hours_since_creation : ageAt(now)
  const notified = ageAt(acknowledged_at)
  const responded = ageAt(closed_at)
  const detect = {
    hrs: detected,
    target: detect_hrs,
    on_target: within(detected, detect_hrs),
    label: '7 days · detect',
  }
  const notify = {
    hrs: notified,
    target: notify_hrs,
    on_target: within(notified, notify_hrs),
    label: '1 day · notify',
  }
  const respond = {
    hrs: responded,
    target: respond_hrs,
    on_target: isClosed ? responded === null || responded <= respond_hrs : null,
    label: '7 days · respond',
  }
  const phases: [Phase, PhaseScore][] = [
    ['DETECT', detect],
    ['NOTIFY', notify],
    ['RESPOND', respond],
  ]
  const bottleneck = phases.find(([, { on_target }]) => on_target === false)?.[0] ?? null
  const isAtRisk = alert?.status === 'OPEN' && notified !== null && notified > AT_RISK_HOURS
  const overall = bottleneck ? 'BREACH' : isAtRisk ? 'AT_RISK' : 'ON_TARGET'
  return { detect, notify, respond, bottleneck, overall }
}

const percentage = (part: number, whole: number) => (whole ? Math.round((part * 100) / whole) : null)

/** How many of the alerts that have both times took this step within its target. */
function rateOf(alerts: readonly AlertView[], step: 'acknowledged_at' | 'closed_at', target_hours: number) {
  const pairs = alerts.filter((alert) => alert.created_at && alert[step])
  const isInTime = (alert: AlertView) => {
    const hours = hoursBetween(alert.created_at, alert[step])
    return hours !== null && hours <= target_hours
  }
  const on_target = pairs.filter(isInTime).length
  return {
    computable: true,
    target_hours,
    on_target,
    breach: pairs.length - on_target,
    rate_pct: percentage(on_target, pairs.length),
  }
}

/**
 * Compliance over many alerts. Unlike an alert's own scorecard it rates only what has both of its times.
 * `ihr` and `breaches` look into every alert, so they are worked out when they are read.
 */
export function aggregate717(alerts: readonly AlertView[] | null | undefined) {
  const list = alerts ?? []
  const now = Date.now()
  const count = (test: (alert: AlertView) => unknown) => list.filter(test).length
  const isOverdue = ({ status, created_at }: AlertView) =>
    status !== 'CLOSED' && (hoursBetween(created_at, now) ?? 0) > TARGETS_7_1_7.respond_hrs

  return {
    counts: {
      total: list.length,
      open: count(({ status }) => status === 'OPEN'),
      acked: count(({ status }) => status === 'ACKNOWLEDGED'),
      closed: count(({ status }) => status === 'CLOSED'),
    },
    detect: {
      computable: false,
      reason:
        'Detection hours (emergence → detection) require a symptom-onset or emergence timestamp that is not captured for every alert source. Compliance for Detect is governed by surveillance system design (IDSR) rather than alert metadata.',
      hint: 'To enable, capture `symptom_onset_at` or `exposure_start_date` on the linked screening and expose on the alert.',
    },
    notify: {
      ...rateOf(list, 'acknowledged_at', TARGETS_7_1_7.notify_hrs),
      pending: count(({ status, created_at }) => status === 'OPEN' && created_at),
    },
    respond: {
      ...rateOf(list, 'closed_at', TARGETS_7_1_7.respond_hrs),
      open_overdue: count(isOverdue),
    },
    get ihr() {
      const tiers = list.map((alert) => classifyIhrTier(alert).tier)
      const tier2 = list.filter((_, at) => tiers[at] === 2)
      return {
        tier1: tiers.filter((tier) => tier === 1).length,
        tier2: tier2.length,
        annex2_threshold_hits: tier2.filter((alert) => evaluateAnnex2(alert).meetsThreshold).length,
      }
    },
    get breaches() {
      const bottlenecks = list.flatMap((alert) => scoreAlert717(alert).bottleneck ?? [])
      const stuckAt = (phase: Phase) => bottlenecks.filter((each) => each === phase).length
      return {
        total: bottlenecks.length,
        by_phase: { DETECT: stuckAt('DETECT'), NOTIFY: stuckAt('NOTIFY'), RESPOND: stuckAt('RESPOND') },
      }
    },
  }
}

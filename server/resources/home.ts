/*
 * Counts what an officer's area holds for the home screen and the trend chart. For the first two
 * routes situation reads the tables once per request and keeps the records the reader may see;
 * summary and live then only shape its result, so figures they share follow the same rules. The
 * trend route filters the screenings itself and leaves the counting by day to dailySeries.
 */
import { FEVER_C } from '@/records/temperature'
import { accepted } from '../answers'
import { alertsOf } from '../domain/alerts'
import { casesOf } from '../domain/cases'
import { forReader, type Sees } from '../domain/scope'
import { referralsOf, screeningCelsius, screeningsOf } from '../domain/screenings'
import type { Resource } from '../resource'
import type { Database } from '../store/database'
import { mondayBefore } from '../times'
import { dailySeries, screeningFigures } from './figures'

/** What an officer's area looks like now. */
function situation(database: Database, sees: Sees) {
  const screenings = [...screeningsOf(database).all()].filter(sees)
  // Voided screenings count in no daily or weekly figure, but they stay in the full list, from
  // which summary takes its sync totals.
  const valid = screenings.filter(({ record_status }) => record_status !== 'VOIDED')
  const referrals = [...referralsOf(database).all()].filter(sees)
  const cases = [...casesOf(database).all()].filter(sees)
  const alerts = [...alertsOf(database).all()].filter(sees)
  const waiting = referrals.filter(({ status }) => status === 'OPEN')
  const active = cases.filter(({ case_status }) => case_status === 'OPEN' || case_status === 'IN_PROGRESS')
  // Whatever is not CLOSED is open, so an alert that somebody has begun to handle still counts.
  const openAlerts = alerts.filter(({ status }) => status !== 'CLOSED')
  return {
    screenings,
    valid,
    referrals,
    cases,
    alerts,
    waiting,
    waitingCritical: waiting.filter(({ priority }) => priority === 'CRITICAL').length,
    active,
    openAlerts,
    criticalAlerts: openAlerts.filter(({ risk_level }) => risk_level === 'CRITICAL').length,
    ...screeningFigures(valid),
  }
}

function operationalStatus({ criticalAlerts, waitingCritical, openAlerts }: ReturnType<typeof situation>) {
  // One critical alert or one waiting critical referral is enough. Referrals that are not critical
  // do not raise the status, however many wait.
  if (criticalAlerts || waitingCritical) return 'CRITICAL'
  return openAlerts.length ? 'ELEVATED' : 'NORMAL'
}

/** Nothing waits here: what a device has not sent yet, only that device can count. */
const arrived = (records: readonly unknown[]) => ({ total: records.length, pending: 0 })

function summary(database: Database, sees: Sees) {
  const now = situation(database, sees)
  const thisMonday = mondayBefore(0)
  const lastMonday = mondayBefore(1)
  // Compares the times as text, which works because ISO dates sort in order of time. A screening
  // without a time becomes the empty text, sorts before any Monday and falls in neither week.
  const since = (monday: string) =>
    now.valid.filter(({ captured_at }) => (captured_at ?? '') >= monday).length
  const thisWeek = since(thisMonday)
  // The count since last Monday includes this week, which is taken off again: 30 since last Monday
  // and 12 since this one leave 18 for last week.
  const lastWeek = since(lastMonday) - thisWeek
  // A screening without a usable temperature is taken as 0 degrees and so never counts as fever.
  // The comparison with yesterday sets the part of today that has passed against a full day and
  // may be negative for that reason alone.
  return {
    screening_today: {
      total: now.today.length,
      symptomatic: now.today.filter(({ symptoms_present }) => symptoms_present).length,
      fever: now.today.filter((screening) => (screeningCelsius(screening) ?? 0) >= FEVER_C).length,
      referrals: now.today.filter(({ id }) => referralsOf(database).where('screening_id', id).length).length,
      vs_yesterday: now.today.length - now.yesterday.length,
    },
    referral_queue: {
      open: now.waiting.length,
      open_critical: now.waitingCritical,
      in_progress: now.referrals.filter(({ status }) => status === 'IN_PROGRESS').length,
    },
    secondary_cases: {
      active: now.active.length,
      active_critical: now.active.filter(({ risk_level }) => risk_level === 'CRITICAL').length,
      emergency_active: now.active.filter(
        (entry) => entry.emergency_signs_present || entry.triage_category === 'EMERGENCY',
      ).length,
    },
    alerts: {
      open: now.openAlerts.length,
      open_critical: now.criticalAlerts,
      open_national: now.openAlerts.filter(({ routed_to_level }) => routed_to_level === 'NATIONAL').length,
    },
    sync_health: {
      grand_total_unsynced: 0,
      primary_screenings: arrived(now.screenings),
      secondary_screenings: arrived(now.cases),
      alerts: arrived(now.alerts),
      notifications: arrived(now.referrals),
    },
    week_snapshot: { this_week: thisWeek, last_week: lastWeek, vs_last_week: thisWeek - lastWeek },
    operational_status: operationalStatus(now),
  }
}

/**
 * The short form for frequent reading: it leaves out the weekly figures and the lookup of
 * referrals per screening.
 */
function live(database: Database, sees: Sees) {
  const now = situation(database, sees)
  return {
    screened_today: now.today.length,
    symptomatic_today: now.today.filter(({ symptoms_present }) => symptoms_present).length,
    open_referrals: now.waiting.length,
    critical_referrals: now.waitingCritical,
    active_cases: now.active.length,
    open_alerts: now.openAlerts.length,
    critical_alerts: now.criticalAlerts,
    total_unsynced: 0,
    has_critical_alert: now.criticalAlerts > 0,
    queue_critical: now.waitingCritical > 0,
  }
}

export const home: Resource = (api, { database }) => {
  api.get(
    '/home/summary',
    forReader(database, (c, sees) => accepted(c, summary(database, sees))),
  )
  api.get(
    '/home/live',
    forReader(database, (c, sees) => accepted(c, live(database, sees))),
  )
  // The days arrive as unchecked text; dailySeries turns a missing or unreadable number into 7 and
  // stops at 90.
  api.get(
    '/dashboard/trend',
    forReader(database, (c, sees) =>
      accepted(c, {
        series: dailySeries([...screeningsOf(database).all()].filter(sees), c.req.query('days')),
      }),
    ),
  )
}

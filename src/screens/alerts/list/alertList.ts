import { DAY_MS } from '@/core/durations'
import { codeText } from '@/core/text'
import { deviceForm, localDay, parseRecordTime, toRecordTime } from '@/core/recordTime'
import type { AlertView } from '@/db/alertTypes'
import { t } from '@/i18n/displayLanguage'
import { serverClock } from '@/sync/serverTime'
import { isLate } from '../alertWords'

/* What the alert list shows of the alerts that it holds. */

export const PERIODS = [
  { value: '7d', label: '7 Days', days: 7 },
  { value: '30d', label: '30 Days', days: 30 },
  { value: '90d', label: '90 Days', days: 90 },
  { value: 'all', label: 'All Time', days: null },
] as const
export type Period = (typeof PERIODS)[number]['value']

/** When the first day of a period began here; null for all time. Of two clocks that differ the earlier one counts. */
function beginningOf(period: Period): Date | null {
  const days = PERIODS.find(({ value }) => value === period)?.days
  if (!days) return null
  const now = new Date(Math.min(Date.now(), serverClock()))
  return new Date(now.getFullYear(), now.getMonth(), now.getDate() - days)
}

const utcDay = (time: number): string => toRecordTime(new Date(time)).slice(0, 10)

/**
 * The days that the server is asked for. It counts in UTC and this phone may be a day and some hours off, so there are
 * more at both ends: today's alerts must not be missing.
 */
export function periodDays(period: Period): { date_from?: string; date_to?: string } {
  const start = beginningOf(period)?.getTime()
  if (start === undefined) return {}
  return {
    date_from: utcDay(start - DAY_MS),
    date_to: utcDay(Math.max(Date.now(), serverClock()) + 2 * DAY_MS),
  }
}

export function ofPeriod(alerts: readonly AlertView[], period: Period): AlertView[] {
  const start = beginningOf(period)
  return alerts.filter(({ created_at }) => !start || (parseRecordTime(created_at) ?? start) >= start)
}

/** In the place of a risk level: what the server marks as overdue. */
export const OVERDUE = 'OVERDUE'

export interface AlertFilter {
  status: string | null
  risk: string | null
  search: string
}

export const travellerOf = ({ traveler_full_name, traveler_name }: AlertView): string =>
  traveler_full_name || traveler_name || ''

export function countAlerts(alerts: readonly AlertView[]) {
  const count = (test: (alert: AlertView) => boolean) => alerts.filter(test).length
  const active = (risk: string) =>
    count(({ risk_level, status }) => risk_level === risk && status !== 'CLOSED')
  return {
    total: alerts.length,
    open: count(({ status }) => status === 'OPEN'),
    critical: active('CRITICAL'),
    high: active('HIGH'),
    overdue: count(isLate),
    closed: count(({ status }) => status === 'CLOSED'),
  }
}

export function filterAlerts(
  alerts: readonly AlertView[],
  { status, risk, search }: AlertFilter,
): AlertView[] {
  const sought = search.trim().toLowerCase()
  const isFound = (alert: AlertView) =>
    [alert.alert_code, alert.alert_title, alert.poe_code, alert.syndrome, travellerOf(alert)].some((text) =>
      text?.toLowerCase().includes(sought),
    )
  return alerts.filter(
    (alert) =>
      (!status || alert.status === status) &&
      (!risk || (risk === OVERDUE ? isLate(alert) : alert.risk_level === risk)) &&
      (!sought || isFound(alert)),
  )
}

export interface AlertDay {
  /** On this phone's calendar. */
  date: string
  alerts: AlertView[]
}

/** By the day on which they were raised, the latest first; within a day they keep their order. */
export function groupByDay(alerts: readonly AlertView[]): AlertDay[] {
  const days = new Map<string, AlertView[]>()
  for (const alert of alerts) {
    const created = parseRecordTime(alert.created_at)
    if (!created) continue
    const date = localDay(created)
    const day = days.get(date)
    if (day) day.push(alert)
    else days.set(date, [alert])
  }
  return [...days]
    .map(([date, found]) => ({ date, alerts: found }))
    .sort((a, b) => (a.date < b.date ? 1 : -1))
}

const longDate = deviceForm({
  weekday: 'long',
  day: '2-digit',
  month: 'short',
  year: 'numeric',
})

export function dayLabel(date: string): string {
  const now = serverClock()
  if (date === localDay(new Date(now))) return t('Today')
  if (date === localDay(new Date(now - DAY_MS))) return t('Yesterday')
  const day = parseRecordTime(date)
  return day ? longDate(day) : date
}

const CLOSE_MARKER = /\[CLOSED:([^\]]+)\]/

/** The notes without the markers that some closures leave in them. */
export const notesOf = ({ alert_details }: AlertView): string =>
  (alert_details ?? '').replace(new RegExp(CLOSE_MARKER, 'g'), '').trim()

/** Closures by the wizard leave no marker: their reason has a field of its own. */
export const closeReasonOf = ({ alert_details, close_reason_text }: AlertView): string =>
  CLOSE_MARKER.exec(alert_details ?? '')?.[1]?.trim() || close_reason_text || ''

export const codeWords = (...codes: (string | null | undefined)[]): string =>
  codes.map(codeText).filter(Boolean).join(' · ')

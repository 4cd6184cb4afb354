import { t, tCount, tWith } from '@/i18n/displayLanguage'
import { isNationalAdmin } from '@/access/roles'
import type { SessionRecord } from '@/access/session'
import { shortAge } from '@/core/age'
import { isFlagSet } from '@/core/text'
import type { AlertView } from '@/db/alertTypes'
import { agoText } from '@/i18n/ago'
import { poeDisplayName } from '@/services/poe/poeNames'
import { unsentShift } from '@/sync/alerts/alertChanges'
import type { Tone } from '@/ui/tone'

type Counts<Field extends string> = Partial<Record<Field, number | null>>

export interface HomeSummary {
  screening_today?: Counts<'total' | 'symptomatic' | 'fever' | 'referrals' | 'vs_yesterday'> | null
  referral_queue?: Counts<'open' | 'open_critical' | 'in_progress'> | null
  secondary_cases?: Counts<'active' | 'active_critical' | 'emergency_active'> | null
  alerts?: Counts<'open' | 'open_critical' | 'open_national'> | null
  week_snapshot?: Counts<'this_week' | 'last_week' | 'vs_last_week'> | null
  operational_status?: string | null
}

export interface LiveCounters extends Counts<
  | 'screened_today'
  | 'symptomatic_today'
  | 'open_referrals'
  | 'critical_referrals'
  | 'active_cases'
  | 'open_alerts'
  | 'critical_alerts'
> {
  has_critical_alert?: boolean
  queue_critical?: boolean
}

export interface ActivityEvent {
  type?: string
  entity_uuid?: string
  risk_level?: string | null
  title?: string
  subtitle?: string
  age_minutes?: number | null
}

/** Stands where nothing is known: a 0 would say that nobody waits. */
const UNKNOWN = '—'
export type Figure = number | typeof UNKNOWN

/** What was done to alerts on this device since the figure was told counts too. */
function alertFigure(told: Figure, toldAt: number, counts: (alert: Partial<AlertView>) => boolean): Figure {
  if (told === UNKNOWN) return told
  return Math.max(0, told + unsentShift((alert) => alert.status !== 'CLOSED' && counts(alert), toldAt))
}

/** Every figure of the screen: the live counter, else the summary's. `toldAt` is when the server gave them. */
export function homeFigures(summary: HomeSummary | null, live: LiveCounters | null, toldAt = 0) {
  const today = summary?.screening_today
  const queue = summary?.referral_queue
  const cases = summary?.secondary_cases
  const alerts = summary?.alerts
  // A summary without a figure means none; without a summary nothing is known.
  const none: Figure = summary ? 0 : UNKNOWN
  return {
    screened: live?.screened_today ?? today?.total ?? UNKNOWN,
    symptomatic: live?.symptomatic_today ?? today?.symptomatic ?? UNKNOWN,
    fever: today?.fever ?? none,
    sentForReview: today?.referrals ?? none,
    thisWeek: summary?.week_snapshot?.this_week ?? none,
    change: today?.vs_yesterday ?? none,
    referrals: live?.open_referrals ?? queue?.open ?? none,
    criticalReferrals: live?.critical_referrals ?? queue?.open_critical ?? none,
    referralsInProgress: queue?.in_progress ?? none,
    investigations: live?.active_cases ?? cases?.active ?? none,
    criticalInvestigations: cases?.active_critical ?? none,
    emergencies: cases?.emergency_active ?? none,
    alerts: alertFigure(live?.open_alerts ?? alerts?.open ?? none, toldAt, () => true),
    criticalAlerts: alertFigure(
      live?.critical_alerts ?? alerts?.open_critical ?? none,
      toldAt,
      ({ risk_level }) => risk_level === 'CRITICAL',
    ),
    nationalAlerts: alertFigure(
      alerts?.open_national ?? none,
      toldAt,
      ({ routed_to_level }) => routed_to_level === 'NATIONAL',
    ),
    status: summary ? (summary.operational_status ?? 'NORMAL') : null,
  }
}
export type HomeFigures = ReturnType<typeof homeFigures>

const numberOf = (value: unknown) => Number(value) || 0

export function symptomaticPercent({ screened, symptomatic }: Pick<HomeFigures, 'screened' | 'symptomatic'>) {
  const all = numberOf(screened)
  return all === 0 ? 0 : Math.round((numberOf(symptomatic) / all) * 100)
}

const RING_COLOURS = [
  [30, '#EF4444'],
  [15, '#F59E0B'],
  [5, '#60A5FA'],
] as const

export const ringColour = (percent: number): string =>
  RING_COLOURS.find(([from]) => percent >= from)?.[1] ?? '#34D399'

export const withSign = (change: Figure): string => `${Number(change) >= 0 ? '+' : ''}${change}`

/** Whether there are any; of what is not known there are none to warn of. */
export const isSome = (figure: Figure): figure is number => Number(figure) > 0

/** What the critical strip says, or null when nothing is critical. */
export function criticalNotice(
  { criticalAlerts, criticalReferrals }: Pick<HomeFigures, 'criticalAlerts' | 'criticalReferrals'>,
  live: LiveCounters | null,
): string | null {
  if (isSome(criticalAlerts))
    return tCount(
      criticalAlerts,
      'CRITICAL alert requires immediate attention',
      'CRITICAL alerts require immediate attention',
    )
  if (isSome(criticalReferrals))
    return tCount(
      criticalReferrals,
      'CRITICAL referral awaiting secondary screening',
      'CRITICAL referrals awaiting secondary screening',
    )
  return isFlagSet(live?.has_critical_alert) || isFlagSet(live?.queue_critical)
    ? t('Critical situation detected')
    : null
}

/** How much of what this phone holds has reached the server. Only the phone knows what it has not sent. */
export function syncHealth(pending: number, synced: number): { percent: number; tone: Tone } {
  // Rounded down: a full bar means that nothing waits.
  const percent = pending === 0 ? 100 : Math.floor((synced / (synced + pending)) * 100)
  if (percent >= 95) return { percent, tone: pending ? 'warning' : 'ok' }
  return { percent, tone: percent >= 80 ? 'warning' : 'critical' }
}

export function ageLabel(minutes: number | null | undefined): string {
  return minutes == null ? '' : shortAge(minutes * 60_000) || 'now'
}

export function updatedLabel(loadedAt: number, now: number): string {
  return tWith('Updated {age}', { age: agoText(now - loadedAt) })
}

/** The first that fits; the menu words the roles in its own way. */
const ROLE_NAMES: readonly (readonly [part: string, label: string])[] = [
  ['PRIMARY', 'Primary Screener'],
  ['SECONDARY', 'Secondary Officer'],
  ['DATA', 'Data Officer'],
  ['NATIONAL', 'National Admin'],
  ['ADMIN', 'POE Admin'],
  ['DISTRICT', 'District Supervisor'],
  ['PHEOC', 'PHEOC Officer'],
]

export function identityOf(user: Partial<SessionRecord>): { place: string; role: string } {
  const key = user.role_key ?? ''
  const role = ROLE_NAMES.find(([part]) => key.includes(part))?.[1]
  let place = 'DIZ Idavirodu'
  if (isNationalAdmin(user)) place = 'Quelari — National'
  else if (user.poe_code) place = poeDisplayName(user.poe_code)
  return { place, role: role ?? (key === 'SCREENER' ? 'Screener' : 'Tavrin Officer') }
}

const STARTERS: readonly string[] = ['SCREENER', 'POE_PRIMARY', 'POE_ADMIN']
export const startsScreenings = (user: Partial<SessionRecord>): boolean =>
  STARTERS.includes(user.role_key ?? '')

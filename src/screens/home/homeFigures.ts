import { isNationalAdmin } from '@/access/roles'
import type { SessionRecord } from '@/access/session'
import { poeDisplayName } from '@/services/poe/poeNames'
import type { Tone } from '@/ui/tone'

type Counts<Field extends string> = Partial<Record<Field, number | null>>

export interface HomeSummary {
  screening_today?: Counts<'total' | 'symptomatic' | 'fever' | 'referrals' | 'vs_yesterday'> | null
  referral_queue?: Counts<'open' | 'open_critical' | 'in_progress'> | null
  secondary_cases?: Counts<'active' | 'active_critical' | 'emergency_active'> | null
  alerts?: Counts<'open' | 'open_critical' | 'open_national'> | null
  sync_health?:
    | (Counts<'grand_total_unsynced'> & {
        [store in 'primary_screenings' | 'secondary_screenings' | 'alerts' | 'notifications']?: Counts<
          'total' | 'pending'
        > | null
      })
    | null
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
  | 'total_unsynced'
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

const UNKNOWN_FIGURE = '--'

/** Every figure of the screen: the live counter, else the summary's, else what stands for nothing known. */
export function homeFigures(summary: HomeSummary | null, live: LiveCounters | null) {
  const today = summary?.screening_today
  const queue = summary?.referral_queue
  const cases = summary?.secondary_cases
  const alerts = summary?.alerts
  const sync = summary?.sync_health
  return {
    screened: live?.screened_today ?? today?.total ?? UNKNOWN_FIGURE,
    symptomatic: live?.symptomatic_today ?? today?.symptomatic ?? UNKNOWN_FIGURE,
    fever: today?.fever ?? 0,
    sentForReview: today?.referrals ?? 0,
    thisWeek: summary?.week_snapshot?.this_week ?? 0,
    change: today?.vs_yesterday ?? 0,
    referrals: live?.open_referrals ?? queue?.open ?? 0,
    criticalReferrals: live?.critical_referrals ?? queue?.open_critical ?? 0,
    referralsInProgress: queue?.in_progress ?? 0,
    investigations: live?.active_cases ?? cases?.active ?? 0,
    criticalInvestigations: cases?.active_critical ?? 0,
    emergencies: cases?.emergency_active ?? 0,
    alerts: live?.open_alerts ?? alerts?.open ?? 0,
    criticalAlerts: live?.critical_alerts ?? alerts?.open_critical ?? 0,
    nationalAlerts: alerts?.open_national ?? 0,
    unsynced: live?.total_unsynced ?? sync?.grand_total_unsynced ?? 0,
    pending: {
      primary: sync?.primary_screenings?.pending ?? 0,
      cases: sync?.secondary_screenings?.pending ?? 0,
      alerts: sync?.alerts?.pending ?? 0,
    },
    status: summary?.operational_status ?? 'NORMAL',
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

export const withSign = (change: number): string => `${change >= 0 ? '+' : ''}${change}`

/** What the critical strip says, or null when nothing is critical. */
export function criticalNotice(
  { criticalAlerts, criticalReferrals }: Pick<HomeFigures, 'criticalAlerts' | 'criticalReferrals'>,
  live: LiveCounters | null,
): string | null {
  const some = (count: number, thing: string) => `${count} CRITICAL ${thing}${count > 1 ? 's' : ''}`
  if (criticalAlerts > 0) return `${some(criticalAlerts, 'alert')} require immediate attention`
  if (criticalReferrals > 0) return `${some(criticalReferrals, 'referral')} awaiting secondary screening`
  return live?.has_critical_alert === true || live?.queue_critical === true
    ? 'Critical situation detected'
    : null
}

/** The share of records that reached the server, as the summary counts them. */
export function syncHealth(sync: HomeSummary['sync_health']): { percent: number; tone: Tone } {
  const stores = [sync?.primary_screenings, sync?.secondary_screenings, sync?.notifications, sync?.alerts]
  const total = stores.reduce((sum, store) => sum + (store?.total ?? 0), 0)
  const arrived = total - (sync?.grand_total_unsynced ?? 0)
  const percent = total === 0 ? 100 : Math.min(100, Math.max(0, Math.round((arrived / total) * 100)))
  if (percent >= 95) return { percent, tone: 'ok' }
  return { percent, tone: percent >= 80 ? 'warning' : 'critical' }
}

export function ageLabel(minutes: number | null | undefined): string {
  if (minutes == null) return ''
  if (minutes < 1) return 'now'
  if (minutes < 60) return `${minutes}m`
  const hours = Math.floor(minutes / 60)
  return hours < 24 ? `${hours}h` : `${Math.floor(hours / 24)}d`
}

export function updatedLabel(loadedAt: number, now: number): string {
  const minutes = Math.max(0, Math.floor((now - loadedAt) / 60_000))
  if (minutes === 0) return 'Updated just now'
  return minutes < 60 ? `Updated ${minutes}m ago` : `Updated ${Math.floor(minutes / 60)}h ago`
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

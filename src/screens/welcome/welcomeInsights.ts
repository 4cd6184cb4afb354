/*
 * Builds the short status lines of the welcome screen from the user's role, the stored counts and
 * the state of the connection. Three helpers each give one line or null, for connection, unsent
 * records and waiting work, and the nulls are dropped. Only if nothing is left does a quiet line
 * for the role take their place, so the result is never empty.
 */
import type { SessionRecord } from '@/access/session'
import { t } from '@/i18n/displayLanguage'
import type { SummaryCounts } from './homeSummary'

export interface Insight {
  tone: 'info' | 'warn' | 'danger' | 'ok'
  text: string
}

/**
 * Exactly 20 is still 'info'; 21 is the first 'warn'.
 */
const MANY_PENDING = 20

/**
 * The number stays outside `t`, so a translation is looked up for the phrase alone, in two forms:
 * 1 gives 'open referral in your queue.', 2 gives 'open referrals in your queue.'.
 */
const counted = (count: number, thing: string, rest: string): string =>
  `${count} ${t(`${thing}${count === 1 ? '' : 's'} ${rest}`)}`

/**
 * POE_SECONDARY must match as a whole; the other words may stand anywhere, so POE_ADMIN and
 * NATIONAL_ADMIN both match through ADMIN.
 */
const worksReferrals = (role: string): boolean => /^POE_SECONDARY$|ADMIN|SUPERVISOR|PHEOC/.test(role)

function connectionInsight(isOnline: boolean, isOfflineLogin: boolean): Insight | null {
  // Being offline hides the line about the offline sign-in, since that one promises a refresh
  // against the server.
  if (!isOnline)
    return {
      tone: 'warn',
      text: t("You are offline — capture still works; records will sync when you're back online."),
    }
  if (!isOfflineLogin) return null
  return {
    tone: 'info',
    text: t('Signed in from the offline cache — session will refresh against the server shortly.'),
  }
}

function pendingInsight({ pending }: SummaryCounts): Insight | null {
  // Written as a negation so that NaN stops here too; `pending <= 0` would let it through.
  if (!(pending > 0)) return null
  return {
    tone: pending > MANY_PENDING ? 'warn' : 'info',
    text: counted(pending, 'record', 'pending sync — push from the Sync hub when ready.'),
  }
}

/** What waits for this officer: the most pressing thing only. */
function workInsight(role: string, counts: SummaryCounts): Insight | null {
  const { criticalAlerts, criticalReferrals, openReferrals } = counts
  // Stands before the role check, so critical alerts are told to every role, while referrals go
  // only to those who work them.
  if (criticalAlerts > 0)
    return {
      tone: 'danger',
      text: counted(criticalAlerts, 'critical alert', 'open in your scope — open Active Alerts first.'),
    }
  if (!worksReferrals(role)) return null
  if (criticalReferrals > 0)
    return {
      tone: 'danger',
      text: counted(criticalReferrals, 'critical referral', 'awaiting secondary screening.'),
    }
  if (openReferrals > 0)
    return { tone: 'info', text: counted(openReferrals, 'open referral', 'in your queue.') }
  return null
}

const ALL_QUIET: Readonly<Record<string, string>> = {
  POE_PRIMARY: 'All quiet. Start capturing travellers when they arrive.',
  SCREENER: 'All quiet. Start capturing travellers when they arrive.',
  POE_SECONDARY: 'Referral queue is clear. You can review case records or alerts.',
}

/** Up to three lines on the state of things. */
export function buildWelcomeInsights(
  user: Partial<SessionRecord>,
  counts: SummaryCounts,
  isOnline: boolean,
): Insight[] {
  const role = user.role_key ?? ''
  // The order here is the order on the screen: a 'danger' line about work comes after the
  // connection and the pending records.
  const insights = [
    connectionInsight(isOnline, Boolean(user._offline_login)),
    pendingInsight(counts),
    workInsight(role, counts),
  ].filter((insight) => insight !== null)
  if (insights.length > 0) return insights
  // `hasOwn` keeps a role text such as 'constructor' from finding a member that the object
  // inherits.
  const quiet = Object.hasOwn(ALL_QUIET, role)
    ? ALL_QUIET[role]
    : 'System nominal — everything within your scope is in order.'
  return [{ tone: 'ok', text: t(quiet) }]
}

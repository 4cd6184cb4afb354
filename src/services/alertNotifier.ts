/*
 * Raises local notices about alerts, cases, referrals and sync, and turns a tap on one into a deep
 * link within the page. Each notice gets a number derived from its subject, so that a later one
 * can replace it or a cancel can find it, and a payload with the namespace, kind and route. Steps
 * in an alert's life go through `showEvent` and other immediate notices straight to `show`, while
 * follow-up reminders are planned for their due time. After `install`, `openTapped` reads the
 * route back from the payload.
 */
import { messageOf } from '@/core/errors'
import { emitPageEvent } from '@/core/pageEvents'
import { codeText } from '@/core/text'
import { warRoomAddress } from '@/records/warRoomAddress'
import {
  cancel,
  onTap,
  requestPermission,
  schedule,
  type NoticeEvent,
  type NoticePayload,
} from '@/plugins/localNotifications'

/* Local notices about alerts, cases and referrals, and what a tap on one opens. */

/** A server's number, or the `client_uuid` of what has none yet. */
export type NoticeSubject = number | string | null | undefined

/**
 * `id` may be the server's number or a UUID; `client_uuid` goes along into the war room address.
 */
export interface NoticeAlert {
  id?: NoticeSubject
  client_uuid?: string
  alert_title?: string | null
  alert_code?: string | null
}

/**
 * Written into each payload and compared at a tap. Notices still waiting on a device carry the
 * value they were made with, so after a change here a tap on them would be ignored.
 */
const NAMESPACE = 'tavrin-alerts'
/**
 * Applies to follow-up reminders, whose title comes from the caller.
 */
const LONGEST_TITLE = 64
const LONGEST_BODY = 240
const LONGEST_QUOTE = 80

/** Where the ids of each kind of event begin. Notices with one id replace each other on the screen. */
export const NOTICE_BASES = Object.freeze({
  ACKNOWLEDGED: 500_000,
  CLOSED: 600_000,
  REOPENED: 700_000,
  ESCALATED: 800_000,
  REASSIGNED: 900_000,
  PHEIC: 1_100_000,
  COMMENT: 1_200_000,
  FOLLOWUP: 1_300_000,
  REFERRAL: 1_400_000,
  OVERRIDE: 1_500_000,
  SYNC_FAIL: 1_600_000,
})
type EventKind = keyof typeof NOTICE_BASES

/**
 * Blank text needs its own check, because `Number('')` is 0 and would pass as an id. '42' gives
 * 42; a UUID gives null.
 */
const numberOf = (subject: NoticeSubject): number | null => {
  const number = subject == null || String(subject).trim() === '' ? NaN : Number(subject)
  return Number.isFinite(number) ? number : null
}

/** Tells apart what has no number yet; the same text always gives the same one. */
function hashOf(text: string): number {
  let hash = 0x811c9dc5
  // `Math.imul` keeps the product within 32 bits; a plain `*` could pass the range of exact
  // integers and lose its low digits.
  for (let at = 0; at < text.length; at += 1) hash = Math.imul(hash ^ text.charCodeAt(at), 0x01000193)
  // Makes the result unsigned, so that the remainders taken from it are not negative.
  return hash >>> 0
}

/**
 * A number is used as it is, other text by its hash, and a missing subject counts as 0.
 */
const seedOf = (subject: NoticeSubject): number =>
  numberOf(subject) ?? (subject ? hashOf(String(subject)) : 0)

/**
 * The remainder keeps large server ids and hashes within a million numbers from the base:
 * 2,500,042 becomes 600,042. `notifyAlert` and `cancelAlert` must both use this function, or a
 * cancel would miss its notice.
 */
export const alertNoticeId = (alertId: NoticeSubject): number => 100_000 + (seedOf(alertId) % 1_000_000)
export const screeningNoticeId = (caseId: NoticeSubject): number => 200_000 + (seedOf(caseId) % 1_000_000)
export const followupNoticeId = (followupId: NoticeSubject): number =>
  300_000 + (seedOf(followupId) % 1_000_000)
/**
 * With the same kind, subject and salt the id is the same, so a repeated event replaces its
 * earlier notice. CLOSED for alert 42 gives 42 × 7 = 294 and so 600,294. A salt moves the id on,
 * which lets notices about one alert stand side by side.
 */
export const eventNoticeId = (kind: EventKind, subject: NoticeSubject, salt = 0): number =>
  NOTICE_BASES[kind] + ((seedOf(subject) * 7 + salt) % 999_000)

/** Makes a notice a new one, however soon it follows the last about the same alert. */
const timeSalt = () => Date.now() % 2 ** 24

/**
 * The code follows even where it already stands in for the title: 'AWD_01 · AWD_01'.
 */
export const alertNoticeLabel = ({ alert_title, alert_code }: NoticeAlert): string =>
  (alert_title || alert_code || 'Alert') + (alert_code ? ` · ${alert_code}` : '')

/**
 * Drops the separator along with an empty addition, so callers can pass `userId && …` without a
 * check of their own.
 */
const then = (addition: unknown): string => (addition ? ` · ${String(addition)}` : '')

/**
 * An id that is no number is left out of the address instead of being passed on as one. If no
 * address comes back, the tap opens the list of alerts.
 */
const alertRoute = (alertId: NoticeSubject, client_uuid?: string): string =>
  warRoomAddress({ id: numberOf(alertId) ?? undefined, client_uuid }) ?? '/alerts'

/** The register finds a case by its `client_uuid` alone; a server's number opens the list. */
function caseRoute(caseId: NoticeSubject, clientUuid?: string | null): string {
  // A given `clientUuid` wins. Otherwise the case id is taken for one if it is no number: a UUID
  // gives `?open=…`, while 7 gives the plain register.
  const uuid = clientUuid || (numberOf(caseId) === null ? caseId : null)
  return `/secondary-screening/records${uuid ? `?open=${encodeURIComponent(uuid)}` : ''}`
}

/**
 * Shows at once, with null where a reminder has its due time. The body is cut here, so callers
 * need not limit it.
 */
const show = (id: number, title: string, body: string, payload: NoticePayload & { kind: string }) =>
  schedule(id, title, body.slice(0, LONGEST_BODY), null, { ns: NAMESPACE, ...payload })

/** A step in an alert's life. Nothing is raised for an alert that is not known. */
async function showEvent(
  kind: EventKind,
  alert: NoticeAlert | null | undefined,
  title: string,
  body: (label: string) => string,
  salt = 0,
): Promise<boolean> {
  // An id of 0 or an empty one counts as unknown too. Without this check such alerts would all
  // share the seed 0 and replace each other's notices.
  if (!alert?.id) return false
  return show(eventNoticeId(kind, alert.id, salt), title, body(alertNoticeLabel(alert)), {
    kind,
    alert_id: numberOf(alert.id),
    route: alertRoute(alert.id, alert.client_uuid),
  })
}

const RISK_TITLES: Readonly<Record<string, string>> = {
  CRITICAL: '🔴 CRITICAL alert',
  HIGH: '🟠 HIGH-risk alert',
  MEDIUM: '🟡 Medium-risk alert',
  LOW: '🟢 Low-risk alert',
}
/**
 * Letter case does not matter; a missing or unknown level gives 'New alert'.
 */
export const riskNoticeTitle = (riskLevel: unknown): string =>
  RISK_TITLES[String(riskLevel ?? '').toUpperCase()] ?? 'New alert'

export interface NewAlertNotice extends NoticeAlert {
  risk_level?: string | null
  secondary_screening_id?: NoticeSubject
}
/**
 * Raised under the alert's own id, without a salt, so news of the same alert replaces its notice
 * and `cancelAlert` can remove it.
 */
export async function notifyAlert(alert: NewAlertNotice | null | undefined): Promise<boolean> {
  if (!alert?.id) return false
  const body = (alert.alert_title || alert.alert_code || 'Alert raised') + then(alert.alert_code)
  return show(alertNoticeId(alert.id), riskNoticeTitle(alert.risk_level), body, {
    kind: 'ALERT',
    alert_id: numberOf(alert.id),
    secondary_screening_id: alert.secondary_screening_id ?? null,
    route: alertRoute(alert.id, alert.client_uuid),
  })
}

export interface CaseReference {
  secondary_screening_id?: NoticeSubject
  /** The case's own `client_uuid`, so that a tap can open it when the other id is the server's. */
  client_uuid?: string | null
}

export interface RiskNotice extends CaseReference {
  traveler_label?: string | null
  risk_level?: string | null
  suspected_disease?: string | null
}
export async function notifyHighRiskScreening(notice: RiskNotice): Promise<boolean> {
  const level = String(notice.risk_level ?? '').toUpperCase()
  // Any other level, or none, raises nothing and resolves to false.
  if (level !== 'HIGH' && level !== 'CRITICAL') return false
  // `cancelScreening` needs this same value to find the notice: the screening id, or the
  // `client_uuid` where there is none.
  const caseId = notice.secondary_screening_id ?? notice.client_uuid
  const traveller = notice.traveler_label ? `Traveller: ${notice.traveler_label}` : 'Traveller flagged'
  // Stays empty without a disease, and `then` drops it from the body.
  const suspicion = notice.suspected_disease && `suspected ${notice.suspected_disease}`
  return show(
    screeningNoticeId(caseId),
    `${level === 'CRITICAL' ? '🔴' : '🟠'} ${level} risk screening`,
    traveller + then(suspicion),
    {
      kind: 'SCREENING_RISK',
      secondary_screening_id: numberOf(caseId),
      route: caseId ? caseRoute(caseId, notice.client_uuid) : '/my-cases',
    },
  )
}

export interface OverrideNotice extends CaseReference {
  declared_disease?: string | null
  by_user?: string | null
}
export async function notifyOverrideApplied(notice: OverrideNotice): Promise<boolean> {
  const caseId = notice.secondary_screening_id || notice.client_uuid
  // Either id will do, but without one there would be no case to open and no id of its own for the
  // notice.
  if (!caseId) return false
  return show(
    eventNoticeId('OVERRIDE', caseId),
    '⚖️ Officer override applied',
    (notice.declared_disease || 'Disease declared') + then(notice.by_user),
    {
      kind: 'OVERRIDE',
      secondary_screening_id: numberOf(caseId),
      route: caseRoute(caseId, notice.client_uuid),
    },
  )
}

export interface ReferralNotice {
  notification_id?: NoticeSubject
  traveler_label?: string | null
  poe_label?: string | null
  urgency?: string | null
}
export async function notifyReferralReceived(referral: ReferralNotice): Promise<boolean> {
  if (!referral.notification_id) return false
  // The urgency must be in capitals as in these keys; 'high' gets the neutral envelope, as does a
  // missing one.
  const mark = { CRITICAL: '🔴', HIGH: '🟠' }[String(referral.urgency)] ?? '📨'
  return show(
    eventNoticeId('REFERRAL', referral.notification_id),
    `${mark} New referral received`,
    (referral.traveler_label || 'Traveller') + then(referral.poe_label),
    {
      kind: 'REFERRAL',
      notification_id: numberOf(referral.notification_id),
      route: '/NotificationsCenter',
    },
  )
}

/**
 * Salted with the time, so a second comment on an alert does not replace the first, which may
 * still be unread.
 */
export const notifyComment = (
  alert: NoticeAlert | null | undefined,
  { author, snippet }: { author?: string | null; snippet?: string | null },
): Promise<boolean> =>
  showEvent(
    'COMMENT',
    alert,
    '💬 New comment on alert',
    (label) => `${author ? `${author}: ` : ''}${snippet ?? ''} (${label})`,
    timeSalt(),
  )

/**
 * Without a salt, a second acknowledgement of the same alert replaces the notice of the first.
 */
export const notifyAcknowledged = (
  alert: NoticeAlert | null | undefined,
  userId?: NoticeSubject,
): Promise<boolean> =>
  showEvent(
    'ACKNOWLEDGED',
    alert,
    '✅ Alert acknowledged',
    (label) => label + then(userId && `by user #${userId}`),
  )

/**
 * The category arrives as a code and is shown as words: TRANSFERRED_OUT_OF_COUNTRY becomes
 * 'TRANSFERRED OUT OF COUNTRY'.
 */
export const notifyClosed = (
  alert: NoticeAlert | null | undefined,
  { close_category }: { close_category?: string | null } = {},
): Promise<boolean> =>
  showEvent('CLOSED', alert, '🔒 Alert closed', (label) => label + then(codeText(close_category)))

/**
 * The reason is free text, so it is cut to 80 characters before it joins the label.
 */
export const notifyReopened = (
  alert: NoticeAlert | null | undefined,
  reason?: string | null,
): Promise<boolean> =>
  showEvent('REOPENED', alert, '↩️ Alert reopened', (label) => label + then(reason?.slice(0, LONGEST_QUOTE)))

export const notifyEscalated = (
  alert: NoticeAlert | null | undefined,
  level?: string | null,
): Promise<boolean> =>
  showEvent('ESCALATED', alert, `⤴️ Alert escalated → ${level?.toUpperCase() || 'HIGHER'}`, (label) => label)

export const notifyReassigned = (
  alert: NoticeAlert | null | undefined,
  ownerId?: NoticeSubject,
): Promise<boolean> =>
  showEvent(
    'REASSIGNED',
    alert,
    '👤 Alert reassigned',
    (label) => label + then(ownerId && `to user #${ownerId}`),
  )

export const notifyPheic = (
  alert: NoticeAlert | null | undefined,
  reason?: string | null,
): Promise<boolean> =>
  showEvent(
    'PHEIC',
    alert,
    '🚨 PHEIC pathway entered',
    (label) => label + then(reason?.slice(0, LONGEST_QUOTE)),
  )

/**
 * Tells at once that a follow-up was added, salted because one alert can have several. The
 * reminder at the due time is a separate notice from `scheduleFollowup`, with an id made from the
 * follow-up instead of the alert.
 */
export const notifyFollowupCreated = (
  alert: NoticeAlert | null | undefined,
  { title }: { title?: string | null } = {},
): Promise<boolean> =>
  showEvent(
    'FOLLOWUP',
    alert,
    '📋 Follow-up added',
    (label) => (title || 'New follow-up') + then(label),
    timeSalt(),
  )

export interface FollowupReminder {
  followup_id?: NoticeSubject
  alert_id?: NoticeSubject
  /**
   * The alert's `client_uuid`, used for the route only.
   */
  alert_uuid?: string
  title?: string | null
  body?: string | null
  /**
   * A text without a zone, such as '2030-01-31 08:00:00', is read as UTC.
   */
  due_at?: string | null
}
/** A reminder at its time; one that is due already shows at once. */
export async function scheduleFollowup(reminder: FollowupReminder): Promise<boolean> {
  const { followup_id, alert_id, alert_uuid, title, body, due_at } = reminder
  // Needs both: the id lets the reminder be replaced or cancelled, and the time tells when to show
  // it.
  if (!followup_id || !due_at) return false
  return schedule(
    followupNoticeId(followup_id),
    (title || 'Follow-up due').slice(0, LONGEST_TITLE),
    (body ?? '').slice(0, LONGEST_BODY),
    due_at,
    {
      ns: NAMESPACE,
      kind: 'FOLLOWUP',
      alert_id: numberOf(alert_id),
      followup_id: numberOf(followup_id),
      route: alert_id ? alertRoute(alert_id, alert_uuid) : '/my-cases',
    },
  )
}

export async function notifySyncFailure({
  kind,
  count,
}: {
  kind?: string
  count?: number
}): Promise<boolean> {
  // `!count` also covers a missing count and NaN.
  if (!count || count < 0) return false
  // There is no record to derive an id from, so the seed is 0 and the first letter of `kind`
  // serves as salt: 'alerts' gives 1,600,097. Repeated failures of one kind thus update a single
  // notice instead of piling up.
  return show(
    eventNoticeId('SYNC_FAIL', null, kind?.charCodeAt(0) || 0),
    '⚠️ Sync needs attention',
    `${count} ${kind || 'records'} pending — check Sync Management`,
    { kind: 'SYNC_FAIL', route: '/sync/queue' },
  )
}

/**
 * Meant for the notice from `notifyAlert`; the notices from `showEvent` get their ids from other
 * bases.
 */
export const cancelAlert = (alertId: NoticeSubject) => cancel(alertNoticeId(alertId))
export const cancelScreening = (caseId: NoticeSubject) => cancel(screeningNoticeId(caseId))
/**
 * Takes the follow-up's id, not the alert's, just as `scheduleFollowup` does.
 */
export const cancelFollowup = (followupId: NoticeSubject) => cancel(followupNoticeId(followupId))

/** Turns a tap on one of these notices into the page's own deep link. */
function openTapped(event: NoticeEvent): void {
  try {
    const payload = (event.notification?.extra ?? {}) as NoticePayload
    // Taps on notices of other parts of the app may arrive here too, and a missing payload has no
    // `ns`; both are left alone.
    if (payload.ns !== NAMESPACE) return
    // ' /alerts ' is trimmed to '/alerts'; a missing or blank route opens the start page.
    const route = String(payload.route ?? '').trim() || '/'
    emitPageEvent('app:deep-link', { route, kind: payload.kind, payload })
  } catch (error) {
    console.debug('[alert-notifier] tap handler failed:', messageOf(error))
  }
}

let isInstalled = false

/** Asks for the permission and listens for taps, once a page. */
export async function install(): Promise<void> {
  if (isInstalled) return
  // Set before the first `await`, so a second call made while the permission question is still
  // open returns at once and adds no second listener.
  isInstalled = true
  // The answer is not used, and a failure is swallowed, so that taps are listened for either way.
  await requestPermission().catch(() => false)
  await onTap(openTapped)
}

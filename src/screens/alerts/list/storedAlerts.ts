import { PLACE_CODES, type ScopedUser } from '@/access/scope'
import type { AlertView } from '@/db/alertTypes'
import { dbGetAll, dbGetByIndex, dbWalkIndex } from '@/db/operations'
import type { CaseAlert } from '@/db/recordTypes'
import { STORES } from '@/db/schema'
import { takeOver } from '@/db/serverCopy'
import { alertScopeOf, ALERT_SCOPE_BY_ROLE, riskWeight } from '@/records/alertRules'
import { hoursBetween } from '@/records/alertTimeliness'
import { storeServerItems } from '@/records/storeItems'

/* The device's copies of alerts: those raised here, and those that the server has shown. */

const NEWEST = 60

/** Phones go from hand to hand: what lies plainly outside the officer's area is not shown. */
function isElsewhere(alert: AlertView, user: ScopedUser): boolean {
  const { code, role } = alertScopeOf(user)
  if (!code) return false
  const { key } = ALERT_SCOPE_BY_ROLE[role as keyof typeof ALERT_SCOPE_BY_ROLE]
  return Boolean(alert[key]) && alert[key] !== code
}

const isClosed = ({ status }: AlertView) => Number(status === 'CLOSED')

/** What still needs somebody comes first, the gravest before the others. */
const byUrgency = (a: AlertView, b: AlertView): number =>
  isClosed(a) - isClosed(b) ||
  riskWeight(b) - riskWeight(a) ||
  (a.hours_since_creation ?? 0) - (b.hours_since_creation ?? 0)

/** The phone's clock may be behind. */
export function withAge(alert: AlertView, now = Date.now()): AlertView {
  const hours = hoursBetween(alert.created_at, now)
  return { ...alert, hours_since_creation: hours && Math.max(0, hours) }
}

function shownTo(user: ScopedUser, stored: readonly AlertView[]): AlertView[] {
  const now = Date.now()
  return stored
    .filter((alert) => !alert.deleted_at && !isElsewhere(alert, user))
    .map((alert) => withAge(alert, now))
    .sort(byUrgency)
}

const INDEX = 'created_at'
const since = (day: string | undefined) => (day ? IDBKeyRange.lowerBound(day) : null)

/** The latest copies, at once however many there are: what the server is about to answer looks alike. */
export async function readNewestAlerts(user: ScopedUser, firstDay?: string): Promise<AlertView[]> {
  const newest = await dbWalkIndex(STORES.ALERTS, {
    index: INDEX,
    range: since(firstDay),
    direction: 'prev',
    limit: NEWEST,
    accept: (alert) => !alert.deleted_at && !isElsewhere(alert as unknown as AlertView, user),
  })
  return shownTo(user, newest as unknown as AlertView[])
}

/** All copies, for work without a network. */
export async function readStoredAlerts(user: ScopedUser, firstDay?: string): Promise<AlertView[]> {
  const range = since(firstDay)
  const stored = await (range ? dbGetByIndex(STORES.ALERTS, INDEX, range) : dbGetAll(STORES.ALERTS))
  return shownTo(user, stored as unknown as AlertView[])
}

/** The `client_uuid` of an alert's case, by which the registers of this device know it. */
export const caseUuidOf = ({ secondary_case_client_uuid, secondary_case }: AlertView) =>
  secondary_case_client_uuid ?? secondary_case?.client_uuid

/** In the device's own terms: here an alert names its case by the `client_uuid`. */
const storedForm = (alert: AlertView) =>
  ({
    ...alert,
    // An alert that the server names no place for stays where it is.
    ...Object.fromEntries(PLACE_CODES.map((code) => [code, alert[code] || undefined])),
    // Counted whenever it is read.
    hours_since_creation: undefined,
    server_id: alert.id,
    secondary_screening_id: caseUuidOf(alert) ?? alert.secondary_screening_id,
  }) as unknown as CaseAlert

/** Keeps what the server has shown for work without a network. */
export const storeAlerts = (alerts: readonly AlertView[]) =>
  storeServerItems(STORES.ALERTS, '[alerts] not stored', alerts, (alert, stored) =>
    takeOver(stored, storedForm(alert)),
  )

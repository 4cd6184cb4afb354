import type { FollowupStatus } from '@/db/alertTypes'
import type {
  AlertComment,
  AlertEvidence,
  BreachReport,
  CommsNotice,
  TimelineEvent,
} from '@/records/caseFile'
import { blocksClosure } from '@/records/followupState'
import type { Account } from '../accounts'
import type { Database } from '../store/database'
import type { Change, Row } from '../store/table'
import { now } from '../times'
import type { ServerAlert } from './alerts'
import { flag, number, text, time, type FieldsOf, type ReceivedRecord } from './fields'

/* What officers do about an alert, a table for each kind. */

export const FOLLOWUP_FIELDS = {
  created_by_user_id: number,
  action_code: text,
  action_label: text,
  status: (value: unknown) => text(value) as FollowupStatus | null,
  due_at: time,
  started_at: time,
  completed_at: time,
  assigned_to_user_id: number,
  assigned_to_role: text,
  notes: text,
  evidence_ref: text,
  who_notification_reference: text,
  blocks_closure: flag,
  device_id: text,
  app_version: text,
  platform: text,
}

export interface ServerFollowup extends ReceivedRecord, FieldsOf<typeof FOLLOWUP_FIELDS> {
  alert_id: number
}

/** Belongs to an alert; what a device may send twice has a `client_uuid`. */
type OfAlert<T> = T & Row & { alert_id: number; client_uuid?: string; created_at: string }

export const responseTables = (database: Database) => ({
  followups: database.table<ServerFollowup>('alert_followups'),
  events: database.table<OfAlert<TimelineEvent & { id: number }>>('alert_events'),
  comments:
    database.table<OfAlert<AlertComment & { id: number; parent_id: number | null; visibility: string }>>(
      'alert_comments',
    ),
  evidence: database.table<OfAlert<AlertEvidence & { id: number }>>('alert_evidence'),
  breaches: database.table<OfAlert<BreachReport & { id: number }>>('alert_breaches'),
  notices: database.table<OfAlert<CommsNotice & { id: number }>>('alert_notices'),
})

/** The follow-ups that hold an alert open. */
export const blockersOf = (database: Database, alertId: number): ServerFollowup[] =>
  responseTables(database).followups.where('alert_id', alertId).filter(blocksClosure)

/** A line of the alert's history. */
export function eventChange(
  database: Database,
  alert: Pick<ServerAlert, 'id'>,
  actor: Pick<Account, 'full_name' | 'role_key'> | null,
  event: Partial<TimelineEvent>,
): Change {
  const { events } = responseTables(database)
  return events.change({
    severity: 'INFO',
    event_category: 'WORKFLOW',
    created_at: now(),
    actor_name: actor?.full_name ?? null,
    actor_role: actor?.role_key ?? null,
    ...event,
    alert_id: alert.id,
    id: events.newId(),
  } as OfAlert<TimelineEvent & { id: number }>)
}

/*
 * Adds follow-ups, comments, evidence, breach reports and the case outcome to an alert, and moves
 * follow-ups on. The handlers are wrapped by onAlert or onFollowup, which take the name of an
 * action and pass in the request with its body and records. A handler returns either a refusal or
 * a Done, which gathers the changes, the event and the data to answer with. New records are built
 * by `added`, follow-up steps by `move`.
 */
import type { Context } from 'hono'
import { isOwed } from '@/records/followupState'
import { invalid, refused } from '../answers'
import { FOLLOWUP_FIELDS, responseTables, type ServerFollowup } from '../domain/alertResponse'
import { alertWriter, closedAlready, type Asked, type Done } from '../domain/alertWriter'
import { emptyFields, flag, number, readFields, text } from '../domain/fields'
import type { Resource } from '../resource'
import type { Row, Table } from '../store/table'
import { now } from '../times'

/**
 * emptyFields and readFields both run over this table and the two below, so a key added here
 * appears in the stored value even when a request leaves it out.
 */
const OUTCOME_FIELDS = {
  case_classification: text,
  case_classification_reason: text,
  lab_status: text,
  lab_disease_code: text,
  lab_test_method: text,
  clinical_outcome: text,
  ph_action: text,
  outbreak_status: text,
  // Becomes a plain boolean: whatever flag does not read as 1 counts as false.
  ihr_notified: (value: unknown) => flag(value) === 1,
  ihr_reference: text,
  notes: text,
  source: text,
}

const EVIDENCE_FIELDS = {
  category: text,
  title: text,
  description: text,
  file_ref: text,
  file_mime: text,
  file_size_bytes: number,
  external_url: text,
  visibility: text,
  uploader_name: text,
}

const BREACH_FIELDS = {
  phase: text,
  target_hours: number,
  elapsed_hours: number,
  root_cause_category: text,
  root_cause_text: text,
  mitigation_plan: text,
  owner_level: text,
}

/** What comes out of a phone's queue must not undo it. */
const completedAlready = (c: Context) => refused(c, 409, 'This follow-up is completed already.')

/** Stores a record of the alert once for each `client_uuid`. */
function added<T extends Row & { client_uuid?: string }>(
  { c, alert, body }: Asked,
  table: Table<T>,
  fields: Omit<T, 'id' | 'alert_id' | 'client_uuid' | 'created_at'>,
  event?: Done['event'],
): Done | Response {
  const client_uuid = text(body.client_uuid)
  if (!client_uuid) return invalid(c, { client_uuid: ['The client_uuid is missing.'] })
  // A phone may send the same record again when it did not get the answer. The stored record is
  // returned then, without changes or event, so neither the row nor the log entry is doubled.
  const [known] = table.where('client_uuid', client_uuid)
  if (known) return { data: known }
  // The identifying values come after `fields` in the spread, so they win over anything of the
  // same name. The cast is needed because TypeScript cannot see that these parts make up a whole
  // T.
  const record = {
    ...fields,
    id: table.newId(),
    alert_id: alert.id,
    client_uuid,
    created_at: now(),
  } as unknown as T
  return { changes: [table.change(record)], event, data: record }
}

/** What officers add to an alert: actions, the outcome, comments, evidence and reasons for delay. */
export const alertAdditions: Resource = (api, { database }) => {
  const tables = responseTables(database)
  const { onAlert, onFollowup } = alertWriter(database)

  api.post(
    '/alerts/:id/followups',
    onAlert('alerts.followup.complete', (asked) => {
      // The order matters: the empty values come first, so that what was sent replaces them and
      // the rest is still present.
      const sent = { ...emptyFields(FOLLOWUP_FIELDS), ...readFields(FOLLOWUP_FIELDS, asked.body) }
      // One reading of the clock serves both times, so a new follow-up shows the same moment as
      // received and as updated.
      const at = now()
      return added(
        asked,
        tables.followups,
        {
          ...sent,
          status: sent.status ?? 'PENDING',
          record_version: 1,
          server_received_at: at,
          updated_at: at,
        },
        { event_code: 'FOLLOWUP_ADDED', summary: `Follow-up added — ${sent.action_label ?? ''}` },
      )
    }),
  )

  // Works on a copy, so the stored follow-up stays as it is until the returned change is carried
  // out. The event code is built from the new status, for example FOLLOWUP_IN_PROGRESS.
  function move(followup: ServerFollowup, changes: Partial<ServerFollowup>, summary: string): Done {
    const at = now()
    const moved: ServerFollowup = { ...followup, ...changes, updated_at: at }
    // Keeps an earlier start. A follow-up completed without ever being started gets the same
    // moment as its start and its completion.
    moved.started_at ??= at
    // Has to come after the new status is merged in, since isOwed judges the moved follow-up.
    // While it is still owed, a completion time left from before is cleared.
    moved.completed_at = isOwed(moved) ? null : at
    return {
      changes: [tables.followups.change(moved)],
      event: { event_code: `FOLLOWUP_${moved.status}`, summary: `${summary} — ${moved.action_label ?? ''}` },
      data: moved,
    }
  }

  api.patch(
    '/alert-followups/:id',
    onFollowup('alerts.followup.complete', ({ c, body }, followup) => {
      const status = text(body.status)
      if (status !== 'IN_PROGRESS' && status !== 'COMPLETED')
        return invalid(c, { status: ['A follow-up can be started or completed.'] })
      // Also catches a repeated COMPLETED: the second request gets a 409, and the first completion
      // time stands.
      if (followup.status === 'COMPLETED') return completedAlready(c)
      return move(followup, { status }, status === 'COMPLETED' ? 'Follow-up completed' : 'Follow-up started')
    }),
  )

  api.post(
    '/alert-followups/:id/resolve-blocker',
    onFollowup('alerts.blocker.resolve', ({ c, body }, followup) => {
      const status = text(body.resolution)
      const reason = text(body.reason)
      if (status !== 'COMPLETED' && status !== 'NOT_APPLICABLE')
        return invalid(c, { resolution: ['A blocker is completed or not applicable.'] })
      // A blocker holds up the closing of its alert, so clearing it this way demands a written
      // reason, unlike the ordinary completion above.
      if (!reason) return invalid(c, { reason: ['The reason is missing.'] })
      if (followup.status === 'COMPLETED') return completedAlready(c)
      // The reason goes on a new line below the existing notes. filter(Boolean) drops missing
      // notes, so the text does not begin with an empty line.
      const notes = [followup.notes, reason].filter(Boolean).join('\n')
      // Evidence named earlier is kept when this request names none.
      const evidence_ref = text(body.evidence_ref) ?? followup.evidence_ref
      return move(followup, { status, notes, evidence_ref }, 'Blocker resolved')
    }),
  )

  api.post(
    '/alerts/:id/case-outcome',
    onAlert('alerts.outcome.record', ({ c, alert, body }) => {
      // Officers correct the outcome of a closed alert on purpose; what a closing proposes comes too late.
      if (alert.status === 'CLOSED' && text(body.source) === 'WIZARD') return closedAlready(c)
      // The outcome is built in full from this request and is not merged with the one the alert
      // already has. A correction therefore has to send again the fields it means to keep.
      const case_outcome = { ...emptyFields(OUTCOME_FIELDS), ...readFields(OUTCOME_FIELDS, body) }
      const summary = `Case classified as ${case_outcome.case_classification ?? 'UNKNOWN'}`
      return {
        alert: { case_outcome },
        event: { event_code: 'CASE_OUTCOME_RECORDED', event_category: 'CLINICAL', summary },
        data: case_outcome,
      }
    }),
  )

  api.post(
    '/alerts/:id/comments',
    onAlert('alerts.comment', (asked) => {
      const { c, account, body } = asked
      const body_text = text(body.body)
      if (!body_text) return invalid(c, { body: ['The comment is empty.'] })
      // No event is passed, so a comment leaves none, unlike the other additions. The author comes
      // from the account and not from the body.
      return added(asked, tables.comments, {
        body_text,
        parent_id: number(body.parent_id),
        visibility: text(body.visibility) ?? 'INTERNAL',
        author_user_id: account.id,
        author_name: account.full_name,
      })
    }),
  )

  api.post(
    '/alerts/:id/evidence',
    onAlert('alerts.evidence.upload', (asked) => {
      const sent = { ...emptyFields(EVIDENCE_FIELDS), ...readFields(EVIDENCE_FIELDS, asked.body) }
      const summary = `Evidence attached — ${sent.title ?? ''}`
      // `sent` needs no additions of its own here: `added` supplies the ids and the creation time.
      return added(asked, tables.evidence, sent, { event_code: 'EVIDENCE_ADDED', summary })
    }),
  )

  api.post(
    '/alerts/:id/breach-report',
    onAlert('alerts.breach.log', (asked) => {
      const sent = { ...emptyFields(BREACH_FIELDS), ...readFields(BREACH_FIELDS, asked.body) }
      const summary = `Breach logged — ${sent.phase ?? ''}`
      // A breach starts as OPEN whatever the body says, because status is not among the fields
      // read and is set after them.
      return added(
        asked,
        tables.breaches,
        { ...sent, status: 'OPEN' },
        { event_code: 'BREACH_LOGGED', summary, severity: 'WARN' },
      )
    }),
  )
}

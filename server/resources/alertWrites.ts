/*
 * Takes an alert through its states and levels: acknowledging, closing, reopening, reassigning,
 * escalating and declaring a PHEIC. Handlers get the alert, account and body from onAlert and
 * return a refusal or a description of the step: the alert fields to change, an event and
 * sometimes further table changes. Closing depends on the follow-ups that blockersOf finds, and
 * acknowledging on who did it before. Escalation and declaration can add a notice row through
 * noticeTo.
 */
import { isNationalAdmin } from '@/access/roles'
import { accountsOf } from '../accounts'
import { invalid, refused } from '../answers'
import { blockersOf, responseTables } from '../domain/alertResponse'
import { alertsOf, alertView, type ServerAlert } from '../domain/alerts'
import { alertWriter, closedAlready } from '../domain/alertWriter'
import { flag, number, text } from '../domain/fields'
import type { Resource } from '../resource'
import type { Change } from '../store/table'
import { now } from '../times'

/**
 * Compared exactly, so 'national' in small letters is refused as an unknown level.
 */
const LEVELS = ['DISTRICT', 'PHEOC', 'NATIONAL']
const SHORTEST_OVERRIDE_REASON = 30

/** An alert's way from one state and level to the next. */
export const alertWrites: Resource = (api, { database }) => {
  const alerts = alertsOf(database)
  const tables = responseTables(database)
  const { onAlert } = alertWriter(database)

  api.patch(
    '/alerts/:id/acknowledge',
    onAlert('alerts.acknowledge', ({ c, alert, account }) => {
      if (alert.status === 'CLOSED') return closedAlready(c)
      // The same officer asking twice gets the alert as it stands, with no new time and no second
      // event. Anybody else gets a 409 naming the officer who was first, or 'another officer' when
      // no account is found.
      if (alert.status === 'ACKNOWLEDGED') {
        if (alert.acknowledged_by_user_id === account.id) return { data: alertView(database, alert) }
        const by = accountsOf(database).get(alert.acknowledged_by_user_id ?? 0)?.full_name
        return refused(c, 409, `Already acknowledged by ${by ?? 'another officer'}`)
      }
      return {
        alert: { status: 'ACKNOWLEDGED', acknowledged_at: now(), acknowledged_by_user_id: account.id },
        event: { event_code: 'ACKNOWLEDGED', summary: 'Alert acknowledged' },
      }
    }),
  )

  api.patch(
    '/alerts/:id/close',
    onAlert('alerts.close', ({ c, alert, account, body }) => {
      if (alert.status === 'CLOSED') return closedAlready(c)
      const close_category = text(body.close_category)
      const merged_into_alert_id = number(body.merged_into_alert_id)
      // Closing as a duplicate needs an existing alert to point to, otherwise the link would lead
      // nowhere. A missing id is looked up as 0.
      if (close_category === 'DUPLICATE' && !alerts.get(merged_into_alert_id ?? 0))
        return invalid(c, { merged_into_alert_id: ['Name the alert that this one repeats.'] })

      const blockers = blockersOf(database, alert.id)
      const reason = text(body.override_reason) ?? ''
      // All three conditions must hold: the flag, a national administrator and a reason of at
      // least 30 characters. Spaces around the reason do not count, so 25 letters padded to 40 are
      // too short.
      const isOverridden =
        flag(body.override_blocking_followups) === 1 &&
        isNationalAdmin(account) &&
        reason.trim().length >= SHORTEST_OVERRIDE_REASON
      // The override matters just when something blocks. Without blockers the alert closes
      // whatever the flag or the reason says.
      if (blockers.length && !isOverridden) {
        // The answer is put together here so that `error` can carry a code and the blocking
        // follow-ups, which lets a client list what is left to do.
        const message = 'The alert cannot be closed while follow-ups are open.'
        const error = { code: 'BLOCKS_CLOSURE', message, blockers }
        return c.json({ success: false, message, data: null, error }, 409)
      }
      // The event depends on the blockers and not on the flag. An override asked for without need
      // is logged as an ordinary closing, so CRITICAL marks the alerts really closed over open
      // follow-ups.
      return {
        alert: {
          status: 'CLOSED',
          closed_at: now(),
          close_category,
          close_reason_text: text(body.close_note),
          merged_into_alert_id,
        },
        event: blockers.length
          ? {
              event_code: 'CLOSED_WITH_OVERRIDE',
              summary: `Closed over open follow-ups — ${reason}`,
              severity: 'CRITICAL',
            }
          : { event_code: 'CLOSED', summary: `Alert closed (${close_category ?? 'note'})` },
      }
    }),
  )

  api.post(
    '/alerts/:id/reopen',
    onAlert('alerts.reopen', ({ c, alert, body }) => {
      if (alert.status !== 'CLOSED') return refused(c, 409, 'Only closed alerts can be reopened.')
      // A reopened alert comes back as acknowledged, whatever its status was before closing, so
      // nobody has to acknowledge it again. A missing count starts from 0: the first reopening
      // gives 1, the next 2.
      return {
        alert: { status: 'ACKNOWLEDGED', closed_at: null, reopen_count: (alert.reopen_count ?? 0) + 1 },
        event: {
          event_code: 'ALERT_REOPENED',
          summary: `Alert reopened — ${text(body.reason) ?? 'no reason given'}`,
          severity: 'WARN',
        },
      }
    }),
  )

  api.post(
    '/alerts/:id/reassign',
    onAlert('alerts.reassign', ({ c, body }) => {
      // A missing, an unknown and an inactive owner end in the same answer, so an alert is not
      // handed to somebody who cannot act on it.
      const owner = accountsOf(database).get(number(body.owner_user_id) ?? 0)
      if (!owner?.is_active) return invalid(c, { owner_user_id: ['No active account has this user id.'] })
      return {
        alert: { current_owner_user_id: owner.id, current_owner_level: text(body.level) },
        event: { event_code: 'REASSIGNED', summary: `Reassigned to ${owner.full_name}` },
      }
    }),
  )

  /** Tells the people of a level; the stand-in only notes that it would. */
  const noticeTo = (alert: ServerAlert, level: string, template_code: string): Change =>
    tables.notices.change({
      id: tables.notices.newId(),
      alert_id: alert.id,
      template_code,
      recipient_email: `${level.toLowerCase()}@example.org`,
      status: 'SENT',
      sent_at: now(),
      error_detail: null,
      created_at: now(),
    })

  api.post(
    '/alerts/:id/escalate',
    onAlert('alerts.escalate', ({ c, alert, body }) => {
      const level = text(body.to_level) ?? ''
      // The state is checked before the level, so a closed alert is reported as closed even when
      // the level is wrong too.
      if (alert.status === 'CLOSED') return closedAlready(c)
      if (!LEVELS.includes(level)) return invalid(c, { to_level: ['There is no such level.'] })
      // The alert is routed to the new level in either case; the notice is added when notify is
      // set, and otherwise the list of further changes is empty.
      return {
        alert: { routed_to_level: level },
        event: { event_code: 'ESCALATED', summary: `Escalated → ${level}`, severity: 'WARN' },
        changes: flag(body.notify) ? [noticeTo(alert, level, 'ALERT_ESCALATED')] : [],
      }
    }),
  )

  // Unlike an escalation, a declaration has a fixed level and adds its notice without being asked
  // to. A missing reason does not stop it; the event then says that none was given.
  api.post(
    '/alerts/:id/pheic-declare',
    onAlert('alerts.pheic.declare', ({ alert, body }) => ({
      alert: { routed_to_level: 'NATIONAL', pheic_declared_at: now() },
      event: {
        event_code: 'PHEIC_DECLARED',
        summary: `PHEIC declared — ${text(body.reason) ?? 'no reason given'}`,
        severity: 'CRITICAL',
      },
      changes: [noticeTo(alert, 'NATIONAL', 'PHEIC_DECLARED')],
    })),
  )
}

import type { Context } from 'hono'
import { canActOnRoutedAlert, type Permission } from '@/access/permissions'
import type { TimelineEvent } from '@/records/caseFile'
import { accountsOf, type Account } from '../accounts'
import { accepted, bodyOf, refused } from '../answers'
import type { Database } from '../store/database'
import type { Change } from '../store/table'
import { now } from '../times'
import { eventChange, responseTables, type ServerFollowup } from './alertResponse'
import { alertsOf, alertView, type ServerAlert } from './alerts'
import type { Body } from './fields'
import { scopeOf } from './scope'

export interface Asked {
  c: Context
  alert: ServerAlert
  account: Account
  body: Body
}
/** What a write changes and answers; without `data` it answers the alert. */
export interface Done {
  alert?: Partial<ServerAlert>
  event?: Partial<TimelineEvent>
  changes?: Change[]
  data?: object
}
type Work = (asked: Asked) => Done | Response

export const closedAlready = (c: Context) => refused(c, 409, 'Alert already closed.')

/** Everybody who has the permission helps, at whatever level the alert is worked. */
const HELPING: readonly Permission[] = [
  'alerts.comment',
  'alerts.evidence.upload',
  'alerts.followup.complete',
  'alerts.blocker.resolve',
]

/** Carries out writes on alerts for the officers who may make them. */
export function alertWriter(database: Database) {
  const alerts = alertsOf(database)
  const tables = responseTables(database)

  function carryOut(permission: Permission, work: Work, asked: Omit<Asked, 'account'>): Response {
    const { c, alert, body } = asked
    const actor = body.actor_user_id ?? body.user_id ?? body.created_by_user_id ?? c.req.query('user_id')
    const account = accountsOf(database).get(Number(actor))
    if (!account?.is_active) return refused(c, 401, 'No active account has this user id.')
    if (!scopeOf(account)(alert)) return refused(c, 404, 'There is no such alert.')
    if (!canActOnRoutedAlert(permission, account, HELPING.includes(permission) ? null : alert))
      return refused(c, 403, `Your role may not do this at ${alert.routed_to_level ?? 'this'} level.`)

    const done = work({ ...asked, account })
    if (done instanceof Response) return done
    const changed: ServerAlert = {
      ...alert,
      ...done.alert,
      record_version: alert.record_version + 1,
      updated_at: now(),
    }
    const data = done.data ?? alertView(database, changed)
    database.write(
      ...(done.alert ? [alerts.change(changed)] : []),
      ...(done.event ? [eventChange(database, alert, account, done.event)] : []),
      ...(done.changes ?? []),
    )
    return accepted(c, data)
  }

  const onAlert = (permission: Permission, work: Work) => async (c: Context) => {
    const body = await bodyOf(c)
    const alert = alerts.get(Number(c.req.param('id')))
    return alert ? carryOut(permission, work, { c, alert, body }) : refused(c, 404, 'There is no such alert.')
  }

  const onFollowup =
    (permission: Permission, work: (asked: Asked, followup: ServerFollowup) => Done | Response) =>
    async (c: Context) => {
      const body = await bodyOf(c)
      const followup = tables.followups.get(Number(c.req.param('id')))
      const alert = followup && alerts.get(followup.alert_id)
      return alert
        ? carryOut(permission, (asked) => work(asked, followup), { c, alert, body })
        : refused(c, 404, 'There is no such follow-up.')
    }

  return { onAlert, onFollowup }
}

import { accepted, bodyOf, invalid, refused } from '../answers'
import { alertsOf, storeAlert } from '../domain/alerts'
import { flag, number, storeReceived, text, time, type FieldsOf, type ReceivedRecord } from '../domain/fields'
import type { Resource } from '../resource'

const FOLLOWUP_FIELDS = {
  created_by_user_id: number,
  action_code: text,
  action_label: text,
  status: text,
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

interface AlertFollowup extends ReceivedRecord, FieldsOf<typeof FOLLOWUP_FIELDS> {
  alert_id: number
}

export const alerts: Resource = (api, { database }) => {
  api.post('/alerts', async (c) => {
    const body = await bodyOf(c)
    const missing = ['client_uuid', 'alert_code'].filter((name) => !text(body[name]))
    if (missing.length)
      return invalid(c, Object.fromEntries(missing.map((name) => [name, [`The ${name} is missing.`]])))
    const alert = storeAlert(database, body)
    if (!alert) return invalid(c, { secondary_screening_id: ['The case of this alert is not known.'] })
    const { id, client_uuid, status, record_version } = alert
    return accepted(c, { id, client_uuid, status, record_version }, 'Alert stored.')
  })

  api.post('/alerts/:id/followups', async (c) => {
    const body = await bodyOf(c)
    const alert = alertsOf(database).get(Number(c.req.param('id')))
    if (!alert) return refused(c, 404, 'There is no such alert.')
    if (!text(body.client_uuid)) return invalid(c, { client_uuid: ['The client_uuid is missing.'] })
    const followups = database.table<AlertFollowup>('alert_followups')
    const { id, client_uuid, status } = storeReceived(database, followups, FOLLOWUP_FIELDS, body, {
      alert_id: alert.id,
    })
    return accepted(c, { id, client_uuid, status }, 'Follow-up stored.')
  })
}

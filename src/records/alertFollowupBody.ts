import { APP_CONFIG } from '@/core/appConfig'
import { isFlagSet } from '@/core/text'
import type { StoredFollowup } from '@/db/alertTypes'

/** The one wire form of an alert's follow-up; the alert itself is named by the address. */
export const buildAlertFollowupBody = (followup: StoredFollowup, userId: number | null | undefined) => ({
  client_uuid: followup.client_uuid,
  created_by_user_id: followup.created_by_user_id || userId,
  action_code: followup.action_code,
  action_label: followup.action_label,
  status: followup.status || 'PENDING',
  due_at: followup.due_at || null,
  started_at: followup.started_at || null,
  completed_at: followup.completed_at || null,
  assigned_to_user_id: followup.assigned_to_user_id || null,
  assigned_to_role: followup.assigned_to_role || null,
  notes: followup.notes || null,
  evidence_ref: followup.evidence_ref || null,
  who_notification_reference: followup.who_notification_reference || null,
  blocks_closure: isFlagSet(followup.blocks_closure) ? 1 : 0,
  device_id: followup.device_id,
  app_version: followup.app_version || APP_CONFIG.VERSION,
  platform: followup.platform || 'ANDROID',
})

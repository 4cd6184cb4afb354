import { APP_CONFIG } from '@/core/appConfig'
import { nowTimestamp } from '@/core/recordTime'
import type { SecondaryCase } from '@/db/recordTypes'
import { isName } from './casesOfReferral'

/**
 * What opens a case on the server. It is placed by names: those of its referral, of which the server knows its own
 * ones alone, and of the screening, which it always knows. A number that this device remembers may be a stranger's.
 */
export const buildCaseHeaderBody = (record: SecondaryCase, openedBy: number) => ({
  client_uuid: record.client_uuid,
  reference_data_version: record.reference_data_version || APP_CONFIG.REFERENCE_DATA_VER,
  notification_id: isName(record.notification_id) ? record.notification_id : null,
  primary_screening_id: record.primary_screening_id,
  opened_by_user_id: openedBy,
  opened_at: record.opened_at || nowTimestamp(),
  opened_timezone: record.opened_timezone || null,
  device_id: record.device_id || 'unknown',
  app_version: record.app_version || APP_CONFIG.VERSION,
  platform: record.platform || 'ANDROID',
  traveler_gender: record.traveler_gender || 'UNKNOWN',
  record_version: record.record_version || 1,
})

import { APP_CONFIG } from '@/core/appConfig'
import { nowTimestamp } from '@/core/recordTime'
import type { PrimaryScreening, ReferralNotification, SecondaryCase } from '@/db/recordTypes'
import { serverIdOf } from '@/db/serverCopy'

export interface CaseOrigin {
  openedBy: number
  /** The case's referral and screening as stored on this device, when they are. */
  referral: ReferralNotification | null
  screening: PrimaryScreening | null
}

/**
 * What opens a case on the server. The server never sees a referral that a device made, only the one it
 * made itself, so its own numbers go before the device's names.
 */
export const buildCaseHeaderBody = (
  record: SecondaryCase,
  { openedBy, referral, screening }: CaseOrigin,
) => ({
  client_uuid: record.client_uuid,
  reference_data_version: record.reference_data_version || APP_CONFIG.REFERENCE_DATA_VER,
  notification_id: serverIdOf(referral) ?? referral?.client_uuid ?? record.notification_id,
  primary_screening_id: serverIdOf(screening) ?? screening?.client_uuid ?? record.primary_screening_id,
  opened_by_user_id: openedBy,
  opened_at: record.opened_at || nowTimestamp(),
  opened_timezone: record.opened_timezone || null,
  device_id: record.device_id || 'unknown',
  app_version: record.app_version || APP_CONFIG.VERSION,
  platform: record.platform || 'ANDROID',
  traveler_gender: record.traveler_gender || 'UNKNOWN',
  record_version: record.record_version || 1,
})

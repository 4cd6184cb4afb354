/*
 * Builds the common fields of a new record from its creator, the device and the application's
 * settings. Such a record starts at version 1, unsynced and without a server id; a creator field
 * that is absent becomes null.
 */
import { APP_CONFIG } from '@/core/appConfig'
import { newUuid } from '@/core/ids'
import { nowTimestamp } from '@/core/recordTime'
import { detectPlatform, getDeviceId } from './device'
import type { RecordEnvelope, ScopeCodes } from './recordTypes'

/**
 * Freezing is shallow, so the labels are frozen separately.
 */
export const SYNC_STATUS = Object.freeze({
  UNSYNCED: 'UNSYNCED',
  SYNCED: 'SYNCED',
  FAILED: 'FAILED',
  LABELS: Object.freeze({ UNSYNCED: 'Pending', SYNCED: 'Uploaded', FAILED: 'Queued' }),
} as const)

export interface RecordCreator extends Partial<ScopeCodes> {
  id?: number | null
  role_key?: string | null
}

/** What every record made on this device starts from; `extra` fields are laid over it. */
export function makeRecordEnvelope<Extra extends object = Record<never, never>>(
  user: RecordCreator | null | undefined,
  extra?: Extra,
): Omit<RecordEnvelope, keyof Extra> & Extra {
  // Read once, so that both timestamps of a new record are equal.
  const now = nowTimestamp()
  const envelope: RecordEnvelope = {
    client_uuid: newUuid(),
    server_id: null,
    server_received_at: null,
    idempotency_key: null,
    reference_data_version: APP_CONFIG.REFERENCE_DATA_VER,
    country_code: user?.country_code ?? null,
    province_code: user?.province_code ?? null,
    pheoc_code: user?.pheoc_code ?? null,
    district_code: user?.district_code ?? null,
    poe_code: user?.poe_code ?? null,
    created_by_user_id: user?.id ?? null,
    created_by_role: user?.role_key ?? null,
    device_id: getDeviceId(),
    app_version: APP_CONFIG.VERSION,
    platform: detectPlatform(),
    sync_status: SYNC_STATUS.UNSYNCED,
    synced_at: null,
    sync_attempt_count: 0,
    last_sync_error: null,
    sync_note: null,
    record_version: 1,
    created_at: now,
    updated_at: now,
  }
  // Laid over last, so `extra` wins. A key present with the value undefined also replaces the
  // default.
  return { ...envelope, ...extra } as unknown as Omit<RecordEnvelope, keyof Extra> & Extra
}

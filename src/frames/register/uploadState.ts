import type { SyncFields, SyncStatus } from '@/db/recordTypes'
import { serverIdOf } from '@/db/serverCopy'

/** What uploads change in a row. */
export interface UploadState {
  id: number | string | null
  sync_status: SyncStatus
  synced_at: string | null
  sync_attempt_count: number
  last_sync_error: string | null
  record_version: number
}

export const uploadStateOf = (record: SyncFields): UploadState => ({
  id: serverIdOf(record),
  sync_status: record.sync_status || 'UNSYNCED',
  synced_at: record.synced_at ?? null,
  sync_attempt_count: record.sync_attempt_count ?? 0,
  last_sync_error: record.last_sync_error ?? null,
  record_version: record.record_version || 1,
})

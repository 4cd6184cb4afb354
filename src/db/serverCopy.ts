import { nowTimestamp } from '@/core/recordTime'
import type { SyncFields } from './recordTypes'

/**
 * Marks a copy of what the server holds as synchronised and up to date. Without the second half the
 * sync engine would send half-empty copies back over other officers' work.
 */
export function asServerCopy<T extends Partial<SyncFields>>(record: T) {
  const version = Number(record.record_version) || 1
  return {
    ...record,
    sync_status: 'SYNCED' as const,
    synced_at: nowTimestamp(),
    record_version: version,
    last_synced_record_version: version,
  }
}

/** The server's id of a record, or null while it has none. */
export function serverIdOf(
  record: (Pick<SyncFields, 'id' | 'server_id'> & { client_uuid?: string }) | null | undefined,
): number | string | null {
  const id = record?.id || record?.server_id || null
  return id === record?.client_uuid ? null : id
}

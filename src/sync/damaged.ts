import type { SyncFields } from '@/db/recordTypes'

export const DAMAGED_ATTEMPT_THRESHOLD = 4

/** A record that keeps failing to upload: it leaves the lists and waits until the officer has decided about it. */
export const isDamaged = (record: Pick<SyncFields, 'sync_status' | 'sync_attempt_count'>): boolean =>
  record.sync_status === 'FAILED' && (record.sync_attempt_count ?? 0) >= DAMAGED_ATTEMPT_THRESHOLD

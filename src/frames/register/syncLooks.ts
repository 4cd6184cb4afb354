import type { SyncStatus } from '@/db/recordTypes'
import type { IconName } from '@/ui/icons'
import type { Tone } from '@/ui/tone'

/* How the state of a record's upload looks in the registers; each has its own words for it. */

export const SYNC_TONES: Readonly<Record<SyncStatus, Tone>> = Object.freeze({
  SYNCED: 'ok',
  UNSYNCED: 'warning',
  FAILED: 'critical',
})

export const SYNC_ICONS: Readonly<Record<SyncStatus, IconName>> = Object.freeze({
  SYNCED: 'uploaded',
  UNSYNCED: 'upload',
  FAILED: 'upload',
})

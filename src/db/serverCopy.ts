import { nowTimestamp } from '@/core/recordTime'
import { getDeviceId } from './device'
import { isSame, merge } from './merge'
import type { SyncFields } from './recordTypes'
import { versionOf } from './recordVersion'

/*
 * What the server is known to hold of a record, and whether this device has more. Where both have changed the same,
 * each kind of record has a rule of its own: "Whose entry holds" in the README lists them.
 *
 * A record's life:
 * - An edit raises `record_version`, and so does the mark of an attempt or a failure. Something of the record has yet to
 *   go out while that is above `last_synced_record_version`, or while it is not marked as synchronised.
 * - An edit of a case or an account puts into `base` what the server held until then, unless one is there already.
 * - An attempt reads a case first, lays that under what was changed here and makes it the new `base`. What goes out then
 *   is kept as `sent`: should the answer get lost, the next look shows what of it has arrived.
 * - A success makes the version that went out `last_synced_record_version`, and `server_version` where the server tells
 *   none of its own; `base` and `sent` go.
 *   Where it was edited meanwhile, what has arrived becomes the `base`.
 * - A refusal, or no answer, leaves the others as they are.
 * - The server's news become the record where nothing waits here, and `server_version` is theirs. Otherwise they go under
 *   what was changed, and into `base`.
 */

/**
 * Whether this device holds something of a record that the server has not got. A record that is marked as
 * synchronised, but not at which version, was left so by an older build: one that was made here may have been
 * edited since and goes out again, one from elsewhere is a copy of the server's and never does.
 */
export function hasUnsentWork(record: SyncFields & { device_id?: string | null }): boolean {
  const { sync_status, device_id, last_synced_record_version: sentVersion } = record
  if (sync_status !== 'SYNCED') return true
  const isFromElsewhere = Boolean(device_id) && device_id !== getDeviceId()
  return (sentVersion ?? (isFromElsewhere ? Infinity : 0)) < (record.record_version ?? 0)
}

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
    server_version: version,
    base: undefined,
    sent: undefined,
  }
}

/** How the upload stands is this device's own knowledge; the key never changes. */
const OWN_FIELDS: readonly string[] = [
  'client_uuid',
  'sync_status',
  'synced_at',
  'sync_attempt_count',
  'last_sync_attempt_at',
  'last_sync_error',
  'sync_retryable',
  '_4xx_streak',
  'record_version',
  'last_synced_record_version',
  'server_version',
  'base',
  'sent',
]

/** What the server is known to hold of a record; null where it has never had it. */
export function baseOf(stored: SyncFields): object | null {
  if (hasUnsentWork(stored)) return stored.base ?? null
  const { base: _base, ...held } = stored
  return held
}

/**
 * What a stored record becomes when the server answers it. The answer is laid under what was changed here and is
 * still to be sent; what it leaves out (`undefined`) stays. A record without a base was made here: all of it is to be
 * sent. The stored record itself comes back where nothing is to be written.
 */
export function takeOver<T extends SyncFields>(stored: T | null | undefined, answer: Partial<T>): T {
  if (!stored) return asServerCopy(answer) as T
  const isUnsent = hasUnsentWork(stored)
  const known = (isUnsent ? stored.base : stored) as Partial<T> | null | undefined
  if (!known) return stored
  const version = Number(answer.record_version) || 0
  // Asked for before this device's last upload, it tells of an older state.
  if (version && version < (stored.server_version ?? 0)) return stored
  const said = Object.fromEntries(
    Object.entries(answer).filter(([field, value]) => value !== undefined && !OWN_FIELDS.includes(field)),
  ) as Partial<T>
  const isNews = Object.keys(said).some((field) => !isSame(known[field as keyof T], said[field as keyof T]))
  const isKnownVersion = !version || version === stored.server_version
  if (!isNews && isKnownVersion) return stored
  const server_version = version || stored.server_version
  if (isUnsent)
    return { ...merge(known, stored, { ...stored, ...said }), base: { ...known, ...said }, server_version }
  return {
    ...asServerCopy({
      ...stored,
      ...said,
      last_sync_error: null,
      // This device counts its own marks too; going back would let an older form save over this state.
      record_version: Math.max(versionOf(stored), version),
    }),
    server_version,
  }
}

/** The server's id of a record, or null while it has none. */
export function serverIdOf(
  record: (Pick<SyncFields, 'id' | 'server_id'> & { client_uuid?: string }) | null | undefined,
): number | string | null {
  const id = record?.id || record?.server_id || null
  return id === record?.client_uuid ? null : id
}

import { messageOf } from '@/core/errors'
import { parseRecordTime } from '@/core/recordTime'
import { sameCountry } from '@/access/countryNames'
import { readSignedInUser } from '@/access/session'
import { noteInTransaction } from '@/db/noteInTransaction'
import { plainCopy } from '@/db/operations'
import type { SyncFields, SyncStatus } from '@/db/recordTypes'
import { nextVersion, versionOf } from '@/db/recordVersion'
import { STORE_KEY_PATHS, type StoreRecord } from '@/db/schema'
import { hasUnsentWork, serverIdOf } from '@/db/serverCopy'
import { emitSyncEvent } from './events'
import { serverClock, serverNow } from './serverTime'

/** Stores whose records the uploaders follow. */
export type SyncedStore =
  | 'primary_screenings'
  | 'notifications'
  | 'secondary_screenings'
  | 'alerts'
  | 'alert_followups'
  | 'aggregated_submissions'
  | 'poe_notification_contacts'
  | 'traced_contacts'
  | 'users_local'

export type PatchOutcome<T> =
  | { ok: true; record: T; aborted?: undefined }
  | {
      ok?: undefined
      aborted:
        'no-record' | 'concurrent-edit' | 'patcher-throw' | 'patcher-key-changed' | 'put-throw' | 'get-error'
      current?: T
      err?: string
    }

/**
 * Changes one record as it is stored now, in one transaction. With `expectedVersion` a record that
 * has been edited since is left alone.
 */
export async function patchRecord<S extends SyncedStore>(
  store: S,
  key: string,
  expectedVersion: number | null,
  change: (stored: StoreRecord<S>) => StoreRecord<S> | null | undefined,
): Promise<PatchOutcome<StoreRecord<S>>> {
  return noteInTransaction([store], `tx aborted on ${store}`, async (transaction) => {
    let stored: StoreRecord<S> | undefined
    try {
      stored = await transaction.get(store, key)
    } catch (error) {
      return { aborted: 'get-error', err: messageOf(error) }
    }
    if (!stored) return { aborted: 'no-record' }
    if (expectedVersion !== null && (stored.record_version ?? 0) > expectedVersion)
      return { aborted: 'concurrent-edit', current: stored }

    let next: StoreRecord<S> | null | undefined
    try {
      next = change(stored)
    } catch (error) {
      return { aborted: 'patcher-throw', err: messageOf(error) }
    }
    if (next === stored) return { ok: true, record: stored }
    const keyPath = STORE_KEY_PATHS[store] as keyof StoreRecord<S>
    if (!next || next[keyPath] !== stored[keyPath]) return { aborted: 'patcher-key-changed' }
    const record = plainCopy(next)
    try {
      transaction.put(store, record)
    } catch (error) {
      return { aborted: 'put-throw', err: messageOf(error) }
    }
    return { ok: true, record }
  })
}

/**
 * The mark before a request. Gives the record to send, or null when it was edited or deleted meanwhile, or has arrived
 * by another upload.
 */
export async function markAttempting<S extends SyncedStore>(
  store: S,
  selected: StoreRecord<S>,
): Promise<StoreRecord<S> | null> {
  const now = serverNow()
  const outcome = await patchRecord(store, selected.client_uuid, versionOf(selected), (stored) => {
    const isSentAgain = isUpToDate(stored)
    if (isSentAgain && !isUpToDate(selected)) return null
    const record_version = nextVersion(stored)
    return {
      ...stored,
      sync_attempt_count: (stored.sync_attempt_count ?? 0) + 1,
      // An attempt that somebody wanted during a wait doesn't begin the wait anew.
      last_sync_attempt_at: inBackoff(stored) ? stored.last_sync_attempt_at : now,
      last_sync_error: null,
      record_version,
      // Nothing of it has changed here: whatever the server holds now is newer.
      ...(isSentAgain && serverIdOf(stored) && { last_synced_record_version: record_version }),
      updated_at: now,
    }
  })
  if (outcome.ok) return outcome.record
  emitSyncEvent('mark-attempting-aborted', {
    store,
    client_uuid: selected.client_uuid,
    reason: outcome.aborted,
  })
  return null
}

/**
 * The mark after the server accepted what was sent. A record edited meanwhile stays to be sent
 * again, and nothing of the edit is lost: what was sent is its `base` now. Gives the record as it is stored now.
 */
export async function markSynced<S extends SyncedStore>(
  store: S,
  sent: StoreRecord<S>,
  { base, server_version = versionOf(sent), ...extra }: Partial<StoreRecord<S>> = {},
): Promise<StoreRecord<S> | null> {
  const now = serverNow()
  const sentVersion = versionOf(sent)
  const outcome = await patchRecord(store, sent.client_uuid, null, (stored) => {
    // Another uploader may have sent a later state first.
    if (isUpToDate(stored) && versionOf(stored) > sentVersion) return { ...stored, ...extra }
    // A record that is saved anew starts again at version 1.
    const editedMeanwhile = versionOf(stored) !== sentVersion
    return {
      ...stored,
      ...extra,
      base: editedMeanwhile ? base : undefined,
      // Another tab may have sent more since, and wait for its answer.
      sent: editedMeanwhile ? stored.sent : undefined,
      sync_status: editedMeanwhile ? 'UNSYNCED' : 'SYNCED',
      // Without a value the field is not stored.
      sync_retryable: editedMeanwhile || undefined,
      last_sync_error: null,
      _4xx_streak: 0,
      last_synced_record_version: sentVersion,
      server_version,
      record_version: versionOf(stored),
      synced_at: now,
      updated_at: now,
    }
  })
  if (outcome.aborted)
    emitSyncEvent('mark-synced-aborted', { store, client_uuid: sent.client_uuid, reason: outcome.aborted })
  return outcome.ok ? outcome.record : null
}

/**
 * The mark after a failure. A record that another uploader has brought up to date keeps its success, and
 * one that can't be sent yet is not written again for the same reason: an attempt clears the error. `leftAs`
 * takes one that nobody has changed since out of the queue.
 */
export async function markFailed<S extends SyncedStore>(
  store: S,
  record: StoreRecord<S>,
  message: string | null | undefined,
  {
    is4xx = false,
    leftAs = 'UNSYNCED',
    ...extra
  }: { is4xx?: boolean; leftAs?: SyncStatus } & Partial<Pick<SyncFields, 'id' | 'server_id'>> = {},
): Promise<void> {
  const now = serverNow()
  const last_sync_error = String(message || 'unknown').slice(0, 500)
  await patchRecord(store, record.client_uuid, null, (stored) => {
    const isNoted = stored.sync_status === 'UNSYNCED' && stored.last_sync_error === last_sync_error
    if (isUpToDate(stored) || (isNoted && !is4xx)) return stored
    return {
      ...stored,
      ...extra,
      sync_status: versionOf(stored) === versionOf(record) ? leftAs : 'UNSYNCED',
      last_sync_error,
      sync_retryable: true,
      _4xx_streak: (stored._4xx_streak ?? 0) + (is4xx ? 1 : 0),
      record_version: nextVersion(stored),
      updated_at: now,
    }
  })
}

/** The server's answer was laid over a record: one change more, and nothing of it left to send. */
export function answered<T extends SyncFields>(stored: T): T {
  const now = serverNow()
  const record_version = nextVersion(stored)
  return {
    ...stored,
    base: undefined,
    sent: undefined,
    sync_status: 'SYNCED',
    synced_at: now,
    last_sync_error: null,
    sync_retryable: undefined,
    record_version,
    last_synced_record_version: record_version,
    updated_at: now,
  }
}

/** A record put back into the queue: sent at once, whatever happened to it before. */
export const startedAfresh = <T extends SyncFields>(stored: T): T => ({
  ...stored,
  sync_retryable: true,
  sync_attempt_count: 0,
  last_sync_attempt_at: null,
  last_sync_error: null,
  record_version: nextVersion(stored),
  updated_at: serverNow(),
})

/** Whether the server has all that this device holds of a record. */
export const isUpToDate = (record: SyncFields): boolean => !hasUnsentWork(record)

const BACKOFF_LADDER = [1000, 2000, 4000, 8000, 16_000, 32_000, 60_000] as const
const CLIENT_ERROR_WAIT_MS = 180_000

/** Whether a record's last attempt is too recent to try again. */
export function inBackoff(record: SyncFields, now = serverClock()): boolean {
  const last = parseRecordTime(record.last_sync_attempt_at)
  if (!last) return false
  const step = Math.min(Math.max(record.sync_attempt_count ?? 0, 0), BACKOFF_LADDER.length - 1)
  const wait = (record._4xx_streak ?? 0) >= 1 ? CLIENT_ERROR_WAIT_MS : BACKOFF_LADDER[step]!
  const elapsed = now - last.getTime()
  // An attempt in the future was made before the clock was put right; waiting for it could take years.
  return elapsed >= 0 && elapsed < wait
}

/** Whether the signed-in user may upload a record; nobody signed in, nothing goes out. */
export function inTenantScope(record: { country_code?: unknown }): boolean {
  const user = readSignedInUser()
  if (!user.id) return false
  return !user.country_code || !record.country_code || sameCountry(user.country_code, record.country_code)
}

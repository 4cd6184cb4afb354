import { messageOf } from '@/core/errors'
import { dbGet } from '@/db/operations'
import type { SyncStatus } from '@/db/recordTypes'
import type { StoreRecord } from '@/db/schema'
import { hasUnsentWork, serverIdOf } from '@/db/serverCopy'
import { syncLog } from './events'
import { markAttempting, markFailed, markSynced, type SyncedStore } from './recordState'
import { inTurn } from './turns'
import { isLasting, leftAfter, type UploadOutcome } from './uploadOutcome'

/* The road of every record that goes to the server in one request. */

export type TransmissionOutcome<S extends SyncedStore = SyncedStore> =
  | (UploadOutcome & {
      /** The record as it was stored after its upload. */
      record?: StoreRecord<S> | null
    })
  /** It can't be sent as it is, or somebody was writing to it. `isWaiting` for another record that goes first. */
  | { kind: 'unsent'; why: string; isWaiting?: boolean }

export interface Transmission<S extends SyncedStore> {
  /** Why the record can't be sent as it is: as it is noted on the record, and as whoever sends it is told. */
  objection?: (stored: StoreRecord<S>) => Objection | null | Promise<Objection | null>
  send: (sent: StoreRecord<S>) => Promise<UploadOutcome>
  /** What a record becomes that the server refuses. */
  refusedAs?: SyncStatus
  /** The record, for whoever has just read it. */
  read?: StoreRecord<S>
}
export interface Objection {
  noted: string
  why?: string
  isWaiting?: boolean
}

export const FIELDS_MISSING: Objection = {
  noted: 'Pre-flight: required fields missing',
  why: 'Pre-flight validation failed',
}

async function transmit<S extends SyncedStore>(
  store: S,
  clientUuid: string,
  transmission: Transmission<S>,
): Promise<TransmissionOutcome<S>> {
  const { objection, send, refusedAs, read } = transmission
  const stored = read ?? (await dbGet(store, clientUuid))
  if (!stored || stored.deleted_at) return { kind: 'unsent', why: 'The record is no longer on this device' }
  const known = serverIdOf(stored)
  if (known && !hasUnsentWork(stored)) return { kind: 'stored', id: known }
  const objected = await objection?.(stored)
  if (objected) {
    const { noted, why = noted, isWaiting } = objected
    await markFailed(store, stored, noted)
    return { kind: 'unsent', why, isWaiting }
  }
  const sent = await markAttempting(store, stored)
  // What was read may have changed since.
  if (!sent && read) return transmit(store, clientUuid, { ...transmission, read: undefined })
  if (!sent) return { kind: 'unsent', why: 'The record was edited meanwhile' }
  const outcome = await send(sent)
  return { ...outcome, record: await settle(store, sent, outcome, refusedAs) }
}

/** Marks on a record what became of its upload; gives it as it is stored then, when it has arrived. */
export async function settle<S extends SyncedStore>(
  store: S,
  sent: StoreRecord<S>,
  outcome: UploadOutcome,
  refusedAs?: SyncStatus,
): Promise<StoreRecord<S> | null> {
  if (outcome.kind === 'stored') {
    const { id } = outcome
    return markSynced(store, sent, { id, server_id: id } as Partial<StoreRecord<S>>)
  }
  await markFailed(store, sent, outcome.why, {
    is4xx: isLasting(outcome),
    leftAs: leftAfter(outcome, refusedAs),
  })
  return null
}

/**
 * Carries a record to the server and marks on it what became of that, for every uploader alike: one at a time, and
 * the record as it is stored when its turn comes. It never rejects.
 */
export const transmitRecord = <S extends SyncedStore>(
  store: S,
  clientUuid: string,
  transmission: Transmission<S>,
): Promise<TransmissionOutcome<S>> =>
  inTurn(clientUuid, () => transmit(store, clientUuid, transmission)).catch(async (error: unknown) => {
    const why = messageOf(error) || 'Exception during sync'
    syncLog('error', `a record of ${store} could not be sent`, why)
    const stored = await dbGet(store, clientUuid).catch(() => null)
    if (stored) await markFailed(store, stored, why).catch(() => {})
    return { kind: 'unsent', why }
  })

import { messageOf } from '@/core/errors'
import { noteStoreWrites, storeRevision } from '@/db/changes'
import { dbGetMany, dbKeysByIndex } from '@/db/operations'
import type { SecondaryCase } from '@/db/recordTypes'
import { STORES, type StoreRecord } from '@/db/schema'
import { hasUnsentWork } from '@/db/serverCopy'
import { isDamaged } from './damaged'
import { syncLog } from './events'
import { inBackoff, markFailed, type SyncedStore } from './recordState'
import type { PushOutcome } from './stores/pushOutcome'
import { isUnderWay } from './turns'
import { unsettledRecords } from './unsettled'

export interface StoreTally {
  pushed: number
  deferred: number
  errored: number
}

type Selection<S extends SyncedStore> = AsyncIterable<StoreRecord<S>>

const READ_AT_ONCE = 50

/** Reads the records a few at a time, so that a long queue neither fills the memory nor grows old. */
async function* readInTurn<S extends SyncedStore>(store: S, keys: readonly IDBValidKey[]): Selection<S> {
  for (let at = 0; at < keys.length; at += READ_AT_ONCE)
    for (const record of await dbGetMany(store, keys.slice(at, at + READ_AT_ONCE))) if (record) yield record
}

/** When each was last sent in vain. */
const inVain = new Map<IDBValidKey, number>()
/** The server may have trouble with a few records alone: they hold back no others. */
export const byTurn = (one: IDBValidKey, other: IDBValidKey): number =>
  (inVain.get(one) ?? 0) - (inVain.get(other) ?? 0)

/** The revision of a store at which nothing waited in it. */
const atRest = new Map<SyncedStore, number>()

/** Has the next pass look into every store. A tab that died may have written without a word. */
export const lookEverywhere = (): void => atRest.clear()

export async function waitingKeys(store: SyncedStore): Promise<IDBValidKey[]> {
  const revision = storeRevision(store)
  if (atRest.get(store) === revision) return []
  try {
    const keys = await dbKeysByIndex(store, 'sync_status', 'UNSYNCED')
    if (!keys.length) atRest.set(store, revision)
    return keys.sort(byTurn)
  } catch {
    return []
  }
}

export async function* waitingRecords<S extends SyncedStore>(
  store: S,
  keys: readonly IDBValidKey[] | Promise<readonly IDBValidKey[]> = waitingKeys(store),
): Selection<S> {
  for await (const record of readInTurn(store, await keys))
    if (record.sync_status === 'UNSYNCED') yield record
}

/** Whatever their status says, cases that the server has an older state of, but for those that wait for an officer. */
export async function* unfinishedCases(): AsyncIterable<SecondaryCase> {
  const store = STORES.SECONDARY_SCREENINGS
  const known = await unsettledRecords(store)
  const unheardOf = (await waitingKeys(store)).filter((key) => !known.found.has(key))
  // Written by a tab that ended before it could say so.
  if (unheardOf.length) noteStoreWrites(new Map([[store, unheardOf]]))
  const { found } = unheardOf.length ? await unsettledRecords(store) : known
  const keys = [...found].filter(([, { isKnownThere }]) => isKnownThere).map(([key]) => key)
  for await (const record of readInTurn(store, keys.sort().sort(byTurn)))
    if (hasUnsentWork(record) && !isDamaged(record)) yield record
}

const inFlight = new Set<string>()
export const uploadsInFlight = (): number => inFlight.size

/** So many uploads in a row without an answer, and the pass leaves that kind of record to the next one. */
const PATIENCE = 5
const unheard = new Map<SyncedStore, number>()
export const beginListening = (): void => unheard.clear()
/** Whether the server still answers about records of this kind. */
export const isAnswering = (store: SyncedStore): boolean => (unheard.get(store) ?? 0) < PATIENCE

function listen(store: SyncedStore, uuid: string, outcome: PushOutcome): PushOutcome {
  if (outcome.ok === false && outcome.isUnheard) {
    unheard.set(store, (unheard.get(store) ?? 0) + 1)
    inVain.set(uuid, performance.now())
  } else if (outcome.ok !== undefined) {
    unheard.delete(store)
    inVain.delete(uuid)
  }
  return outcome
}

function tallied(outcome: PushOutcome): keyof StoreTally {
  if (outcome.ok) return 'pushed'
  return 'skipped' in outcome ? 'deferred' : 'errored'
}

/** Hands the records to their handler, one after another. One that fails stops no other. */
export async function pushStore<S extends SyncedStore>(
  store: S,
  push: (record: StoreRecord<S>) => Promise<PushOutcome>,
  selection: Selection<S> = waitingRecords(store),
  phase: 'p1' | 'p2' = 'p1',
): Promise<StoreTally> {
  const tally: StoreTally = { pushed: 0, deferred: 0, errored: 0 }
  for await (const record of selection) {
    if (!isAnswering(store)) break
    const key = `${record.client_uuid}:${phase}`
    // Another uploader is at it, and marks what becomes of it.
    if (inFlight.has(key) || isUnderWay(record.client_uuid)) continue
    if (inBackoff(record)) {
      tally.deferred += 1
      continue
    }
    inFlight.add(key)
    try {
      tally[tallied(listen(store, record.client_uuid, await push(record)))] += 1
    } catch (error) {
      syncLog('error', `${store} push exception`, messageOf(error))
      await markFailed(store, record, messageOf(error) || 'push exception').catch(() => {})
      tally.errored += 1
    } finally {
      inFlight.delete(key)
    }
  }
  return tally
}

import type { StoreName } from './schema'

/** The keys of the records written or deleted, by store. */
export type StoreWrites = ReadonlyMap<StoreName, readonly IDBValidKey[]>

const revisions = new Map<StoreName, number>()
const listeners = new Set<(writes: StoreWrites) => void>()

const channel = typeof BroadcastChannel === 'undefined' ? null : new BroadcastChannel('poe-db-changes')
// Node keeps a process alive for an open channel; a page does not care.
;(channel as unknown as { unref?: () => void } | null)?.unref?.()

function raise(writes: StoreWrites) {
  for (const store of writes.keys()) revisions.set(store, storeRevision(store) + 1)
  for (const listener of listeners) listener(writes)
}

channel?.addEventListener('message', (event: MessageEvent<StoreWrites>) => raise(event.data))

/**
 * Goes up with every write to a store, in this tab or another. Whatever is polled is computed once
 * a revision, not once a tick.
 */
export const storeRevision = (store: StoreName): number => revisions.get(store) ?? 0

/** To be called by whoever wrote through a transaction of its own. */
export function noteStoreWrites(writes: StoreWrites): void {
  raise(writes)
  channel?.postMessage(writes)
}

let readings = 0

/** Has whatever is remembered of the stores read again: on request, or where a write may have gone unnoticed. */
export const readAfresh = (): void => void (readings += 1)

/** Changes when everything is to be read again. */
export const readingsWanted = (): number => readings

export function onStoreWrites(listener: (writes: StoreWrites) => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

/** Remembers the result of `compute` until one of the stores has been written to, or `of` changes. */
export function oncePerRevision<T>(
  stores: readonly StoreName[],
  compute: () => Promise<T>,
  of: () => unknown = () => '',
): () => Promise<T> {
  let stamp = ''
  let held: Promise<T> | null = null
  return () => {
    const now = [readings, ...stores.map(storeRevision), of()].join()
    if (!held || now !== stamp) {
      stamp = now
      const computing = compute()
      held = computing
      computing.catch(() => {
        if (held === computing) held = null
      })
    }
    return held
  }
}

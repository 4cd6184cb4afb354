import type { StoreName } from './schema'

const revisions = new Map<StoreName, number>()
const listeners = new Set<(stores: readonly StoreName[]) => void>()

const channel = typeof BroadcastChannel === 'undefined' ? null : new BroadcastChannel('poe-db-changes')
// Node keeps a process alive for an open channel; a page does not care.
;(channel as unknown as { unref?: () => void } | null)?.unref?.()

function raise(stores: readonly StoreName[]) {
  for (const store of stores) revisions.set(store, storeRevision(store) + 1)
  for (const listener of listeners) listener(stores)
}

channel?.addEventListener('message', (event: MessageEvent<StoreName[]>) => raise(event.data))

/**
 * Goes up with every write to a store, in this tab or another. Whatever is polled is computed once
 * a revision, not once a tick.
 */
export const storeRevision = (store: StoreName): number => revisions.get(store) ?? 0

/** To be called by whoever wrote through a transaction of its own. */
export function noteStoreWrites(...stores: StoreName[]): void {
  raise(stores)
  channel?.postMessage(stores)
}

export function onStoreWrites(listener: (stores: readonly StoreName[]) => void): () => void {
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
    const now = [...stores.map(storeRevision), of()].join()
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

import { onStoreWrites } from '@/db/changes'
import type { StoreName } from '@/db/schema'

const PAUSE_MS = 200

/**
 * Tells which records of a store were written to, here, by the sync engine or in another tab: a few
 * times a second at most. Gives the way to stop.
 */
export function followWrites(
  store: StoreName,
  refresh: (keys: ReadonlySet<IDBValidKey>) => unknown,
): () => void {
  let keys = new Set<IDBValidKey>()
  let timer: ReturnType<typeof setTimeout> | undefined
  const unfollow = onStoreWrites((writes) => {
    const written = writes.get(store)
    if (!written) return
    for (const key of written) keys.add(key)
    timer ??= setTimeout(() => {
      timer = undefined
      const told = keys
      keys = new Set()
      void refresh(told)
    }, PAUSE_MS)
  })
  return () => {
    unfollow()
    clearTimeout(timer)
  }
}

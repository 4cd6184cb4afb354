import type { RouteLocationNormalized } from 'vue-router'
import { readSignedInUser } from '@/access/session'

/* Whose screens the entries of the browser's history are: a shared phone's Back must not lead to those of others. */

interface Entry {
  /** The address, as the router notes it. */
  current?: string
  officer?: number
}

const entryNow = (): Entry => (globalThis.history?.state as Entry | null) ?? {}

/** Notes in the entry that is shown who opened it. Beneath the sign-in card it stays with the last officer. */
export function signEntry(): void {
  const { id } = readSignedInUser()
  if (id && entryNow().officer !== id) history.replaceState({ ...entryNow(), officer: id }, '')
}

/** For the entry that a page begins with: the page may be left before its first screen stands. */
export function signNewEntry(): void {
  if (entryNow().officer === undefined) signEntry()
}

/** Whether the browser went to an entry that another officer left. A new screen has no entry yet. */
export function isOthersEntry({ fullPath }: Pick<RouteLocationNormalized, 'fullPath'>): boolean {
  const { current, officer } = entryNow()
  return current === fullPath && officer !== undefined && officer !== readSignedInUser().id
}

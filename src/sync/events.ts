/*
 * Events are stamped with the time from `serverNow()` and kept in a bounded in-memory history,
 * then passed synchronously to subscribers before the page hears of them.
 */
import { emitPageEvent } from '@/core/pageEvents'
import { serverNow } from './serverTime'

export type SyncPayload = Record<string, unknown>
export type SyncListener = (event: string, payload: SyncPayload) => void

export interface SyncEvent {
  event: string
  payload: SyncPayload
  at: string
}

const RING_SIZE = 200
const ring: SyncEvent[] = []
const listeners = new Set<SyncListener>()

/** Tells the ring, the subscribers and the page. A failing listener stops nobody else. */
export function emitSyncEvent(event: string, payload: SyncPayload): void {
  ring.push({ event, payload, at: serverNow() })
  // The 201st event pushes out the first, so 200 remain.
  if (ring.length > RING_SIZE) ring.shift()
  for (const listener of listeners) {
    try {
      listener(event, payload)
    } catch (error) {
      // Logged, not emitted: a new event would reach the same failing listener and could recurse
      // without end.
      syncLog('warn', `listener failed on ${event}`, error)
    }
  }
  emitPageEvent(`sync-engine:${event}`, payload)
}

export function onSyncEvent(listener: SyncListener): () => void {
  // A function added twice is held once, so either returned callback removes it.
  listeners.add(listener)
  return () => listeners.delete(listener)
}

/** Oldest first. */
export const recentSyncEvents = (): SyncEvent[] => [...ring]

export function syncLog(level: 'log' | 'warn' | 'error', message: string, data?: unknown): void {
  if (data === undefined) console[level](`[SYNC-ENGINE] ${message}`)
  else console[level](`[SYNC-ENGINE] ${message}`, data)
}

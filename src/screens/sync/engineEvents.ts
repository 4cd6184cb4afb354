/*
 * Turns an event of the sync engine into one line of text and a tone. The text comes from the
 * flush tally, else the record's id, else the reason; the tone depends on the event's name alone.
 */
import type { FlushStatistics } from '@/sync/passes'
import type { SyncEvent } from '@/sync/events'
import type { Tone } from '@/ui/tone'

function describeFlush(statistics: FlushStatistics): string {
  // A pass with 2 pushed and 1 failed reads "pushed 2". One that only deferred records is left
  // out, which may leave "no work".
  const parts = Object.entries(statistics).flatMap(([name, { pushed, errored }]) => {
    if (pushed > 0) return `${name}: pushed ${pushed}`
    return errored > 0 ? `${name}: failed ${errored}` : []
  })
  return parts.join(' · ') || 'no work'
}

/** The one line that says what an event of the engine is about. */
export function describeEvent({ event, payload }: SyncEvent): string {
  const { stats, client_uuid, server_id, reason, why } = payload
  if (event === 'flush-end' && stats) return describeFlush(stats as FlushStatistics)
  if (client_uuid) return `${String(client_uuid).slice(0, 8)}${server_id ? ` → ${String(server_id)}` : ''}`
  return String(reason || why || '')
}

/**
 * The first match wins, so the order counts: "mark-synced-aborted" contains "synced" and is ok
 * before "aborted" is tried.
 */
const TONES: readonly (readonly [RegExp, Tone])[] = [
  [/synced|phase/, 'ok'],
  [/aborted|skipped/, 'warning'],
  [/flush-start/, 'info'],
  [/flush-end/, 'ok'],
]

export const eventTone = ({ event }: SyncEvent): Tone =>
  TONES.find(([pattern]) => pattern.test(event))?.[1] ?? 'neutral'

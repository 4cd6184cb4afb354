/*
 * Holds a bounded list of log lines in a shallow ref, which the panel can watch and copy as plain
 * text. Writers pass a level, a source and a message; number and time are added here.
 */
import { shallowRef } from 'vue'

export type LogLevel = 'ok' | 'error' | 'info' | 'warn'

export interface LogEntry {
  seq: number
  /** The device's own time of day, to the millisecond. */
  ts: string
  level: LogLevel
  src: string
  msg: string
}

const KEPT = 500

function timeOfDay(now: Date): string {
  const parts = [now.getHours(), now.getMinutes(), now.getSeconds()].map((part) =>
    String(part).padStart(2, '0'),
  )
  return `${parts.join(':')}.${String(now.getMilliseconds()).padStart(3, '0')}`
}

/** What the panel did and saw, the newest 500 lines. */
export function createEventLog() {
  const entries = shallowRef<readonly LogEntry[]>([])
  // Goes on counting after `clear` and after old lines fall out, so a number does not come twice
  // in one log.
  let seq = 0

  return {
    entries,
    add(level: LogLevel, src: string, msg: string): void {
      seq += 1
      // A new array each time, since a shallowRef does not notice a push into the old one.
      entries.value = [...entries.value, { seq, ts: timeOfDay(new Date()), level, src, msg }].slice(-KEPT)
    },
    clear: (): void => void (entries.value = []),
    asText: (): string =>
      entries.value.map(({ ts, level, src, msg }) => `${ts} [${level}] ${src}: ${msg}`).join('\n'),
  }
}

export type EventLog = ReturnType<typeof createEventLog>

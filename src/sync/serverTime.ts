import { DAY_MS, HOUR_MS } from '@/core/durations'
import { lastAnswerDate } from '@/core/http'
import { parseRecordTime, toRecordTime } from '@/core/recordTime'
import { readText, writeText } from '@/core/storage'

const SKEW_KEY = 'qb_server_skew_ms'

/** A difference beyond it is no clock's, and would lead to times that can't be written. */
const LARGEST_SKEW_MS = 100 * 366 * DAY_MS

/** The server's clock in milliseconds, as far as this device knows it. */
export function serverClock(): number {
  const skew = Number(readText(SKEW_KEY))
  return Date.now() + (Math.abs(skew) <= LARGEST_SKEW_MS ? skew : 0)
}

export const serverNow = (): string => toRecordTime(new Date(serverClock()))

/** What has happened is no later, by any phone's clock: this one's, or a colleague's with a neighbouring country's time. */
export const latestNow = (): Date => new Date(Math.max(Date.now(), serverClock()) + 3 * HOUR_MS)

export const parseServerTime = (value: unknown): Date | null => parseRecordTime(value)

/** Keeps how far the server's clock is ahead of this device's. */
export function noteServerTime(serverTime: unknown): void {
  const there = typeof serverTime === 'string' ? parseServerTime(serverTime) : null
  if (there) writeText(SKEW_KEY, String(there.getTime() - Date.now()))
}

/**
 * The time on the server, for whoever has just heard from it and will ask for changes "since": a phone's clock may
 * be hours ahead. A server that hides its clock tells by the latest change that it lists; null where it lists none.
 */
export function timeOnServer(listed: readonly { updated_at?: unknown }[]): string | null {
  const date = Date.parse(lastAnswerDate() ?? '')
  const changes = listed.map(({ updated_at }) => parseServerTime(updated_at)?.getTime() ?? -Infinity)
  const time = Number.isNaN(date) ? Math.max(-Infinity, ...changes) : date
  return time === -Infinity ? null : toRecordTime(new Date(time))
}

const OVERLAP_MS = 60_000

/** From when on to ask for changes: the server may date one a little earlier than it shows it. */
export const shortlyBefore = (time: string): string =>
  toRecordTime(new Date((parseServerTime(time)?.getTime() ?? 0) - OVERLAP_MS))

import { DAY_MS } from '@/core/durations'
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

export const parseServerTime = (value: unknown): Date | null => parseRecordTime(value)

/** Keeps how far the server's clock is ahead of this device's. */
export function noteServerTime(serverTime: unknown): void {
  const there = typeof serverTime === 'string' ? parseServerTime(serverTime) : null
  if (there) writeText(SKEW_KEY, String(there.getTime() - Date.now()))
}

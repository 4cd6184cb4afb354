import { parseRecordTime, toRecordTime } from '@/core/recordTime'
import { readText, writeText } from '@/core/storage'

const SKEW_KEY = 'qb_server_skew_ms'

/** The server's clock in milliseconds, as far as this device knows it. */
export const serverClock = (): number => Date.now() + (Number(readText(SKEW_KEY)) || 0)

export const serverNow = (): string => toRecordTime(new Date(serverClock()))

export const parseServerTime = (value: unknown): Date | null => parseRecordTime(value)

/** Keeps how far the server's clock is ahead of this device's. */
export function noteServerTime(serverTime: unknown): void {
  const there = typeof serverTime === 'string' ? parseServerTime(serverTime) : null
  if (there) writeText(SKEW_KEY, String(there.getTime() - Date.now()))
}

import { nowTimestamp, parseRecordTime } from '@/core/recordTime'
import { writeText } from '@/core/storage'

const SKEW_KEY = 'qb_server_skew_ms'

/** The device's own clock: the back-off waits are measured against it. */
export const serverNow = (): string => nowTimestamp()

export const parseServerTime = (value: unknown): Date | null => parseRecordTime(value)

/** Keeps how far the server's clock is ahead of this device's. */
export function noteServerTime(serverTime: unknown): void {
  const there = parseServerTime(serverTime)
  if (there) writeText(SKEW_KEY, String(there.getTime() - Date.now()))
}

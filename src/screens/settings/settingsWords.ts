import { parseRecordTime } from '@/core/recordTime'
import { t, tWith } from '@/i18n/displayLanguage'
import type { useOtaUpdate } from '@/services/updates/otaUpdate'
import type { Tone } from '@/ui/tone'

const PENDING = {
  online: ['{count} record pending sync', '{count} records pending sync', 'All records synced'],
  offline: [
    'Offline · {count} record waiting',
    'Offline · {count} records waiting',
    'Offline · all records on device',
  ],
} as const

export function pendingLine(count: number, isOnline: boolean): string {
  const [one, many, none] = PENDING[isOnline ? 'online' : 'offline']
  return count > 0 ? tWith(count === 1 ? one : many, { count }) : t(none)
}

const MINUTE = 60_000
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR

export function lastCheckText(checkedAt: string | null, now = Date.now()): string {
  if (!checkedAt) return t('Never')
  const time = parseRecordTime(checkedAt)
  if (!time) return checkedAt
  const age = now - time.getTime()
  // A check in the future was made before the clock was put right: only its date says something.
  if (age < 0 || age >= DAY)
    return `${time.toLocaleDateString()} ${time.toLocaleTimeString(undefined, { hour: '2-digit', minute: '2-digit' })}`
  if (age < MINUTE) return t('Just now')
  return age < HOUR
    ? tWith('{count} min ago', { count: Math.floor(age / MINUTE) })
    : tWith('{count} h ago', { count: Math.floor(age / HOUR) })
}

type Ota = ReturnType<typeof useOtaUpdate>

const RESULTS: Readonly<Record<string, [text: string, tone?: Tone]>> = {
  available: ['New version available', 'ok'],
  downloaded: ['Downloaded, ready to apply', 'ok'],
  no_new: ['Up to date'],
  applied: ['Up to date'],
  failed: ['Last attempt failed', 'critical'],
  blocked: ['Blocked by server'],
  breaking: ['Native app upgrade required', 'critical'],
  unsupported: ['Not supported on this platform'],
}

/** Where the application stands with its updates. */
export function updateStatus(ota: Ota): { text: string; tone?: Tone } {
  const [result, tone] = RESULTS[ota.lastResult.value ?? ''] ?? ['Idle']
  const text = () => {
    if (!ota.isNative.value) return 'Not native (web preview)'
    if (ota.isApplying.value) return 'Applying…'
    if (ota.isDownloading.value) return 'Downloading…'
    return ota.isChecking.value ? 'Checking…' : result
  }
  return { text: t(text()), tone }
}

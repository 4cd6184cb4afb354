/*
 * Puts the updater's refs into short texts for display: the running version, the state of updates
 * with a tone, and the time of the last check.
 */
import { APP_CONFIG } from '@/core/appConfig'
import { parseRecordTime } from '@/core/recordTime'
import { useOtaUpdate } from '@/services/updates/otaUpdate'

type Ota = ReturnType<typeof useOtaUpdate>
export type UpdateTone = 'muted' | 'warn' | 'ready' | 'info' | 'ok'

export function runningVersion({ currentBundle }: Ota): string {
  const version = currentBundle.value?.version
  // A bundle of version 1.1 gives `v1.1`; with no bundle, or the one named `builtin`, the
  // configured version is shown with a suffix.
  return version && version !== 'builtin' ? `v${version}` : `v${APP_CONFIG.VERSION}·builtin`
}

/** Where the application stands with its updates, for the foot of the menu. */
export function updateStatus(ota: Ota): { text: string; tone: UpdateTone } {
  const { lastResult } = ota
  if (!ota.isNative.value) return { text: 'Web preview (no OTA)', tone: 'muted' }
  // The first match wins, so a breaking release hides a finished download, and a failed check
  // shows only if no update is ready or available.
  if (lastResult.value === 'breaking') return { text: 'New store version required', tone: 'warn' }
  if (ota.downloaded.value) return { text: 'Update ready — tap Apply', tone: 'ready' }
  if (ota.updateAvailable.value || lastResult.value === 'available')
    return { text: 'Downloading update…', tone: 'info' }
  if (lastResult.value === 'failed') return { text: 'Update check failed', tone: 'warn' }
  return { text: 'Up to date', tone: 'ok' }
}

const CHECK_TIME: Intl.DateTimeFormatOptions = {
  month: 'short',
  day: 'numeric',
  hour: '2-digit',
  minute: '2-digit',
}

/**
 * Uses the device's own locale; a time that cannot be parsed gives a dash.
 */
export const lastCheckText = ({ lastCheckAt }: Ota): string =>
  parseRecordTime(lastCheckAt.value)?.toLocaleString(undefined, CHECK_TIME) ?? '—'

import { t, tWith } from '@/i18n/displayLanguage'
import type { Tone } from '@/ui/tone'
import type { ListedModel, ModelStatus } from './modelStates'

export const STATUS: Readonly<Record<ModelStatus, { text: string; tone?: Tone }>> = {
  ready: { text: 'Ready', tone: 'ok' },
  downloading: { text: 'Downloading', tone: 'info' },
  queued: { text: 'Queued', tone: 'warning' },
  error: { text: 'Error', tone: 'critical' },
  evicted: { text: 'Removed' },
  missing: { text: 'Not downloaded' },
  unknown: { text: 'Unknown' },
}

const IN_ERROR: Readonly<Record<string, string>> = {
  'max-retries': 'Download failed after several attempts. Tap Retry to try again.',
  'native-plugin-not-yet-built': 'This model needs a newer app build. Please reinstall the app to continue.',
}

/** Why a model waits or is not there. Nothing goes on by itself, so nothing here promises it. */
const OTHERWISE: Readonly<Record<string, string>> = {
  offline: 'Offline — queued. Tap Resume once there is a network.',
  'waiting-for-wifi': 'Waiting for Wi-Fi.',
  cancelled: 'Cancelled.',
  paused: 'Paused.',
  'downloads-frozen': 'Downloads are frozen in Settings.',
  'tavrin-master-off': 'Tavrin is off in Settings.',
  'module-not-bundled': 'This version of the app cannot install this model.',
}

export function reasonText({ status, lastError }: Pick<ListedModel, 'status' | 'lastError'>): string {
  if (status !== 'error') return t(OTHERWISE[lastError ?? ''] ?? '')
  if (!lastError) return t('Download failed.')
  return IN_ERROR[lastError] ? t(IN_ERROR[lastError]) : tWith('Error: {reason}', { reason: lastError })
}

const megabytes = (bytes: number) => (bytes / 1_000_000).toFixed(1)

export const progressText = ({ bytesSoFar, bytesTotal, progressPct }: ListedModel): string =>
  `${tWith('{done} MB of {all} MB', { done: megabytes(bytesSoFar), all: megabytes(bytesTotal) })} · ${progressPct}%`

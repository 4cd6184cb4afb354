import { computed, reactive } from 'vue'
import { readJson, writeJson } from '@/core/storage'
import { isRecord } from './updateAnswers'

export const OTA_STATE_KEY = 'ql_poe_ota_v1'
/** When the officer put the notice of an update away. */
export const OTA_BANNER_KEY = 'ql_poe_ota_banner_dismissed_at'

export type UpdateResult =
  'available' | 'no_new' | 'downloaded' | 'applied' | 'failed' | 'breaking' | 'blocked' | 'unsupported'

export interface RunningBundle {
  /** "builtin" for the bundle that the native application brings along. */
  version: string
  status: string
  downloaded: string | null
}

export interface KnownBundle {
  version?: string
  url?: string
  checksum?: string
  /** Needs a new native application from the store. */
  breaking?: true
}

/** What the updater reports of itself, as far as the application knows. */
export const updateState = reactive({
  isNative: false,
  pluginReady: false,
  currentBundle: null as RunningBundle | null,
  latestKnown: null as KnownBundle | null,
  downloadPct: 0,
  isChecking: false,
  isDownloading: false,
  isApplying: false,
  lastCheckAt: null as string | null,
  lastResult: null as UpdateResult | null,
  lastError: null as string | null,
  pluginVersion: null as string | null,
  channel: null as string | null,
  deviceId: null as string | null,
  isDownloaded: false,
})

type Fits = (value: unknown) => boolean
const isText: Fits = (value) => typeof value === 'string'

/** What survives a restart, with the shape that a stored value must have. */
const PERSISTED = {
  currentBundle: isRecord as Fits,
  latestKnown: isRecord as Fits,
  lastCheckAt: isText,
  lastResult: isText,
  lastError: isText,
  pluginVersion: isText,
  channel: isText,
  deviceId: isText,
  isDownloaded: ((value) => typeof value === 'boolean') as Fits,
} satisfies Partial<Record<keyof typeof updateState, Fits>>

type PersistedField = keyof typeof PERSISTED
const FIELDS = Object.keys(PERSISTED) as PersistedField[]

export function persistOtaState(): void {
  writeJson(OTA_STATE_KEY, Object.fromEntries(FIELDS.map((field) => [field, updateState[field]])))
}

export function restoreOtaState(): void {
  const stored = readJson(OTA_STATE_KEY)
  if (!isRecord(stored)) return
  const usable = FIELDS.filter((field) => PERSISTED[field](stored[field]))
  Object.assign(updateState, Object.fromEntries(usable.map((field) => [field, stored[field]])))
}

/**
 * After an update from the store the last announced bundle may be older than the running one, so the
 * updater's "nothing new" counts for more than a difference of versions.
 */
export const updateAvailable = computed(() => {
  const { latestKnown, currentBundle, lastResult } = updateState
  if (!latestKnown?.version || !currentBundle || lastResult === 'no_new') return false
  return latestKnown.version !== currentBundle.version
})

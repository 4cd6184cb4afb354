import { APP_CONFIG } from '@/core/appConfig'
import { nowTimestamp } from '@/core/recordTime'
import type { PrimaryScreening, SyncFields } from '@/db/recordTypes'
import { STORES } from '@/db/schema'
import { takeOver } from '@/db/serverCopy'
import { flagOf, numberOf, storeServerItems, timeOf } from './storeItems'

/** What only the server knows of a screening: who captured it and what became of its referral. */
export const SCREENING_SERVER_FIELDS = [
  'screener_name',
  'screener_role',
  'screener_username',
  'screener_phone',
  'notification_id',
  'notification_uuid',
  'notification_status',
  'notification_priority',
  'secondary_case_id',
  'secondary_case_status',
  'secondary_risk_level',
  'secondary_syndrome',
  'secondary_disposition',
] as const
type ScreeningServerFields = Record<(typeof SCREENING_SERVER_FIELDS)[number], string | number | null>

/** A stored screening, with what server answers have added to it. */
export interface StoredScreening extends PrimaryScreening, Partial<ScreeningServerFields> {
  captured_by_user_id?: number | null
  temperature_c?: number | null
  temperature_flag?: string | null
  can_void?: boolean | null
}

/** A screening as the server answers it, in a list or by itself. */
export type ScreeningItem = { [Field in keyof Omit<StoredScreening, keyof SyncFields>]?: unknown } & {
  client_uuid?: string
  id?: number | string | null
  record_version?: number | null
  updated_at?: string | null
}

/**
 * A screening is not edited once it is captured: what the server leaves empty, it never received. Objects tell
 * of other records.
 */
const isSaid = (value: unknown) => value !== null && value !== '' && typeof value !== 'object'

function saidOf(item: ScreeningItem): Partial<StoredScreening> {
  return {
    ...Object.fromEntries(Object.entries(item).filter(([, value]) => isSaid(value))),
    server_id: item.id ?? undefined,
    symptoms_present: flagOf(item.symptoms_present),
    referral_created: flagOf(item.referral_created),
    temperature_value: numberOf(item.temperature_value),
    captured_at: timeOf(item.captured_at),
  }
}

/** A screening that this device has never held. */
function newCopy(item: ScreeningItem): Partial<StoredScreening> {
  const now = nowTimestamp()
  return {
    reference_data_version: APP_CONFIG.REFERENCE_DATA_VER,
    device_id: 'SERVER',
    platform: 'WEB',
    record_status: 'COMPLETED',
    created_at: now,
    updated_at: now,
    ...saidOf(item),
    sync_attempt_count: 0,
    last_sync_error: null,
  }
}

/**
 * A screening is only ever voided, and that for good: an answer that does not know of its void is old. Any other counts,
 * whatever version the server gives it.
 */
function withNews(stored: StoredScreening, item: ScreeningItem): StoredScreening {
  if (stored.record_status === 'VOIDED' && item.record_status === 'COMPLETED') return stored
  const record_version = Math.max(Number(item.record_version) || 0, stored.server_version ?? 0)
  return takeOver(stored, { ...saidOf(item), record_version })
}

/** Takes over screenings that the server answered. Gives them as this device holds them now. */
export const storeScreeningItems = (items: readonly ScreeningItem[]): Promise<StoredScreening[]> =>
  storeServerItems(STORES.PRIMARY_SCREENINGS, '[PR] writeServerItemsToIdb', items, (item, stored) =>
    stored ? withNews(stored, item) : takeOver<StoredScreening>(null, newCopy(item)),
  )

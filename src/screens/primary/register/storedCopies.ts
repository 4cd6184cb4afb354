import { APP_CONFIG } from '@/core/appConfig'
import { nowTimestamp, parseRecordTime, toRecordTime } from '@/core/recordTime'
import { isFlagSet } from '@/core/text'
import { STORES } from '@/db/schema'
import { asServerCopy } from '@/db/serverCopy'
import { storeServerItems } from '@/frames/register/storeItems'
import { isDamaged } from '@/frames/register/uploadState'
import {
  isUnsentVoid,
  SERVER_SIDE_FIELDS,
  syncStatusBeside,
  type ServerItem,
  type StoredScreening,
} from './registerEntry'

const flag = (value: unknown) => (isFlagSet(value) ? 1 : 0)

/** The device pages by the text of this field, so it must be written as the device writes it. */
function captureTime(value: unknown) {
  const time = parseRecordTime(value)
  return time ? toRecordTime(time) : value
}

const isEmpty = (value: unknown) => value === null || value === undefined || value === ''

const OVERLAID_FIELDS = [
  ...SERVER_SIDE_FIELDS,
  'server_received_at',
  'void_reason',
  'gender',
  'traveler_full_name',
  'temperature_value',
  'temperature_unit',
  'temperature_c',
  'temperature_flag',
] as const

const COPIED_FIELDS = [
  ...OVERLAID_FIELDS,
  'idempotency_key',
  'country_code',
  'province_code',
  'pheoc_code',
  'district_code',
  'poe_code',
  'captured_by_user_id',
  'captured_timezone',
  'app_version',
  'traveler_direction',
  'quick_symptoms_json',
  'traveler_nationality_country_code',
  'travel_document_type',
  'travel_document_number',
  'traveler_age_years',
  'traveler_dob',
] as const

const filled = (source: object, fields: readonly string[]) =>
  Object.fromEntries(
    Object.entries(source).filter(([name, value]) => fields.includes(name) && !isEmpty(value)),
  )

/** A screening that this device has never held. */
function newCopy(item: ServerItem): StoredScreening {
  const now = nowTimestamp()
  return asServerCopy({
    ...Object.fromEntries(COPIED_FIELDS.map((field) => [field, item[field] ?? null])),
    client_uuid: item.client_uuid,
    id: item.id,
    server_id: item.id,
    reference_data_version: item.reference_data_version || APP_CONFIG.REFERENCE_DATA_VER,
    symptoms_present: flag(item.symptoms_present),
    referral_created: flag(item.referral_created),
    captured_at: captureTime(item.captured_at),
    device_id: item.device_id || 'SERVER',
    platform: item.platform || 'WEB',
    record_version: item.record_version || 1,
    record_status: item.record_status || 'COMPLETED',
    sync_attempt_count: 0,
    last_sync_error: null,
    created_at: item.created_at || now,
    updated_at: item.updated_at || now,
  } as Partial<StoredScreening>) as StoredScreening
}

/** `changes` laid over a stored screening. What the officer did and the server has not heard of stays. */
function overlaid(local: StoredScreening, changes: object, version: number): StoredScreening {
  const merged = {
    ...local,
    ...changes,
    ...(isUnsentVoid(local) && { record_status: local.record_status, void_reason: local.void_reason }),
    client_uuid: local.client_uuid,
    record_version: version,
  }
  const sync_status = syncStatusBeside(local, version)
  return sync_status === 'SYNCED' ? asServerCopy(merged) : { ...merged, sync_status }
}

/** What is stored for a server item; null when the device's own copy stands. */
export function storedFromItem(item: ServerItem, local?: StoredScreening): StoredScreening | null {
  if (!local) return newCopy(item)
  const version = item.record_version || 1
  if (isDamaged(local) || version <= (local.record_version ?? 0)) return null
  const changes = {
    ...filled(item, OVERLAID_FIELDS),
    id: item.id,
    server_id: item.id,
    record_status: item.record_status || local.record_status,
    symptoms_present: flag(item.symptoms_present),
    referral_created: flag(item.referral_created),
    updated_at: item.updated_at || nowTimestamp(),
  }
  return overlaid(local, changes, version)
}

/** Never taken from an answer: the key, and what this device alone knows. */
const OWN_FIELDS = [
  'client_uuid',
  'sync_status',
  'synced_at',
  'sync_attempt_count',
  'last_sync_error',
  'last_synced_record_version',
  'deleted_at',
]

/** A stored screening with everything that the server's detail answer says; an older answer changes nothing. */
export function storedFromDetail(detail: ServerItem, local: StoredScreening): StoredScreening {
  const version = detail.record_version || 1
  if (version < (local.record_version ?? 0)) return local
  const plainFields = Object.entries(detail).filter(
    ([name, value]) => !OWN_FIELDS.includes(name) && !isEmpty(value) && typeof value !== 'object',
  )
  const changes = {
    ...Object.fromEntries(plainFields),
    symptoms_present: flag(detail.symptoms_present ?? local.symptoms_present),
    referral_created: flag(detail.referral_created ?? local.referral_created),
    captured_at: captureTime(detail.captured_at ?? local.captured_at),
    updated_at: nowTimestamp(),
  }
  return overlaid(local, changes, version)
}

export const writeServerItemsToIdb = (items: readonly ServerItem[]): Promise<void> =>
  storeServerItems(STORES.PRIMARY_SCREENINGS, '[PR] writeServerItemsToIdb', items, storedFromItem)

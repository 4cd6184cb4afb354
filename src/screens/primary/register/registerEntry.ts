import { isFlagSet } from '@/core/text'
import type { ScopeCodes, SyncStatus } from '@/db/recordTypes'
import { uploadStateOf, type UploadState } from '@/frames/register/uploadState'
import {
  SCREENING_SERVER_FIELDS,
  type ScreeningItem,
  type ScreeningServerFields,
  type StoredScreening,
} from '@/records/screeningCopy'
import { temperatureFlagFor, toCelsius } from '@/records/temperature'

/** One row of the register, and what its detail sheet starts from. */
export interface PrimaryRegisterEntry extends ScopeCodes, ScreeningServerFields, UploadState {
  client_uuid: string
  gender: string | null
  traveler_full_name: string | null
  temperature_value: number | null
  temperature_unit: string | null
  temperature_c: number | null
  temperature_flag: string | null
  symptoms_present: boolean
  referral_created: boolean
  captured_at: string | null
  captured_timezone: string | null
  record_status: string
  void_reason: string | null
  server_received_at: string | null
  reference_data_version: string | null
  device_id: string | null
  platform: string | null
  app_version: string | null
  created_at: string | null
  updated_at: string | null
  can_void: boolean | null
  captured_by_user_id: number | null
  _fromCache: boolean
}

const COPIED_FIELDS = [
  ...SCREENING_SERVER_FIELDS,
  'gender',
  'traveler_full_name',
  'temperature_value',
  'temperature_unit',
  'captured_at',
  'captured_timezone',
  'poe_code',
  'district_code',
  'province_code',
  'pheoc_code',
  'country_code',
  'void_reason',
  'server_received_at',
  'reference_data_version',
  'device_id',
  'platform',
  'app_version',
  'created_at',
  'updated_at',
  'can_void',
] as const

const rounded = (celsius: number | null) => (celsius === null ? null : Math.round(celsius * 100) / 100)

function shownFields(source: StoredScreening | ScreeningItem, celsius: number | null) {
  const copied = Object.fromEntries(COPIED_FIELDS.map((field) => [field, source[field] ?? null]))
  return {
    ...(copied as Pick<PrimaryRegisterEntry, (typeof COPIED_FIELDS)[number]>),
    temperature_c: rounded(celsius),
    temperature_flag: (source.temperature_flag as string | null) || temperatureFlagFor(celsius),
    symptoms_present: isFlagSet(source.symptoms_present),
    referral_created: isFlagSet(source.referral_created),
    record_status: (source.record_status as string | null) || 'COMPLETED',
    record_version: source.record_version || 1,
  }
}

export const toRegisterEntry = (record: StoredScreening): PrimaryRegisterEntry => ({
  ...shownFields(record, toCelsius(record.temperature_value, record.temperature_unit)),
  ...uploadStateOf(record),
  client_uuid: record.client_uuid,
  captured_by_user_id: record.created_by_user_id || record.captured_by_user_id || null,
  _fromCache: true,
})

type Held = Pick<PrimaryRegisterEntry, 'record_status' | 'sync_status' | 'record_version'>

/** A void of which the server has not heard yet. */
export const isUnsentVoid = (held: Held): boolean =>
  held.record_status === 'VOIDED' && held.sync_status !== 'SYNCED'

/** What the server sends does not tell whether it has what is stored here. */
export function syncStatusBeside(held: Held | null | undefined, serverVersion: number): SyncStatus {
  if (!held || held.sync_status === 'SYNCED') return 'SYNCED'
  if (held.sync_status === 'UNSYNCED' || isUnsentVoid(held)) return held.sync_status
  return serverVersion > held.record_version ? 'SYNCED' : 'FAILED'
}

/** The row for a server item in place of the one that the list holds. */
export function entryFromServer(
  item: ScreeningItem & { client_uuid: string },
  held?: PrimaryRegisterEntry,
): PrimaryRegisterEntry {
  const celsius = toCelsius(item.temperature_c) ?? toCelsius(item.temperature_value, item.temperature_unit)
  const fields = shownFields(item, celsius)
  return {
    ...fields,
    ...(held && isUnsentVoid(held) && { record_status: 'VOIDED', void_reason: held.void_reason }),
    id: item.id ?? null,
    client_uuid: item.client_uuid,
    captured_by_user_id: (item.captured_by_user_id as number | undefined) ?? null,
    sync_status: syncStatusBeside(held, fields.record_version),
    synced_at: held?.synced_at ?? null,
    sync_attempt_count: held?.sync_attempt_count ?? 0,
    last_sync_error: held?.last_sync_error ?? null,
    _fromCache: false,
  }
}

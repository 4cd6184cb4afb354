import { isFlagSet } from '@/core/text'
import type { ScopeCodes } from '@/db/recordTypes'
import { uploadStateOf, type UploadState } from '@/frames/register/uploadState'
import {
  SCREENING_SERVER_FIELDS,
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

/** A stored screening as the register shows it. */
export function toRegisterEntry(record: StoredScreening): PrimaryRegisterEntry {
  const copied = Object.fromEntries(COPIED_FIELDS.map((field) => [field, record[field] ?? null]))
  const celsius = toCelsius(record.temperature_value, record.temperature_unit)
  return {
    ...(copied as Pick<PrimaryRegisterEntry, (typeof COPIED_FIELDS)[number]>),
    ...uploadStateOf(record),
    client_uuid: record.client_uuid,
    temperature_c: rounded(celsius),
    temperature_flag: record.temperature_flag || temperatureFlagFor(celsius),
    symptoms_present: isFlagSet(record.symptoms_present),
    referral_created: isFlagSet(record.referral_created),
    record_status: record.record_status || 'COMPLETED',
    captured_by_user_id: record.created_by_user_id || record.captured_by_user_id || null,
  }
}

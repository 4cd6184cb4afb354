import { isFlagSet } from '@/core/text'
import { uploadStateOf } from '@/frames/register/uploadState'
import { SCREENING_SERVER_FIELDS, type StoredScreening } from '@/records/screeningCopy'
import { temperatureFlagFor, toCelsius } from '@/records/temperature'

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
] as const satisfies (keyof StoredScreening)[]

type Copied = {
  [Field in (typeof COPIED_FIELDS)[number]]-?: Exclude<StoredScreening[Field], undefined> | null
}

const rounded = (celsius: number | null) => (celsius === null ? null : Math.round(celsius * 100) / 100)

/** A stored screening as the register shows it. */
export function toRegisterEntry(record: StoredScreening) {
  const copied = Object.fromEntries(COPIED_FIELDS.map((field) => [field, record[field] ?? null]))
  const celsius = toCelsius(record.temperature_value, record.temperature_unit)
  return {
    ...(copied as Copied),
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

/** One row of the register, and what its detail sheet starts from. */
export type PrimaryRegisterEntry = ReturnType<typeof toRegisterEntry>

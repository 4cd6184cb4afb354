import { APP_CONFIG } from '@/core/appConfig'
import type { PrimaryScreening, RecordEnvelope } from '@/db/recordTypes'

/** What an officer captures. A new field that is forgotten below doesn't compile. */
type Captured = Exclude<
  keyof PrimaryScreening,
  keyof RecordEnvelope | 'referral_created' | 'record_status' | 'void_reason' | 'voided_by_user_id'
>

/** The one wire form of a primary screening. What an uploader leaves out is lost for good. */
export function buildPrimaryScreeningPayload(
  record: PrimaryScreening & { captured_by_user_id?: number | null },
) {
  return {
    client_uuid: record.client_uuid,
    reference_data_version: record.reference_data_version || APP_CONFIG.REFERENCE_DATA_VER,
    captured_by_user_id: record.created_by_user_id || record.captured_by_user_id,
    traveler_direction: record.traveler_direction || null,
    gender: record.gender,
    traveler_full_name: record.traveler_full_name || null,
    temperature_value: record.temperature_value ?? null,
    temperature_unit: record.temperature_unit ?? null,
    symptoms_present: record.symptoms_present ?? 0,
    captured_at: record.captured_at,
    captured_timezone: record.captured_timezone || null,
    device_id: record.device_id || 'unknown',
    app_version: record.app_version || APP_CONFIG.VERSION,
    platform: record.platform || 'ANDROID',
    record_version: record.record_version || 1,
    quick_symptoms_json: record.quick_symptoms_json ?? null,
    traveler_nationality_country_code: record.traveler_nationality_country_code || null,
    traveler_dob: record.traveler_dob || null,
    traveler_age_years: record.traveler_age_years ?? null,
    travel_document_type: record.travel_document_type || null,
    travel_document_number: record.travel_document_number || null,
    country_code: record.country_code,
    province_code: record.province_code,
    pheoc_code: record.pheoc_code,
    district_code: record.district_code,
    poe_code: record.poe_code,
  } satisfies Record<Captured, unknown> & Record<string, unknown>
}

import { isFlagSet } from '@/core/text'
import type { RegisterRow } from '@/frames/register/storedRegister'
import { uploadStateOf } from '@/frames/register/uploadState'
import type { StoredCase } from '@/records/caseCopy'
import { caseName } from '@/records/caseName'

const COPIED_FIELDS = [
  'opener_name',
  'notification_status',
  'notification_priority',
  'primary_temp_value',
  'top_disease',
  'alert',
  'risk_level',
  'syndrome_classification',
  'final_disposition',
  'triage_category',
  'traveler_full_name',
  'traveler_gender',
  'traveler_nationality_country_code',
  'traveler_age_years',
  'temperature_value',
  'temperature_unit',
  'poe_code',
  'district_code',
  'dispositioned_at',
  'closed_at',
  'opened_by_user_id',
  'notification_id',
  'primary_screening_id',
  'server_received_at',
  'updated_at',
] as const satisfies (keyof StoredCase)[]

type Copied = {
  [Field in (typeof COPIED_FIELDS)[number]]-?: Exclude<StoredCase[Field], undefined> | null
}

/** One row of the register, and what its sheet starts from. */
export interface CaseRegisterRow extends RegisterRow, Copied {
  case_status: string
  opened_at: string | null
  followup_required: boolean
  emergency_signs_present: boolean
  actions_done_count: number
}

/** A stored case as the register shows it. */
export function toCaseRow(record: StoredCase): CaseRegisterRow {
  const copied = Object.fromEntries(COPIED_FIELDS.map((field) => [field, record[field] ?? null]))
  return {
    ...(copied as Copied),
    ...uploadStateOf(record),
    traveler_full_name: caseName(record),
    client_uuid: record.client_uuid,
    case_status: record.case_status || 'OPEN',
    opened_at: record.opened_at || record.created_at || null,
    followup_required: isFlagSet(record.followup_required),
    emergency_signs_present: isFlagSet(record.emergency_signs_present),
    actions_done_count: Number(record.actions_done_count) || 0,
  }
}

/** A finished case without a traveller is an empty one that somebody closed elsewhere: the register leaves it out. */
export const isEmptyCase = ({ is_partial, case_status, traveler_full_name }: StoredCase): boolean =>
  is_partial === true &&
  ['CLOSED', 'DISPOSITIONED'].includes(case_status) &&
  !String(traveler_full_name ?? '').trim()

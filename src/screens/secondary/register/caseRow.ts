import { isFlagSet } from '@/core/text'
import type { RegisterRow } from '@/frames/register/mergedRegister'
import { uploadStateOf } from '@/frames/register/uploadState'
import type { CaseItem, CaseServerFields, StoredCase } from '@/records/caseCopy'

const SERVER_SIDE_FIELDS = [
  'opener_name',
  'notification_status',
  'notification_priority',
  'primary_temp_value',
  'top_disease',
  'alert',
] as const satisfies (keyof CaseServerFields)[]

const COPIED_FIELDS = [
  ...SERVER_SIDE_FIELDS,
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

function shownFields(source: StoredCase | CaseItem) {
  const copied = Object.fromEntries(COPIED_FIELDS.map((field) => [field, source[field] ?? null]))
  return {
    ...(copied as Copied),
    case_status: String(source.case_status || 'OPEN'),
    opened_at: (source.opened_at || source.created_at || null) as string | null,
    followup_required: isFlagSet(source.followup_required),
    emergency_signs_present: isFlagSet(source.emergency_signs_present),
    actions_done_count: Number(source.actions_done_count) || 0,
  }
}

export const toCaseRow = (record: StoredCase): CaseRegisterRow => ({
  ...shownFields(record),
  ...uploadStateOf(record),
  client_uuid: record.client_uuid,
})

/** A finished case without a traveller's name is an empty one that somebody closed: the register leaves it out. */
export const isEmptyCase = ({ case_status, traveler_full_name }: CaseItem): boolean =>
  ['CLOSED', 'DISPOSITIONED'].includes(String(case_status)) && !String(traveler_full_name ?? '').trim()

/**
 * The row for a server item in place of the one that the list holds. What the officer did and the server has
 * not got, or has not got yet, stays in sight.
 */
export function rowFromItem(
  item: CaseItem & { client_uuid: string },
  held?: CaseRegisterRow,
): CaseRegisterRow | null {
  if (isEmptyCase(item)) return null
  const row: CaseRegisterRow = {
    ...shownFields(item),
    id: item.id ?? null,
    client_uuid: item.client_uuid,
    sync_status: 'SYNCED',
    synced_at: held?.synced_at ?? null,
    sync_attempt_count: held?.sync_attempt_count ?? 0,
    last_sync_error: held?.last_sync_error ?? null,
    record_version: item.record_version || 1,
  }
  if (!held) return row
  const isAhead = held.sync_status !== 'SYNCED' || held.record_version > row.record_version
  const known = Object.fromEntries(SERVER_SIDE_FIELDS.map((field) => [field, row[field] ?? held[field]]))
  return isAhead
    ? { ...held, ...known, id: row.id ?? held.id }
    : {
        ...row,
        // The device's own names of the two lead to its copies.
        notification_id: held.notification_id ?? row.notification_id,
        primary_screening_id: held.primary_screening_id ?? row.primary_screening_id,
      }
}

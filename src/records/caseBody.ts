import { dbGetByIndex } from '@/db/operations'
import type { SecondaryCase } from '@/db/recordTypes'
import {
  checkedCode,
  normaliseCaseStatus,
  normaliseDisposition,
  normaliseRiskLevel,
  normaliseSyndrome,
  normaliseTriageCategory,
  type CheckedField,
} from './caseCodes'
import { CASE_FIELD_NAMES, CASE_FIELDS, CASE_LISTS, type CaseField } from './caseFields'
import { listsAsSent, SENT_LIST_NAMES, type CaseLists } from './caseState'

export interface CaseBodyOptions {
  userId: number
  /**
   * "checked": a code outside its list is not sent, as the case form wants it. "mapped": it is brought to
   * the nearest code that the server knows, for cases that nobody looks at while they go out. "stored": it
   * goes out as it is. Syndrome and disposition always go out in today's codes.
   */
  codes: 'checked' | 'mapped' | 'stored'
}

type Rule = (value: unknown) => unknown

type Rules = Readonly<Record<CaseField, Rule>>

const or =
  (fallback: unknown): Rule =>
  (value) =>
    value ?? fallback

const checked =
  (field: CheckedField, otherwise: unknown = null): Rule =>
  (value) =>
    checkedCode(field, value, otherwise)

const rulesOf = (fallback: (field: CaseField) => unknown): Rules => ({
  ...(Object.fromEntries(CASE_FIELD_NAMES.map((field) => [field, or(fallback(field))])) as Rules),
  syndrome_classification: normaliseSyndrome,
  final_disposition: normaliseDisposition,
})

const fallbackOf = (field: CaseField): unknown => {
  if (field === 'traveler_gender') return 'UNKNOWN'
  return CASE_FIELDS[field] === 'flag' ? 0 : null
}
const stored = rulesOf((field) => (CASE_FIELDS[field] === 'vaccination' ? 'UNKNOWN' : fallbackOf(field)))

const RULES: Readonly<Record<CaseBodyOptions['codes'], Rules>> = {
  stored,
  checked: {
    ...rulesOf(fallbackOf),
    // Without a value the member is left out, and the server keeps the status it has.
    case_status: (value) => (value === null ? null : checkedCode('case_status', value, undefined)),
    traveler_gender: checked('traveler_gender', 'UNKNOWN'),
    conveyance_type: checked('conveyance_type'),
    temperature_unit: checked('temperature_unit'),
    triage_category: checked('triage_category'),
    general_appearance: checked('general_appearance'),
    risk_level: checked('risk_level'),
    followup_assigned_level: checked('followup_assigned_level'),
  },
  mapped: {
    ...stored,
    case_status: normaliseCaseStatus,
    triage_category: normaliseTriageCategory,
    risk_level: normaliseRiskLevel,
  },
}

/** The server replaces whole lists, so one that can't be read must stop the upload. */
async function readLists(caseUuid: string): Promise<CaseLists> {
  const lists = SENT_LIST_NAMES.map(async (name) => [
    name,
    await dbGetByIndex(CASE_LISTS[name], 'secondary_screening_id', caseUuid),
  ])
  return listsAsSent(Object.fromEntries(await Promise.all(lists)))
}

const isTold = (value: unknown) => (Array.isArray(value) ? value.length > 0 : value != null)

/**
 * The whole case as the server takes it, with its lists as they are stored now. Of a case that this device
 * knows in part, what is missing here must not empty it there.
 */
export async function buildCaseSyncPayload(record: SecondaryCase, { userId, codes }: CaseBodyOptions) {
  const fields = Object.entries(RULES[codes]).map(([field, rule]) => [
    field,
    rule(record[field as CaseField]),
  ])
  const known = {
    ...(Object.fromEntries(fields) as Record<CaseField, unknown>),
    ...(await readLists(record.client_uuid)),
  }
  const sent = record.is_partial
    ? Object.fromEntries(Object.entries(known).filter(([, value]) => isTold(value)))
    : known
  return {
    user_id: userId,
    record_version: record.record_version || 1,
    ...(sent as typeof known),
  }
}
export type CasePayload = Awaited<ReturnType<typeof buildCaseSyncPayload>>

import { placeOf } from '@/access/recordPlaces'
import { parseRecordTime } from '@/core/recordTime'
import { isFlagSet } from '@/core/text'
import type { PrimaryScreening, ScopeCodes } from '@/db/recordTypes'
import type { StoredCase } from '@/records/caseCopy'
import { HIGH_FEVER_C, toCelsius } from '@/records/temperature'

/*
 * What the reports know of a record: read once, so that a change of the filters has nothing left to parse.
 */

interface ReportRow {
  uuid: string
  poe: string
  /** By it a report tells which rows its user sees. */
  place: ScopeCodes
  /** When it happened, in ms; null when the record does not tell. */
  time: number | null
  /** The UTC day, as the record has it. */
  day: string
}

export interface ScreeningRow extends ReportRow {
  /** Hour of the day on this device's clock. */
  hour: number | null
  direction: string
  gender: string
  /** Null where nobody said yes or no. */
  symptomatic: boolean | null
  referred: boolean
  febrile: boolean
  symptoms: readonly string[]
}

export interface CaseRow extends ReportRow {
  status: string
  risk: string
  disposition: string
  syndrome: string
  /** The country that the traveller came from. */
  origin: string
  /** From opening to disposition in ms; null while one of the times is missing. */
  duration: number | null
  /** What the engine suspected first, as the server tells it. */
  disease: string
  /** Known from the server's list alone: this device has none of its details. */
  isListed: boolean
}

const text = (value: unknown): string => (value == null ? '' : String(value))
const NO_SYMPTOMS: readonly string[] = []

function flagOf(value: unknown): boolean | null {
  if (isFlagSet(value)) return true
  return [false, 0, '0', 'false'].includes(value as string) ? false : null
}

function codesIn(list: unknown): readonly string[] {
  if (!list) return NO_SYMPTOMS
  try {
    const codes: unknown = typeof list === 'string' ? JSON.parse(list) : list
    return Array.isArray(codes) && codes.length ? codes.map(String) : NO_SYMPTOMS
  } catch {
    return NO_SYMPTOMS
  }
}

export function screeningRow(record: Partial<PrimaryScreening>): ScreeningRow {
  const time = parseRecordTime(record.captured_at)
  const celsius = toCelsius(record.temperature_value, record.temperature_unit)
  return {
    uuid: text(record.client_uuid),
    poe: text(record.poe_code),
    place: placeOf(record),
    time: time && time.getTime(),
    day: text(record.captured_at).slice(0, 10),
    hour: time && time.getHours(),
    direction: text(record.traveler_direction),
    gender: text(record.gender),
    symptomatic: flagOf(record.symptoms_present),
    referred: isFlagSet(record.referral_created),
    febrile: celsius !== null && celsius >= HIGH_FEVER_C,
    symptoms: codesIn(record.quick_symptoms_json),
  }
}

export function caseRow(record: Partial<StoredCase>): CaseRow {
  const openedAt = record.opened_at || record.created_at
  const opened = parseRecordTime(openedAt)?.getTime()
  const settled = parseRecordTime(record.dispositioned_at || record.closed_at)?.getTime()
  const origin = record.journey_start_country_code || record.traveler_nationality_country_code
  return {
    uuid: text(record.client_uuid),
    poe: text(record.poe_code),
    place: placeOf(record),
    // A case without any opening time is older than every period.
    time: openedAt ? (opened ?? null) : 0,
    day: text(openedAt).slice(0, 10),
    status: text(record.case_status),
    risk: text(record.risk_level),
    disposition: text(record.final_disposition),
    syndrome: text(record.syndrome_classification),
    origin: text(origin).toUpperCase().slice(0, 2),
    duration: opened && settled ? settled - opened : null,
    disease: text(record.top_disease?.disease_code),
    isListed: Boolean(record.is_partial),
  }
}

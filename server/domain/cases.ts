import { randomUUID } from 'node:crypto'
import type { CaseStatus, ScopeCodes } from '@/db/recordTypes'
import type { CaseField } from '@/records/caseFields'
import type { Database } from '../store/database'
import type { Row } from '../store/table'
import { now } from '../times'
import {
  emptyFields,
  flag,
  number,
  readFields,
  text,
  time,
  version,
  type Body,
  type FieldsOf,
  type ReceivedRecord,
} from './fields'
import { codesOf } from './scope'
import {
  referralChange,
  referralOf,
  referralsOf,
  screeningsOf,
  type ServerReferral,
  type ServerScreening,
} from './screenings'

const HEADER_FIELDS = {
  reference_data_version: text,
  opened_by_user_id: number,
  opened_at: time,
  opened_timezone: text,
  device_id: text,
  app_version: text,
  platform: text,
  traveler_gender: text,
}

const CASE_FIELDS = {
  traveler_full_name: text,
  traveler_gender: text,
  traveler_age_years: number,
  traveler_dob: text,
  travel_document_type: text,
  travel_document_number: text,
  traveler_nationality_country_code: text,
  residence_country_code: text,
  phone_number: text,
  journey_start_country_code: text,
  conveyance_type: text,
  conveyance_identifier: text,
  arrival_datetime: text,
  purpose_of_travel: text,
  destination_district_code: text,
  surname: text,
  first_names: text,
  airline: text,
  vehicle_reg: text,
  next_of_kin_name: text,
  next_of_kin_phone: text,
  closest_landmark: text,
  current_district_id: number,
  current_ta_id: number,
  current_village_id: number,
  home_district_id: number,
  home_ta_id: number,
  home_village_id: number,
  vax_covid: text,
  vax_yellow_fever: text,
  vax_polio: text,
  origin_onboard: flag,
  onboard_notified_by: text,
  onboard_response_team: text,
  national_notified_at: text,
  temperature_value: number,
  temperature_unit: text,
  pulse_rate: number,
  respiratory_rate: number,
  bp_systolic: number,
  bp_diastolic: number,
  oxygen_saturation: number,
  triage_category: text,
  emergency_signs_present: flag,
  general_appearance: text,
  syndrome_classification: text,
  risk_level: text,
  officer_notes: text,
  final_disposition: text,
  followup_required: flag,
  followup_assigned_level: text,
  dispositioned_at: time,
  closed_at: time,
} satisfies Record<Exclude<CaseField, 'case_status'>, (value: unknown) => unknown>

/** The lists of a case, and which of a row's fields say that it is the same row as before. */
const CASE_LISTS = {
  symptoms: {
    key: ['symptom_code'],
    fields: { symptom_code: text, is_present: flag, onset_date: text, details: text },
  },
  exposures: {
    key: ['exposure_code'],
    fields: { exposure_code: text, response: text, details: text },
  },
  actions: {
    key: ['action_code'],
    fields: { action_code: text, is_done: flag, details: text },
  },
  travel_countries: {
    key: ['country_code', 'travel_role'],
    fields: { country_code: text, travel_role: text, arrival_date: text, departure_date: text },
  },
  suspected_diseases: {
    key: ['disease_code'],
    fields: { disease_code: text, rank_order: number, confidence: number, reasoning: text },
  },
} as const
type ListName = keyof typeof CASE_LISTS
export const LIST_NAMES = Object.keys(CASE_LISTS) as ListName[]

export interface CaseRow extends Row {
  client_uuid: string
  [field: string]: unknown
}

export interface ServerCase
  extends
    ReceivedRecord,
    ScopeCodes,
    FieldsOf<typeof HEADER_FIELDS>,
    FieldsOf<typeof CASE_FIELDS>,
    Record<ListName, CaseRow[]> {
  referral_id: number
  screening_id: number
  case_status: CaseStatus
  /** Devices don't send them yet. */
  samples?: CaseRow[]
}

/** A referral's uuid that only the device which made it knows. */
interface ReferralAlias extends Row {
  uuid: string
  referral_id: number
}

export const casesOf = (database: Database) => database.table<ServerCase>('cases')
const aliasesOf = (database: Database) => database.table<ReferralAlias>('referral_aliases')

export const caseOfReferral = (database: Database, referral?: ServerReferral): ServerCase | undefined =>
  referral && casesOf(database).where('referral_id', referral.id).at(-1)

/** Whether a referral is known here by this uuid only because its device said so when it opened the case. */
export const isNameOfDevice = (database: Database, uuid: string): boolean =>
  aliasesOf(database).where('uuid', uuid).length > 0

/** The referral of this number or uuid, the server's own or a device's. */
export function findReferral(database: Database, reference: unknown): ServerReferral | undefined {
  const referrals = referralsOf(database)
  const named = text(reference)
  if (named === null) return undefined
  if (/^\d+$/.test(named)) return referrals.get(Number(named))
  const [alias] = aliasesOf(database).where('uuid', named)
  return referrals.where('client_uuid', named)[0] ?? (alias && referrals.get(alias.referral_id))
}

function findScreening(database: Database, reference: unknown): ServerScreening | undefined {
  const named = text(reference)
  if (named === null) return undefined
  return /^\d+$/.test(named)
    ? screeningsOf(database).get(Number(named))
    : screeningsOf(database).where('client_uuid', named)[0]
}

/**
 * Opens a case on its referral; none when the body leads to no referral. One that has a case, whoever opened it,
 * keeps that one.
 */
export function openCase(database: Database, body: Body): ServerCase | undefined {
  const cases = casesOf(database)
  const client_uuid = String(body.client_uuid)
  const [existing] = cases.where('client_uuid', client_uuid)
  if (existing) return existing

  const screening = findScreening(database, body.primary_screening_id)
  const known = findReferral(database, body.notification_id)
  const referral = known ?? (screening && referralOf(database, screening))
  if (!referral) return undefined
  const first = caseOfReferral(database, referral)
  if (first) return first
  const aliases = aliasesOf(database)
  const uuid = text(body.notification_id)
  const at = now()
  const opened: ServerCase = {
    id: cases.newId(),
    client_uuid,
    ...emptyFields(HEADER_FIELDS),
    ...emptyFields(CASE_FIELDS),
    ...readFields(HEADER_FIELDS, body),
    ...codesOf(referral),
    symptoms: [],
    exposures: [],
    actions: [],
    travel_countries: [],
    suspected_diseases: [],
    referral_id: referral.id,
    screening_id: referral.screening_id,
    case_status: 'OPEN',
    record_version: version(body.record_version),
    server_received_at: at,
    created_at: at,
    updated_at: at,
  }
  database.write(
    cases.change(opened),
    ...referralChange(database, referral, 'IN_PROGRESS'),
    ...(!known && uuid && !/^\d+$/.test(uuid)
      ? [aliases.change({ id: aliases.newId(), uuid, referral_id: referral.id })]
      : []),
  )
  return opened
}

// A case that was finished without a network reaches the server in one step from IN_PROGRESS.
const NEXT: Record<CaseStatus, readonly CaseStatus[]> = {
  OPEN: ['IN_PROGRESS'],
  IN_PROGRESS: ['DISPOSITIONED', 'CLOSED'],
  DISPOSITIONED: ['CLOSED'],
  CLOSED: [],
}

export const isCaseStatus = (value: unknown): value is CaseStatus =>
  typeof value === 'string' && Object.hasOwn(NEXT, value)

/** A sent list in place of the stored one. A row that was there before keeps its identity. */
function replaceList(stored: ServerCase, name: ListName, sent: readonly unknown[]): CaseRow[] {
  const { key, fields } = CASE_LISTS[name]
  const nameOf = (row: Body) => key.map((field) => row[field]).join(' ')
  const before = new Map(stored[name].map((row) => [nameOf(row), row]))
  let lastId = Math.max(stored.id * 1000, ...stored[name].map(({ id }) => id))
  return sent
    .filter((row): row is Body => row !== null && typeof row === 'object')
    .map((row) => {
      const read = { ...emptyFields(fields), ...readFields(fields, row) }
      const { id, client_uuid } = before.get(nameOf(read)) ?? { id: (lastId += 1), client_uuid: randomUUID() }
      before.delete(nameOf(read))
      return { id, client_uuid, ...read }
    })
}

export type CaseWriteOutcome = { stored: ServerCase } | { stale: ServerCase } | { conflict: string }

/** Lays a case body over the stored case: its fields, its status and whole lists. */
export function updateCase(database: Database, held: ServerCase, body: Body): CaseWriteOutcome {
  if (held.case_status === 'CLOSED') return { conflict: 'Case is already closed' }
  const isOtherEnding = text(body.dispositioned_at) && time(body.dispositioned_at) !== held.dispositioned_at
  if (held.case_status === 'DISPOSITIONED' && isOtherEnding)
    return { conflict: 'Invalid status transition: the case is finished already' }
  const sentVersion = number(body.record_version)
  if (sentVersion && sentVersion < held.record_version) return { stale: held }
  const status = isCaseStatus(body.case_status) ? body.case_status : held.case_status
  if (status !== held.case_status && !NEXT[held.case_status].includes(status))
    return { conflict: `Invalid status transition from ${held.case_status} to ${status}` }

  const lists = LIST_NAMES.filter((name) => Array.isArray(body[name])).map((name) => [
    name,
    replaceList(held, name, body[name] as unknown[]),
  ])
  const stored: ServerCase = {
    ...held,
    ...readFields(CASE_FIELDS, body),
    ...(Object.fromEntries(lists) as Partial<ServerCase>),
    case_status: status,
    // The bare status advance says 0 and is no edit; a body without a version is one.
    record_version: sentVersion === null ? held.record_version + 1 : sentVersion || held.record_version,
    updated_at: now(),
  }
  const isFinished = status === 'DISPOSITIONED' || status === 'CLOSED'
  const referral = referralsOf(database).get(held.referral_id)
  database.write(
    casesOf(database).change(stored),
    ...(isFinished ? referralChange(database, referral, 'CLOSED') : []),
  )
  return { stored }
}

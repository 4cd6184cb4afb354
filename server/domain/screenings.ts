/*
 * Turns the bodies that devices send into one screening row per client_uuid and opens a referral
 * when symptoms are reported. Callers should run screeningFaults first, because storeScreening
 * does not check for missing fields itself. A stored screening then changes by a repeated body or
 * by voidScreening, which also closes its referral. Changes that belong together go to the
 * database in one write.
 */
import { randomUUID } from 'node:crypto'
import type { ReferralPriority, ReferralStatus, ScopeCodes } from '@/db/recordTypes'
import { temperatureFlagFor, toCelsius } from '@/records/temperature'
import { accountsOf } from '../accounts'
import type { Database } from '../store/database'
import type { Change, Row } from '../store/table'
import { now } from '../times'
import {
  emptyFields,
  flag,
  number,
  readFields,
  received,
  text,
  time,
  version,
  type Body,
  type FieldsOf,
  type ReceivedRecord,
} from './fields'
import { codesOf } from './scope'

/**
 * Serves three uses: reading a body, making the empty record and typing ServerScreening. A field
 * added here is accepted, stored and typed at once. Names not listed are ignored, so a body cannot
 * set record_status or void_reason.
 */
const SCREENING_FIELDS = {
  reference_data_version: text,
  captured_by_user_id: number,
  traveler_direction: text,
  gender: text,
  traveler_full_name: text,
  temperature_value: number,
  temperature_unit: text,
  symptoms_present: flag,
  captured_at: time,
  captured_timezone: text,
  device_id: text,
  app_version: text,
  platform: text,
  record_version: version,
  quick_symptoms_json: text,
  traveler_nationality_country_code: text,
  traveler_dob: text,
  traveler_age_years: number,
  travel_document_type: text,
  travel_document_number: text,
  country_code: text,
  province_code: text,
  pheoc_code: text,
  district_code: text,
  poe_code: text,
}

export interface ServerScreening extends ReceivedRecord, FieldsOf<typeof SCREENING_FIELDS> {
  record_status: 'COMPLETED' | 'VOIDED'
  void_reason: string | null
}

/** The server's own referral: those that devices make are never sent. */
export interface ServerReferral extends Row, ScopeCodes {
  /**
   * Made at random on the server; it is not the client_uuid of the screening.
   */
  client_uuid: string
  screening_id: number
  status: ReferralStatus
  priority: ReferralPriority
  reason_code: string
  reason_text: string | null
  assigned_role_key: string
  assigned_user_id: number | null
  /**
   * Set by the first move away from OPEN and kept from then on.
   */
  opened_at: string | null
  closed_at: string | null
  record_version: number
  created_at: string
  updated_at: string
}

export const screeningsOf = (database: Database) => database.table<ServerScreening>('screenings')
export const referralsOf = (database: Database) => database.table<ServerReferral>('referrals')

/**
 * Rounds to two decimals, so 37.7777 becomes 37.78. Null is passed on by itself because the
 * arithmetic would turn it into 0 degrees.
 */
export function screeningCelsius(screening: ServerScreening): number | null {
  const degrees = toCelsius(screening.temperature_value, screening.temperature_unit)
  return degrees === null ? null : Math.round(degrees * 100) / 100
}

/**
 * Any flag other than these two, as well as a missing temperature, gives NORMAL or the named
 * priority only; symptoms open the referral, not the heat.
 */
function referralPriority(screening: ServerScreening): ReferralPriority {
  const flag = temperatureFlagFor(screeningCelsius(screening))
  return flag === 'CRITICAL' || flag === 'HIGH' ? flag : 'NORMAL'
}

export const referralOf = (database: Database, screening: ServerScreening): ServerReferral | undefined =>
  referralsOf(database).where('screening_id', screening.id)[0]

/**
 * Only builds the row; storeScreening writes it. Codes and priority are copied as they stand now,
 * and a later repeat of the screening does not update them.
 */
function newReferral(database: Database, screening: ServerScreening): ServerReferral {
  const at = now()
  return {
    id: referralsOf(database).newId(),
    client_uuid: randomUUID(),
    screening_id: screening.id,
    ...codesOf(screening),
    status: 'OPEN',
    priority: referralPriority(screening),
    reason_code: 'PRIMARY_SYMPTOMS_DETECTED',
    reason_text: null,
    assigned_role_key: 'POE_SECONDARY',
    assigned_user_id: null,
    opened_at: null,
    closed_at: null,
    record_version: 1,
    created_at: at,
    updated_at: at,
  }
}

/** The change that moves a referral on; none when it already stands there or is closed. */
export function referralChange(
  database: Database,
  referral: ServerReferral | undefined,
  status: 'IN_PROGRESS' | 'CLOSED',
): Change[] {
  // CLOSED is final: a closed referral cannot go back to IN_PROGRESS.
  if (!referral || referral.status === status || referral.status === 'CLOSED') return []
  const at = now()
  // Comes as a list so that callers can spread it into a larger write. A referral closed straight
  // from OPEN gets the same opened_at and closed_at.
  return [
    referralsOf(database).change({
      ...referral,
      status,
      opened_at: referral.opened_at ?? at,
      closed_at: status === 'CLOSED' ? at : null,
      record_version: referral.record_version + 1,
      updated_at: at,
    }),
  ]
}

/** What keeps a body from being stored, by field. */
export function screeningFaults(body: Body): Record<string, string[]> {
  // Uses the same readers as storing, so an empty gender counts as missing just as it would be
  // stored as null. A repeat must carry these fields too.
  const sent = readFields(SCREENING_FIELDS, body)
  return {
    ...(text(body.client_uuid) ? {} : { client_uuid: ['The client uuid is missing.'] }),
    ...(sent.captured_at ? {} : { captured_at: ['The capture time is missing or unreadable.'] }),
    ...(sent.gender ? {} : { gender: ['The gender is missing.'] }),
  }
}

/** Stores a screening once for each `client_uuid`, with one referral when there are symptoms. */
export function storeScreening(database: Database, body: Body) {
  const screenings = screeningsOf(database)
  const sent = readFields(SCREENING_FIELDS, body)
  const officer = accountsOf(database).get(sent.captured_by_user_id ?? 0)
  // The function runs only for a new client_uuid. The officer's codes fill what the body leaves
  // out, and codes in the body win because `received` lays them on top.
  const screening = received<ServerScreening>(screenings, String(body.client_uuid), sent, () => ({
    ...emptyFields(SCREENING_FIELDS),
    ...(officer && codesOf(officer)),
    record_status: 'COMPLETED',
    void_reason: null,
  }))
  // A referral once made stays, even if a repeat no longer reports symptoms; a repeat that reports
  // them for the first time opens one.
  const held = referralOf(database, screening)
  const referral =
    held ??
    (screening.symptoms_present && screening.record_status !== 'VOIDED'
      ? newReferral(database, screening)
      : undefined)
  // `received` hands back the stored object itself when nothing changed, so comparing identity is
  // enough to skip a needless write. Copying the record in between would break this.
  database.write(
    ...(screenings.get(screening.id) === screening ? [] : [screenings.change(screening)]),
    ...(referral && !held ? [referralsOf(database).change(referral)] : []),
  )
  return { screening, referral }
}

export function voidScreening(
  database: Database,
  screening: ServerScreening,
  reason: string,
): ServerScreening {
  // A second call changes nothing, so the first reason stays.
  if (screening.record_status === 'VOIDED') return screening
  // The raised version guards the voided record: once it goes from 1 to 2, a late body that still
  // says 1 is older and `received` ignores it.
  const voided: ServerScreening = {
    ...screening,
    record_status: 'VOIDED',
    void_reason: reason,
    record_version: screening.record_version + 1,
    updated_at: now(),
  }
  // Screening and referral change in one write, so a voided screening is not stored with its
  // referral still open.
  database.write(
    screeningsOf(database).change(voided),
    ...referralChange(database, referralOf(database, screening), 'CLOSED'),
  )
  return voided
}

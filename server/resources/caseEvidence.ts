/*
 * Lays out one stored case in the groups a device compares: biodata, travel, vitals, engine,
 * disposition and list counts. The field lists below decide what the plain groups show, and pick
 * copies those fields under their own names. The alert is not part of the case and is looked up by
 * the case's id.
 */
import { alertsOf } from '../domain/alerts'
import { LIST_NAMES, type ServerCase } from '../domain/cases'
import type { Database } from '../store/database'

/**
 * The literal names kept by "as const" let pick check them against ServerCase, so a misspelt or
 * renamed field fails to compile.
 */
const BIODATA = [
  'traveler_full_name',
  'traveler_gender',
  'traveler_age_years',
  'traveler_dob',
  'travel_document_type',
  'travel_document_number',
  'traveler_nationality_country_code',
  'residence_country_code',
  'phone_number',
] as const
const TRAVEL = [
  'journey_start_country_code',
  'conveyance_type',
  'conveyance_identifier',
  'arrival_datetime',
  'purpose_of_travel',
  'destination_district_code',
] as const
const VITALS = [
  'temperature_value',
  'temperature_unit',
  'pulse_rate',
  'respiratory_rate',
  'bp_systolic',
  'bp_diastolic',
  'oxygen_saturation',
  'triage_category',
  'emergency_signs_present',
  'general_appearance',
] as const
const DISPOSITION = [
  'final_disposition',
  'officer_notes',
  'followup_required',
  'followup_assigned_level',
  'dispositioned_at',
  'closed_at',
] as const

const pick = <Field extends keyof ServerCase>(held: ServerCase, fields: readonly Field[]) =>
  Object.fromEntries(fields.map((field) => [field, held[field]]))

/** A case group by group, with the counts of its lists, so that a device can compare. */
export function caseEvidence(database: Database, held: ServerCase) {
  // The last alert found for the case stands for them all; with none, alert_raised is false and
  // alert is null.
  const alert = alertsOf(database).where('case_id', held.id).at(-1)
  return {
    biodata: pick(held, BIODATA),
    travel: pick(held, TRAVEL),
    vitals: pick(held, VITALS),
    engine: {
      ...pick(held, ['syndrome_classification', 'risk_level']),
      suspected_diseases_count: held.suspected_diseases.length,
      suspected_diseases: held.suspected_diseases.map(({ disease_code }) => ({ disease_code })),
      alert_raised: Boolean(alert),
      alert: alert ? { alert_code: alert.alert_code, status: alert.status } : null,
    },
    disposition: pick(held, DISPOSITION),
    child_counts: Object.fromEntries(LIST_NAMES.map((name) => [name, held[name].length])),
  }
}

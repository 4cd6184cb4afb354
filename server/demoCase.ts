import { accountsOf } from './accounts'
import { eventChange, responseTables } from './domain/alertResponse'
import { alertsOf, storeAlert } from './domain/alerts'
import { casesOf, openCase, updateCase, type ServerCase } from './domain/cases'
import { codesOf } from './domain/scope'
import { screeningsOf, storeScreening } from './domain/screenings'
import type { Database } from './store/database'
import { dayBefore, hoursAgo } from './times'

const DEVICE = { device_id: 'Halvren-DEMO-PHONE1', app_version: '0.0.1', platform: 'ANDROID' }

/** What the uploads don't carry yet, so that every part of a case file has something to show. */
const DETAILS = {
  blood_pressure_systolic: 96,
  blood_pressure_diastolic: 58,
  screening_outcome: 'ALERT_RAISED',
  disposition_details: 'Taken to the isolation ward by the port ambulance.',
  concordance_score: 0.82,
  scoring_engine_version: '2.1',
  override_applied: false,
  embarkation_port_city: 'Marrowgate',
  seat_number: '14C',
  planned_length_of_stay_days: 12,
  traveler_initials: 'TA',
  traveler_occupation: 'Nurse',
  alternative_phone: '+999 555 0144',
  email: 't.ansel@example.org',
  residence_address_text: '4 Millrace Lane, Marrowgate',
  destination_address_text: 'Harbour Guest House, room 6',
}

/** One finished case with its alert, for an empty server: the war room shows little without one. */
export function prepareDemoCase(database: Database): void {
  if (screeningsOf(database).size) return
  const officers = [...accountsOf(database).all()]
  const primary = officers.find(({ role_key }) => role_key === 'POE_PRIMARY')!
  const secondary = officers.find(({ role_key }) => role_key === 'POE_SECONDARY')!
  const traveller = {
    traveler_full_name: 'Tamsin Ansel',
    traveler_age_years: 34,
    traveler_dob: '1991-08-17',
    travel_document_type: 'PASSPORT',
    travel_document_number: 'X4471902',
    traveler_nationality_country_code: 'UG',
  }

  const { screening } = storeScreening(database, {
    ...traveller,
    ...DEVICE,
    ...codesOf(primary),
    client_uuid: 'f3a0c7de-5b1f-4a55-8f4e-0d6a2b9c1e01',
    captured_by_user_id: primary.id,
    traveler_direction: 'ENTRY',
    gender: 'FEMALE',
    temperature_value: 39.4,
    temperature_unit: 'C',
    symptoms_present: 1,
    captured_at: hoursAgo(7),
  })
  const opened = openCase(database, {
    ...DEVICE,
    client_uuid: 'f3a0c7de-5b1f-4a55-8f4e-0d6a2b9c1e02',
    primary_screening_id: screening.id,
    opened_by_user_id: secondary.id,
    opened_at: hoursAgo(6.5),
    opened_timezone: 'Africa/Kampala',
    traveler_gender: 'FEMALE',
  })!
  const outcome = updateCase(database, opened, {
    ...traveller,
    traveler_gender: 'FEMALE',
    residence_country_code: 'UG',
    phone_number: '+999 555 0143',
    next_of_kin_name: 'Owen Ansel',
    next_of_kin_phone: '+999 555 0170',
    journey_start_country_code: 'UG',
    conveyance_type: 'AIR',
    conveyance_identifier: 'ZV 418',
    arrival_datetime: hoursAgo(7.5),
    purpose_of_travel: 'WORK',
    destination_district_code: secondary.district_code,
    temperature_value: 39.4,
    temperature_unit: 'C',
    pulse_rate: 118,
    respiratory_rate: 26,
    oxygen_saturation: 94,
    triage_category: 'EMERGENCY',
    emergency_signs_present: 1,
    syndrome_classification: 'ACUTE_HAEMORRHAGIC_FEVER',
    risk_level: 'CRITICAL',
    officer_notes: 'Cared for two patients with bleeding ten days ago. Travelled alone.',
    final_disposition: 'ISOLATED_ADMITTED',
    followup_required: 1,
    followup_assigned_level: 'DISTRICT',
    dispositioned_at: hoursAgo(6),
    case_status: 'IN_PROGRESS',
    symptoms: [
      { symptom_code: 'high_fever', is_present: 1, onset_date: dayBefore(2) },
      { symptom_code: 'bleeding_gums_or_nose', is_present: 1, details: 'Since this morning' },
      { symptom_code: 'vomiting', is_present: 1 },
      { symptom_code: 'jaundice', is_present: 0 },
    ],
    exposures: [
      { exposure_code: 'CONTACT_BODY_FLUIDS', response: 'YES', details: 'At work' },
      { exposure_code: 'ANIMAL_EXPOSURE_WILDLIFE', response: 'NO' },
    ],
    actions: [
      { action_code: 'ISOLATION_PRECAUTIONS', is_done: 1 },
      { action_code: 'SPECIMEN_COLLECTION', is_done: 1, details: 'Two tubes' },
      { action_code: 'CONTACT_TRACING_INITIATED', is_done: 0 },
    ],
    travel_countries: [
      {
        country_code: 'UG',
        travel_role: 'VISITED',
        arrival_date: dayBefore(27),
        departure_date: dayBefore(1),
      },
      {
        country_code: 'KE',
        travel_role: 'TRANSIT',
        arrival_date: dayBefore(1),
        departure_date: dayBefore(1),
      },
    ],
    suspected_diseases: [
      { disease_code: 'ebola_virus_disease', rank_order: 1, confidence: 86 },
      { disease_code: 'marburg_virus_disease', rank_order: 2, confidence: 61 },
      { disease_code: 'yellow_fever', rank_order: 3, confidence: 34 },
    ],
  })
  if (!('stored' in outcome)) return
  const finished = updateCase(database, outcome.stored, { case_status: 'DISPOSITIONED' })
  if (!('stored' in finished)) return

  const held: ServerCase & Record<string, unknown> = {
    ...finished.stored,
    ...DETAILS,
    departure_datetime: hoursAgo(10),
    symptoms: finished.stored.symptoms.map((row, at) => ({
      ...row,
      severity: at < 2 ? 'SEVERE' : 'MODERATE',
    })),
    suspected_diseases: finished.stored.suspected_diseases.map((row) => ({ ...row, notifiable_who: true })),
    samples: [
      {
        id: 1,
        client_uuid: 'f3a0c7de-5b1f-4a55-8f4e-0d6a2b9c1e04',
        sample_type: 'BLOOD',
        sample_collected: true,
        sample_identifier: 'QL-VHF-0142',
        lab_destination: 'National Reference Laboratory',
        collected_at: hoursAgo(5.8),
        sample_status: 'IN_TRANSIT',
      },
    ],
  }
  const alert = storeAlert(database, {
    ...DEVICE,
    client_uuid: 'f3a0c7de-5b1f-4a55-8f4e-0d6a2b9c1e03',
    created_by_user_id: secondary.id,
    secondary_screening_id: held.id,
    generated_from: 'RULE_BASED',
    risk_level: 'CRITICAL',
    alert_code: 'VHF_HIGH_CONFIDENCE',
    alert_title: 'Suspected viral haemorrhagic fever',
    alert_details: held.officer_notes,
    routed_to_level: 'DISTRICT',
    ihr_tier: 'TIER_2_ANNEX2',
  })!

  const { followups, comments } = responseTables(database)
  const created_at = hoursAgo(6)
  const followup = (action_code: string, action_label: string, blocks_closure: 0 | 1, due: number) =>
    followups.change({
      id: followups.newId(),
      client_uuid: `demo-${action_code}`,
      alert_id: alert.id,
      created_by_user_id: secondary.id,
      action_code,
      action_label,
      status: 'PENDING',
      due_at: hoursAgo(-due),
      started_at: null,
      completed_at: null,
      assigned_to_user_id: null,
      assigned_to_role: 'DISTRICT_SUPERVISOR',
      notes: null,
      evidence_ref: null,
      who_notification_reference: null,
      blocks_closure,
      ...DEVICE,
      record_version: 1,
      server_received_at: created_at,
      created_at,
      updated_at: created_at,
    })
  database.write(
    casesOf(database).change(held),
    alertsOf(database).change({ ...alert, created_at }),
    eventChange(database, alert, secondary, { event_code: 'RAISED', summary: 'Alert raised', created_at }),
    followup('LAB_RESULT', 'Follow up the laboratory result', 1, 18),
    followup('CONTACT_LIST', 'Trace the passengers of rows 12 to 16', 1, 42),
    followup('DEBRIEF', 'Talk the case through with the post', 0, 90),
    comments.change({
      id: comments.newId(),
      alert_id: alert.id,
      client_uuid: 'demo-comment',
      body_text: 'The airline has sent the seating plan.',
      parent_id: null,
      visibility: 'INTERNAL',
      author_user_id: secondary.id,
      author_name: secondary.full_name,
      created_at: hoursAgo(5),
    }),
  )
}

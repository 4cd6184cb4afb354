/*
 * Fills the server with screenings, referrals, cases, alerts, contacts and daily reports, and
 * builds the copies a device would hold of them. Each record is sent first; the id in the answer
 * then goes into the device copy and into the requests of the records that hang on it. A screening
 * leads to its referral, that to a case, and the case to its alert and contact, so each waits for
 * the one before. Variety comes from the running number, not from chance. The first refused
 * request ends it all.
 */
import type { Account } from '@server/accounts'
import { newUuid } from '@/core/ids'
import { nowTimestamp, toRecordTime } from '@/core/recordTime'
import type { AggregatedSubmission } from '@/db/aggregatedRecords'
import { makeRecordEnvelope } from '@/db/envelope'
import type {
  CaseAlert,
  CaseStatus,
  PrimaryScreening,
  ReferralNotification,
  RiskLevel,
  SecondaryCase,
  SyncFields,
  TracedContact,
} from '@/db/recordTypes'
import type { StoreName, StoreRecord } from '@/db/schema'
import { asServerCopy } from '@/db/serverCopy'
import { DISEASES } from '@/intelligence/diseases'
import { buildAggregatedBody } from '@/records/aggregatedBody'
import { buildScreening, CARDINAL_SIGNS, referralPriority } from '@/records/primaryScreening'

/**
 * The keys are the names of the database's stores, since the records are later put into the stores
 * of these names.
 */
export type DeviceRecords = { [S in StoreName]?: StoreRecord<S>[] }

export interface Seeded {
  /** What a device of that point of entry holds by then. */
  device: DeviceRecords
  /** Stands for the ":name" of an address. */
  parameters: Record<string, string>
}

const SCREENINGS = 320
const REPORTS = 14
/**
 * Of 320 screenings 80 have symptoms and 40 numbers are due a case. A case hangs on a referral, so
 * CASE_EACH should stay a multiple of SYMPTOMATIC_EACH.
 */
const SYMPTOMATIC_EACH = 4
const CASE_EACH = 8
const NAMES = [
  'Ada Merrow',
  'Tobias Venn',
  'Imani Okoro-Lindqvist',
  'Li Wen',
  'Maria da Conceição Figueiredo dos Santos',
]
const COUNTRIES = ['QL', 'KE', 'IN', 'BR', 'CN']
/**
 * Both this list and RISKS have four entries and are picked by the case's number, so they go in
 * pairs: IN_PROGRESS with HIGH, DISPOSITIONED with LOW, CLOSED with CRITICAL, OPEN with MEDIUM.
 * The first pair matters, because the address parameters need a case in progress and an alert.
 */
const STATUSES: readonly CaseStatus[] = ['IN_PROGRESS', 'DISPOSITIONED', 'CLOSED', 'OPEN']
const RISKS: readonly RiskLevel[] = ['HIGH', 'LOW', 'CRITICAL', 'MEDIUM']
const LEVELS = ['DISTRICT', 'PHEOC', 'NATIONAL']
/** The steps that lead to a status, as a device sends them. */
const STEPS: Record<CaseStatus, readonly CaseStatus[]> = {
  OPEN: [],
  IN_PROGRESS: ['IN_PROGRESS'],
  DISPOSITIONED: ['IN_PROGRESS', 'DISPOSITIONED'],
  CLOSED: ['IN_PROGRESS', 'CLOSED'],
}

/**
 * Starts again at the end of the list: number 7 of a list of five gives entry 2. The number must
 * be whole and not negative.
 */
const pick = <T>(list: readonly T[], at: number): T => list[at % list.length]!

/** Sixty in the last hours, the others over some weeks. */
const timeOf = (at: number) =>
  toRecordTime(new Date(Date.now() - (at < 60 ? at * 8 : 480 + (at - 60) * 180) * 60_000))

/**
 * The ids come after the spread, so they win over any in the record. Here id is the server's
 * number, while client_uuid stays the device's own key.
 */
const onServer = <T extends Partial<SyncFields>>(record: T, id: number) => ({
  ...asServerCopy(record),
  id,
  server_id: id,
  server_received_at: nowTimestamp(),
})

/** Records of one point of entry, sent to the server as its devices would send them; the same at each run. */
export async function seed(address: string, accounts: readonly Account[]): Promise<Seeded> {
  // Takes the first account of the role. The accounts must include all three roles asked for
  // below, as a missing one would pass on as undefined.
  const officer = (role: string) => accounts.find(({ role_key }) => role_key === role)!
  const primary = officer('POE_PRIMARY')
  const secondary = officer('POE_SECONDARY')
  const dataOfficer = officer('POE_DATA_OFFICER')

  async function send(
    path: string,
    body: object,
  ): Promise<{ id: number; notification?: { id: number; client_uuid: string } }> {
    const answer = await fetch(`${address}/api${path}`, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify(body),
    })
    // A refusal stops the run with the server's own words, so a change in what the server accepts
    // shows up here first.
    if (!answer.ok) throw new Error(`The seed's ${path} was refused: ${await answer.text()}`)
    return ((await answer.json()) as { data: { id: number } }).data
  }

  // One list for each store. The functions below add to them only after the server has taken the
  // record.
  const device = {
    primary_screenings: [] as PrimaryScreening[],
    notifications: [] as ReferralNotification[],
    secondary_screenings: [] as SecondaryCase[],
    alerts: [] as CaseAlert[],
    traced_contacts: [] as TracedContact[],
    aggregated_submissions: [] as AggregatedSubmission[],
  } satisfies DeviceRecords

  async function addScreening(at: number): Promise<void> {
    // Number 0 is the newest: 59 lies almost 8 hours back, 60 exactly 8 hours, and 319 about 33
    // days.
    const captured_at = timeOf(at)
    const isSymptomatic = at % SYMPTOMATIC_EACH === 0
    // Every fifth temperature and every seventh name is left blank. Number 4 has symptoms and gets
    // 36 + 0.4 + 1.9, about 38.3 degrees; number 6, without symptoms, gets 36.6. The times come
    // after the spread to replace those of the built record.
    const screening: PrimaryScreening = {
      ...buildScreening(primary, {
        direction: pick(['ENTRY', 'ENTRY', 'EXIT', 'TRANSIT'], at),
        gender: pick(['FEMALE', 'MALE'], at >> 1),
        temperature: at % 5 ? String(36 + (at % 9) / 10 + (isSymptomatic ? 1.9 : 0)) : '',
        symptomsPresent: isSymptomatic,
        name: at % 7 ? pick(NAMES, at) : '',
        signs: isSymptomatic ? [pick(CARDINAL_SIGNS, at >> 2), 'cough'] : [],
        document: { traveler_nationality_country_code: pick(COUNTRIES, at) },
      }),
      captured_at,
      created_at: captured_at,
      updated_at: captured_at,
    }
    const { id, notification } = await send('/primary-screenings', {
      ...screening,
      captured_by_user_id: primary.id,
    })
    device.primary_screenings.push(onServer(screening, id))
    // The server decides whether there is a referral: one is added only if the answer brings it,
    // with the id and client_uuid given there.
    if (notification) await addReferral(at, screening, id, notification)
  }

  async function addReferral(
    at: number,
    screening: PrimaryScreening,
    screeningId: number,
    { id, client_uuid }: { id: number; client_uuid: string },
  ): Promise<void> {
    const hasCase = at % CASE_EACH === 0
    // Has a meaning only together with hasCase. Number 8 is case 1 and gives DISPOSITIONED; number
    // 4 has no case and no whole index, and its referral is simply OPEN.
    const caseStatus = pick(STATUSES, at / CASE_EACH)
    const isDone = caseStatus === 'DISPOSITIONED' || caseStatus === 'CLOSED'
    const { captured_at } = screening
    // Takes over the screening's shared fields, then replaces what is its own. The client_uuid
    // must follow the spread, or the referral would carry the screening's key.
    const referral: ReferralNotification = {
      ...onServer(screening, id),
      client_uuid,
      primary_screening_id: screening.client_uuid,
      primary_uuid: screening.client_uuid,
      notification_type: 'SECONDARY_REFERRAL',
      status: !hasCase ? 'OPEN' : isDone ? 'CLOSED' : 'IN_PROGRESS',
      priority: referralPriority(screening.temperature_value),
      reason_code: 'PRIMARY_SYMPTOMS_DETECTED',
      reason_text: 'Symptoms present.',
      assigned_role_key: 'POE_SECONDARY',
      assigned_user_id: null,
      opened_at: hasCase ? captured_at : null,
      closed_at: isDone ? captured_at : null,
      screener_name: primary.full_name,
    }
    device.notifications.push(referral)
    // From here on cases are counted by themselves: screening 24 becomes case 3.
    if (hasCase) await addCase(at / CASE_EACH, screening, screeningId, referral, caseStatus)
  }

  async function addCase(
    at: number,
    screening: PrimaryScreening,
    screeningId: number,
    referral: ReferralNotification,
    case_status: CaseStatus,
  ): Promise<void> {
    const { captured_at } = screening
    const isDone = case_status === 'DISPOSITIONED' || case_status === 'CLOSED'
    // The device's copy points to its screening and referral by client_uuid.
    const record: SecondaryCase = {
      ...makeRecordEnvelope(secondary),
      primary_screening_id: screening.client_uuid,
      notification_id: referral.client_uuid,
      opened_by_user_id: secondary.id,
      case_status,
      opened_at: captured_at,
      opened_timezone: 'UTC',
      created_at: captured_at,
      updated_at: captured_at,
      dispositioned_at: isDone ? captured_at : null,
      closed_at: case_status === 'CLOSED' ? captured_at : null,
      traveler_gender: screening.gender,
      traveler_full_name: screening.traveler_full_name,
      traveler_age_years: 20 + at,
      traveler_nationality_country_code: screening.traveler_nationality_country_code,
      temperature_value: screening.temperature_value,
      temperature_unit: 'C',
      triage_category: 'URGENT',
      phone_number: '+265 991 000 000',
      syndrome_classification: pick(['SARI', 'VHF', 'AWD'], at),
      risk_level: pick(RISKS, at),
      final_disposition: isDone ? 'REFERRED_HEALTH_FACILITY' : null,
    }
    // The server is given its own numbers for the links instead of the uuids, which stay in the
    // device's record. Alerts and contacts do the same with their case.
    const { id } = await send('/secondary-screenings', {
      ...record,
      notification_id: referral.id,
      primary_screening_id: screeningId,
    })
    const disease = pick(DISEASES.diseases, at)
    // The step replaces the status in the record, so a closed case is sent as IN_PROGRESS and then
    // as CLOSED. An OPEN case has no steps, and so its symptoms and suspected disease are not
    // sent.
    for (const step of STEPS[case_status])
      await send(`/secondary-screenings/${id}/sync`, {
        ...record,
        user_id: secondary.id,
        case_status: step,
        symptoms: [{ symptom_code: 'fever', is_present: 1 }],
        suspected_diseases: [{ disease_code: disease.id, rank_order: 1, confidence: 62 }],
      })
    device.secondary_screenings.push(onServer(record, id))
    // The risks go round in fours, one of them LOW, so 30 of 40 cases get an alert. Every second
    // case gets a contact.
    if (record.risk_level !== 'LOW') await addAlert(at, record, id, disease.name)
    if (at % 2 === 0) await addContact(at, record, id)
  }

  async function addAlert(at: number, record: SecondaryCase, caseId: number, disease: string): Promise<void> {
    const { client_uuid, risk_level, created_at } = record
    // Carries the case's time of creation instead of the present, so that alerts are spread over
    // the weeks as their cases are.
    const alert: CaseAlert = {
      ...makeRecordEnvelope(secondary),
      secondary_screening_id: client_uuid,
      generated_from: 'RULE_BASED',
      risk_level: risk_level!,
      alert_code: `CASE_${risk_level}`,
      alert_title: `Suspected ${disease}`,
      alert_details: 'Fever and cough on arrival.',
      routed_to_level: pick(LEVELS, at),
      ihr_tier: risk_level === 'CRITICAL' ? 'TIER_1_ALWAYS_NOTIFIABLE' : null,
      status: 'OPEN',
      acknowledged_by_user_id: null,
      acknowledged_at: null,
      closed_at: null,
      created_at,
    }
    const { id } = await send('/alerts', { ...alert, secondary_screening_id: caseId })
    device.alerts.push(onServer(alert, id))
  }

  async function addContact(at: number, record: SecondaryCase, caseId: number): Promise<void> {
    // The first word becomes the first name and everything after it the surname, so a name of many
    // words gives a long surname.
    const [first_names, ...surname] = pick(NAMES, at).split(' ')
    const contact: TracedContact = {
      client_uuid: newUuid(),
      created_by_user_id: secondary.id,
      country_code: 'QL',
      secondary_screening_id: record.client_uuid,
      surname: surname.join(' '),
      first_names: first_names!,
      sex: 'FEMALE',
      date_of_birth: null,
      nationality_country_code: 'KE',
      passport_number: null,
      phone: '+254 700 000 000',
      destination_address_text: null,
      destination_district_id: null,
      seat_number: `${at + 1}C`,
      contact_type: null,
      notes: null,
      record_version: 1,
      created_at: record.created_at,
      sync_status: 'UNSYNCED',
    }
    const { id } = await send('/traced-contacts', { ...contact, secondary_screening_id: caseId })
    device.traced_contacts.push(onServer(contact, id))
  }

  async function addReport(at: number): Promise<void> {
    // Eight numbers further means 8 × 180 minutes, so each report lies a day before the last:
    // report 0 is 8 hours old, report 1 is 32.
    const created_at = timeOf(60 + at * 8)
    const day = created_at.slice(0, 10)
    // Between 180 and 239: report 1 gives 217, report 2 gives 194.
    const total_screened = 180 + ((at * 37) % 60)
    // Every fifth report stands out with 48 people with symptoms; the others have 4 plus their
    // number, so report 3 has 7.
    const total_symptomatic = at % 5 ? 4 + at : 48
    // In every fourth report the genders add up to three fewer than were screened: report 0 has
    // 100 men and 77 women out of 180.
    const report: AggregatedSubmission = makeRecordEnvelope(dataOfficer, {
      submitted_by_user_id: dataOfficer.id,
      period_start: `${day} 00:00:00`,
      period_end: `${day} 23:59:59`,
      total_screened,
      total_male: 100,
      total_female: total_screened - 100 - (at % 4 ? 0 : 3),
      total_other: 0,
      total_unknown_gender: 0,
      total_symptomatic,
      total_asymptomatic: total_screened - total_symptomatic,
      notes: at % 3 ? null : 'Two coaches from the lake route were screened together after closing time.',
      template_id: 2,
      template_code: 'DAILY_POE_TALLY_V1',
      template_version: 1,
      template_values: [],
      is_local_draft: false,
      created_at,
    })
    const { id } = await send('/aggregated', buildAggregatedBody(report, dataOfficer.id))
    device.aggregated_submissions.push(onServer(report, id))
  }

  // One after the other, so the lists keep the order of the numbers and the picks below find the
  // same case and alert at each run.
  for (let at = 0; at < SCREENINGS; at += 1) await addScreening(at)
  for (let at = 0; at < REPORTS; at += 1) await addReport(at)

  // These are case 0 and the first alert, which is its own. With no case in progress or no alert
  // this would fail.
  const open = device.secondary_screenings.find(({ case_status }) => case_status === 'IN_PROGRESS')!
  return {
    device,
    parameters: {
      notificationId: open.notification_id!,
      secondaryUuid: open.client_uuid,
      id: String(device.alerts[0]!.id),
      templateId: '1',
    },
  }
}

import { reactive } from 'vue'
import { readSignedInUser } from '@/access/session'
import { APP_CONFIG } from '@/core/appConfig'
import { messageOf } from '@/core/errors'
import { requestJson } from '@/core/http'
import { isOnline } from '@/core/online'
import { isFlagSet } from '@/core/text'
import { dbGet, dbGetByIndex } from '@/db/operations'
import type { ReferralNotification, SecondaryCase } from '@/db/recordTypes'
import { STORES } from '@/db/schema'
import { serverIdOf } from '@/db/serverCopy'
import { CASE_FIELDS, CASE_LISTS, storedEntry, type CaseField } from '@/records/caseFields'
import type { CaseFormState } from '../caseFormState'
import type { CaseForm } from '../createCaseForm'

/** Whether a case stands on the server as it does here, check by check. Nothing is written anywhere. */

export interface Check {
  label: string
  pass: boolean
  detail: string
}

type ServerCase = Partial<SecondaryCase> & { notification?: Partial<ReferralNotification> | null }

interface VerifyPayload {
  [group: string]: Partial<Record<string, unknown>> | undefined
  engine?: {
    suspected_diseases_count?: number
    suspected_diseases?: { disease_code?: string }[]
    alert_raised?: boolean
    alert?: { alert_code?: string; status?: string } | null
    [field: string]: unknown
  }
  child_counts?: Partial<Record<string, number>>
}

/** What was asked of the server: its answer, or why there is none. */
interface Answer<T> {
  data: T | null
  status: number | null
}

const emptyIntegrityTest = () => ({
  running: false,
  ran: false,
  error: null as string | null,
  checks: [] as Check[],
  /** The referral as it is stored here, and as the server has it. */
  idb: null as ReferralNotification | null,
  server: null as Partial<ReferralNotification> | null,
})
type IntegrityTestState = ReturnType<typeof emptyIntegrityTest>

const FIELDS: Readonly<Record<string, readonly CaseField[]>> = {
  biodata: [
    'traveler_full_name',
    'traveler_gender',
    'traveler_age_years',
    'traveler_dob',
    'travel_document_type',
    'travel_document_number',
    'traveler_nationality_country_code',
    'residence_country_code',
    'phone_number',
  ],
  travel: [
    'journey_start_country_code',
    'conveyance_type',
    'conveyance_identifier',
    'arrival_datetime',
    'purpose_of_travel',
    'destination_district_code',
  ],
  vitals: [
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
  ],
  engine: ['syndrome_classification', 'risk_level'],
  disposition: [
    'final_disposition',
    'officer_notes',
    'followup_required',
    'followup_assigned_level',
    'dispositioned_at',
    'closed_at',
  ],
}
const GROUP_NAMES: Readonly<Record<string, string>> = {
  biodata: 'Biodata',
  travel: 'Travel',
  vitals: 'Vitals',
  engine: 'Engine',
  disposition: 'Disposition',
}
const TRIAGE: readonly CaseField[] = ['triage_category', 'emergency_signs_present', 'general_appearance']

const quoted = (value: unknown): string => `"${String(value ?? 'null')}"`
const isEmpty = (value: unknown): boolean => value === undefined || value === null || value === ''
const comparable = (value: unknown): string | null => (isEmpty(value) ? null : String(value).trim())

function labelOf(group: string, field: CaseField): string {
  const name = TRIAGE.includes(field) ? 'Triage' : GROUP_NAMES[group]
  return `${name} · ${field === 'traveler_nationality_country_code' ? 'nationality_country_code' : field}`
}

/** A flag that nobody set travels as 0. */
const sentValue = (record: SecondaryCase, field: CaseField): unknown =>
  CASE_FIELDS[field] === 'flag' ? storedEntry(field, record[field]) : record[field]

function fieldChecks(record: SecondaryCase, payload: VerifyPayload): Check[] {
  return Object.entries(FIELDS).flatMap(([group, fields]) =>
    fields.flatMap((field) => {
      const local = sentValue(record, field)
      const server = payload[group]?.[field]
      if (isEmpty(local) && isEmpty(server)) return []
      const pass = comparable(local) === comparable(server)
      const detail = pass
        ? `DB stored ${quoted(server)}`
        : `MISMATCH — local=${quoted(local)} server=${quoted(server)}`
      return [{ label: labelOf(group, field), pass, detail }]
    }),
  )
}

const storedRows = (name: keyof typeof CASE_LISTS, caseUuid: string) =>
  dbGetByIndex(CASE_LISTS[name], 'secondary_screening_id', caseUuid).catch(() => [])

/** The diseases as they are stored: an analysis that no disposition has saved yet was never sent. */
async function diseaseChecks(caseUuid: string, { engine = {} }: VerifyPayload): Promise<Check[]> {
  const codes = (rows: readonly { disease_code?: string }[] = []) =>
    rows.flatMap(({ disease_code: code }) => code || []).sort()
  const rows = (await storedRows('suspected_diseases', caseUuid)) as { disease_code: string }[]
  const [local, server] = [codes(rows), codes(engine.suspected_diseases)]
  const count = engine.suspected_diseases_count ?? 0
  const isSameCount = rows.length === count
  const isSameList = local.join() === server.join()
  const counted: Check = {
    label: 'Engine · suspected disease count matches DB',
    pass: isSameCount,
    detail: isSameCount
      ? `${count} disease(s) recorded`
      : `MISMATCH — engine produced ${rows.length}, DB has ${count} (sync dropped engine output)`,
  }
  const listed: Check = {
    label: 'Engine · disease_code list matches DB',
    pass: isSameList,
    detail: isSameList
      ? `[${server.join(', ')}]`
      : `MISMATCH — local=[${local.join(', ')}] server=[${server.join(', ')}]`,
  }
  return local.length || server.length ? [counted, listed] : [counted]
}

async function listChecks(caseUuid: string, { child_counts = {} }: VerifyPayload): Promise<Check[]> {
  const names = ['symptoms', 'exposures', 'actions', 'travel_countries'] as const
  const counts = await Promise.all(names.map(async (name) => (await storedRows(name, caseUuid)).length))
  return names.map((name, at) => {
    const [local, server] = [counts[at]!, child_counts[name] ?? 0]
    const isDropped = local > 0 && server === 0
    return {
      label: `Child · ${name.replace('_', ' ')} count IDB → DB`,
      pass: local === server,
      detail:
        local === server
          ? `${server} row(s) on server`
          : `MISMATCH — idb=${local} server=${server}${isDropped ? ' (sync dropped this child table)' : ''}`,
    }
  })
}

/** The disposition raises the alert; before it there is none to look for. */
async function alertCheck(caseUuid: string, { engine }: VerifyPayload): Promise<Check[]> {
  const alerts = await dbGetByIndex(STORES.ALERTS, 'secondary_screening_id', caseUuid).catch(() => [])
  if (!alerts.some(({ deleted_at }) => !deleted_at)) return []
  const pass = isFlagSet(engine?.alert_raised)
  return [
    {
      label: 'Engine · IHR alert reached alerts table',
      pass,
      detail: pass
        ? `alert_code=${engine?.alert?.alert_code} status=${engine?.alert?.status}`
        : 'Engine expected an alert but the DB has none for this case',
    },
  ]
}

function localChecks(idb: ReferralNotification | null, record: SecondaryCase | null): Check[] {
  const id = record && serverIdOf(record)
  return [
    {
      label: 'Notification exists in local IDB',
      pass: idb !== null,
      detail: idb ? `status=${idb.status} sync=${idb.sync_status}` : 'NOT FOUND in IDB',
    },
    {
      label: 'Notification status = IN_PROGRESS in IDB',
      pass: idb?.status === 'IN_PROGRESS',
      detail: idb ? quoted(idb.status) : 'n/a',
    },
    {
      label: 'Notification has server integer id in IDB',
      pass: Number(idb?.id) > 0,
      detail: idb ? `id=${idb.id ?? 'NULL'}` : 'n/a',
    },
    {
      label: 'Notification IDB sync_status = SYNCED',
      pass: idb?.sync_status === 'SYNCED',
      detail: idb ? quoted(idb.sync_status) : 'n/a',
    },
    {
      label: 'Secondary case has server id',
      pass: Number(id) > 0,
      detail: record ? `case.id=${id || 'NULL'} sync=${quoted(record.sync_status)}` : 'no case record',
    },
    {
      label: 'Secondary case sync_status = SYNCED',
      pass: record?.sync_status === 'SYNCED',
      detail: record ? quoted(record.sync_status) : 'n/a',
    },
  ]
}

function headerChecks(
  idb: ReferralNotification | null,
  record: SecondaryCase | null,
  held: ServerCase,
): Check[] {
  const referral = held.notification
  const ofReferral: Check[] = referral
    ? [
        {
          label: 'Server notification status = IN_PROGRESS or CLOSED',
          pass: ['IN_PROGRESS', 'CLOSED'].includes(String(referral.status)),
          detail: `server_notification.status=${quoted(referral.status)}`,
        },
        {
          label: 'IDB notification status matches server',
          pass: referral.status === idb?.status,
          detail: `server=${quoted(referral.status)} idb=${quoted(idb?.status)}`,
        },
      ]
    : []
  return [
    ...ofReferral,
    {
      label: 'Server case status matches local case status',
      pass: held.case_status === record?.case_status,
      detail: `server=${quoted(held.case_status)} local=${quoted(record?.case_status)}`,
    },
    {
      label: 'Server case sync_status = SYNCED',
      pass: held.sync_status === 'SYNCED',
      detail: `server_case.sync_status=${quoted(held.sync_status)}`,
    },
  ]
}

async function ask<T>(path: string, userId: number): Promise<Answer<T>> {
  const { ok, status, body } = await requestJson<T>(path, {
    query: { user_id: userId },
    timeoutMs: APP_CONFIG.SYNC_TIMEOUT_MS,
  })
  return { data: ok ? (body?.data ?? null) : null, status: status || null }
}

/** What the server says of the case, or the one line that tells why it says nothing. */
async function serverChecks(test: IntegrityTestState, { caseRecord }: CaseFormState): Promise<Check[]> {
  const { id: userId } = readSignedInUser()
  if (!isOnline()) return []
  const id = caseRecord && serverIdOf(caseRecord)
  const path = `/secondary-screenings/${encodeURIComponent(String(id))}`
  const found: Answer<ServerCase> = id && userId ? await ask(path, userId) : { data: null, status: null }
  if (!found.data || !caseRecord) {
    const detail = id
      ? `GET ${path} returned HTTP ${found.status ?? 'error'}`
      : 'Case has no server id yet — run Force Sync first'
    return [{ label: 'Server case + notification fetch', pass: false, detail }]
  }
  test.server = found.data.notification ?? null
  const header = headerChecks(test.idb, caseRecord, found.data)
  const verified = await ask<VerifyPayload>(`${path}/verify`, userId!)
  if (!verified.data)
    return [
      ...header,
      {
        label: 'Self-test endpoint /verify reachable',
        pass: false,
        detail: `GET ${path}/verify returned HTTP ${verified.status ?? 'error'}`,
      },
    ]
  const { client_uuid } = caseRecord
  return [
    ...header,
    ...fieldChecks(caseRecord, verified.data),
    ...(await diseaseChecks(client_uuid, verified.data)),
    ...(await listChecks(client_uuid, verified.data)),
    ...(await alertCheck(client_uuid, verified.data)),
  ]
}

export function createIntegrityTest({ state }: Pick<CaseForm, 'state'>) {
  const integrityTestState = reactive(emptyIntegrityTest())

  async function runIntegrityTest(): Promise<void> {
    const test = integrityTestState
    if (test.running) return
    Object.assign(test, emptyIntegrityTest(), { running: true })
    try {
      if (!state.routeUuid) {
        test.error = 'No notification UUID — page not fully loaded'
        return
      }
      try {
        test.idb = (await dbGet(STORES.NOTIFICATIONS, state.routeUuid)) ?? null
      } catch (error) {
        test.error = `IDB read failed: ${messageOf(error)}`
        return
      }
      const local = localChecks(test.idb, state.caseRecord)
      test.checks = [...local, ...(await serverChecks(test, state))]
      test.ran = true
    } catch (error) {
      test.error = messageOf(error)
    } finally {
      test.running = false
    }
  }

  return { integrityTestState, runIntegrityTest }
}

import { randomBytes, randomUUID } from 'node:crypto'
import type { ScopeCodes } from '@/db/recordTypes'
import type { PassSummary, SelfScreeningRecord, SelfScreeningSummary } from '@/db/selfScreeningRecord'
import type { Database } from '../store/database'
import type { Row } from '../store/table'
import { dayBefore, now } from '../times'
import { findPoe } from './geography'
import { codesOfPoe } from './places'

/** What a traveller declared before the journey, assessed, with the pass that was issued for it. */
export interface ServerSelfScreening extends Row, ScopeCodes {
  public_ref: string
  /** Makes the pass's token hard to guess. */
  code: string
  /** The screening that an officer's decision records: one, however often the decision arrives. */
  screening_uuid: string
  declared: SelfScreeningRecord
  pass_status: 'ISSUED' | 'USED' | 'REVOKED' | 'EXPIRED'
  used_at: string | null
  used_by_user_id: number | null
  used_by_name: string | null
  linked_primary_screening_id: number | null
  alert: {
    status: string
    acknowledged_at: string | null
    closed_at: string | null
    close_note: string | null
  } | null
  created_at: string
  /** Which of the demonstration passes it is. */
  demo_case: string | null
}

export const selfScreeningsOf = (database: Database) => database.table<ServerSelfScreening>('self_screenings')

export const findSelfScreening = (database: Database, reference: string): ServerSelfScreening | undefined =>
  selfScreeningsOf(database).where('public_ref', reference)[0]

export const tokenOf = ({ public_ref, code }: ServerSelfScreening): string => `${public_ref}.${code}`

/** What anybody who holds the pass may see: no health data, and of the name only the initials. */
export function passOf(row: ServerSelfScreening): PassSummary {
  const { declared } = row
  const words = (declared.full_name ?? '').split(' ').filter(Boolean)
  return {
    public_ref: row.public_ref,
    name_initial: words.map((word) => `${word[0]}.`).join(' '),
    intended_poe_name: declared.poe_name ?? null,
    intended_poe_code: row.poe_code,
    expected_arrival_date: declared.arrival ?? null,
    issued_at: row.created_at,
    pass_status: row.pass_status,
  }
}

export function recordOf(row: ServerSelfScreening): SelfScreeningRecord {
  const { pass_status, created_at, used_at, used_by_name, linked_primary_screening_id, alert } = row
  return {
    ...row.declared,
    public_ref: row.public_ref,
    pass_status,
    created_at,
    used_at,
    used_by_name,
    linked_primary_screening_id,
    alert,
  }
}

export function summaryOf(row: ServerSelfScreening): SelfScreeningSummary {
  const { declared } = row
  return {
    public_ref: row.public_ref,
    name: declared.full_name ?? null,
    sex: declared.sex ?? null,
    age_years: declared.age_years ?? null,
    poe_code: row.poe_code,
    poe_name: declared.poe_name ?? null,
    intended_poe_code: row.poe_code,
    expected_arrival_date: declared.arrival ?? null,
    risk_band: declared.risk_band ?? null,
    is_flagged: declared.is_flagged ? 1 : 0,
    reason_labels: declared.reason_labels ?? [],
    suspected_name: declared.suspected ?? null,
    suspected_confidence: declared.suspected_confidence ?? null,
    pass_status: row.pass_status,
    has_alert: row.alert && row.alert.status !== 'CLOSED' ? 1 : 0,
    created_at: row.created_at,
  }
}

/** Files a declaration and issues its pass. */
export function issuePass(
  database: Database,
  poeCode: string,
  declared: SelfScreeningRecord,
  {
    pass_status = 'ISSUED',
    demo_case = null,
  }: Partial<Pick<ServerSelfScreening, 'pass_status' | 'demo_case'>> = {},
): ServerSelfScreening {
  const table = selfScreeningsOf(database)
  const poe = findPoe(database, poeCode)
  const at = now()
  const row: ServerSelfScreening = {
    id: table.newId(),
    public_ref: `SS-${randomBytes(4).toString('hex').toUpperCase()}`,
    code: randomBytes(16).toString('hex'),
    screening_uuid: randomUUID(),
    ...codesOfPoe(database, poeCode),
    declared: {
      arrival: dayBefore(0),
      ...declared,
      poe_code: poeCode,
      poe_name: poe?.poe_name,
      district_name: poe?.district,
      province_name: poe?.admin_level_1,
    },
    pass_status,
    used_at: pass_status === 'USED' ? at : null,
    used_by_user_id: null,
    used_by_name: null,
    linked_primary_screening_id: null,
    alert: declared.is_flagged
      ? { status: 'OPEN', acknowledged_at: null, closed_at: null, close_note: null }
      : null,
    created_at: at,
    demo_case,
  }
  database.write(table.change(row))
  return row
}

import type { ScopeCodes } from '@/db/recordTypes'
import type { Database } from '../store/database'
import { casesOf } from './cases'
import { number, storeReceived, text, version, type Body, type FieldsOf, type ReceivedRecord } from './fields'
import { codesOf } from './scope'

const ALERT_FIELDS = {
  reference_data_version: text,
  created_by_user_id: number,
  generated_from: text,
  risk_level: text,
  alert_code: text,
  alert_title: text,
  alert_details: text,
  routed_to_level: text,
  ihr_tier: text,
  device_id: text,
  app_version: text,
  platform: text,
  record_version: version,
}

export interface ServerAlert extends ReceivedRecord, ScopeCodes, FieldsOf<typeof ALERT_FIELDS> {
  /** The case's number here. */
  case_id: number
  status: 'OPEN' | 'ACKNOWLEDGED' | 'CLOSED'
}

export const alertsOf = (database: Database) => database.table<ServerAlert>('alerts')

/** Stores an alert once for each `client_uuid`; none when its case is not known here. */
export function storeAlert(database: Database, body: Body): ServerAlert | undefined {
  const cases = casesOf(database)
  const reference = body.secondary_screening_id
  const found = cases.get(Number(reference)) ?? cases.where('client_uuid', String(reference))[0]
  if (!found) return undefined
  return storeReceived(database, alertsOf(database), ALERT_FIELDS, body, {
    ...codesOf(found),
    case_id: found.id,
    status: 'OPEN',
  })
}

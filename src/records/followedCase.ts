import { parseRecordTime } from '@/core/recordTime'
import { newUuid } from '@/core/ids'
import { inTransaction, plainCopy, type WriteTransaction } from '@/db/operations'
import type { CaseAlert, SecondaryCase } from '@/db/recordTypes'
import { nextVersion, versionOf } from '@/db/recordVersion'
import { STORES } from '@/db/schema'
import { asServerCopy, hasUnsentWork } from '@/db/serverCopy'
import { riskWeight } from './alertRules'
import type { ServerCaseCopy } from './caseCopy'
import { CASE_LIST_NAMES, CASE_LISTS, CASE_ROW_STORES } from './caseFields'
import { isFinished } from './caseOutcome'

/*
 * Two officers may have one traveller's case open, and one of them finishes it. That outcome stands: what the
 * other one's phone still holds gives way to it.
 */

const instant = (value: unknown) => parseRecordTime(value)?.getTime()

/** Whether what the server holds is this device's own ending of the case, whose answer got lost on the way. */
export const isOwnEnding = (own: SecondaryCase, there: Partial<SecondaryCase>): boolean =>
  isFinished(own) &&
  instant(own.dispositioned_at) !== undefined &&
  instant(own.dispositioned_at) === instant(there.dispositioned_at) &&
  (there.risk_level === undefined || (there.risk_level ?? null) === (own.risk_level ?? null))

/** What the device itself knows of a case, whoever worked on it. */
const KEPT_FIELDS = [
  'client_uuid',
  'notification_id',
  'primary_screening_id',
  'country_code',
  'province_code',
  'pheoc_code',
  'district_code',
  'poe_code',
  'opened_by_user_id',
  'opened_at',
  'opened_timezone',
  'created_by_user_id',
  'created_at',
  'device_id',
  'app_version',
  'platform',
  'reference_data_version',
] as const

const isRow = (row: unknown): row is { client_uuid?: string } => row !== null && typeof row === 'object'

async function replaceLists(transaction: WriteTransaction, caseUuid: string, there: ServerCaseCopy) {
  for (const store of CASE_ROW_STORES)
    for (const key of await transaction.keysByIndex(store, 'secondary_screening_id', caseUuid))
      transaction.delete(store, key)
  for (const name of CASE_LIST_NAMES)
    for (const row of (there[name] ?? []).filter(isRow))
      transaction.put(CASE_LISTS[name], {
        ...row,
        client_uuid: row.client_uuid || newUuid(),
        secondary_screening_id: caseUuid,
      })
}

/**
 * The alert that this device raised with its own ending. One that is graver than what holds goes out all the
 * same: somebody saw a reason to fear worse.
 */
async function settleAlerts(transaction: WriteTransaction, caseUuid: string, there: ServerCaseCopy) {
  const isGraver = (alert: CaseAlert) => riskWeight(alert) > riskWeight({ risk_level: there.risk_level })
  for (const key of await transaction.keysByIndex(STORES.ALERTS, 'secondary_screening_id', caseUuid)) {
    const alert = await transaction.get(STORES.ALERTS, key)
    if (!alert || alert.deleted_at || !hasUnsentWork(alert) || isGraver(alert)) continue
    transaction.put(STORES.ALERTS, {
      ...asServerCopy({ ...alert, deleted_reason: 'DUPLICATE' as const }),
      deleted_at: alert.updated_at ?? alert.created_at,
    })
  }
}

/** Lays the ending that the server holds over this device's case, with its lists, its referral and its alert. */
export async function followEnding(caseUuid: string, answer: ServerCaseCopy): Promise<void> {
  const {
    notification: _referral,
    primary_screening: _screening,
    ...there
  } = plainCopy(answer) as object & ServerCaseCopy & { notification?: unknown; primary_screening?: unknown }
  const stores = [STORES.SECONDARY_SCREENINGS, ...CASE_ROW_STORES, STORES.NOTIFICATIONS, STORES.ALERTS]
  await inTransaction(stores, 'The finished case was not taken over', async (transaction) => {
    const stored = await transaction.get(STORES.SECONDARY_SCREENINGS, caseUuid)
    if (!stored) return
    const kept = Object.fromEntries(KEPT_FIELDS.map((field) => [field, stored[field]]))
    const fields: Partial<SecondaryCase> = { ...there }
    for (const name of CASE_LIST_NAMES) delete (fields as Partial<ServerCaseCopy>)[name]
    const copy = asServerCopy({ ...fields, ...kept }) as SecondaryCase
    const record_version = Math.max(nextVersion(stored), versionOf(copy))
    transaction.put(STORES.SECONDARY_SCREENINGS, {
      ...copy,
      record_version,
      last_synced_record_version: record_version,
      // A bare state is followed too; whoever opens the case asks for the rest.
      is_partial: !CASE_LIST_NAMES.some((name) => there[name]),
    })
    await replaceLists(transaction, caseUuid, there)
    await settleAlerts(transaction, caseUuid, there)
    const referral = await transaction.get(STORES.NOTIFICATIONS, stored.notification_id ?? '')
    if (referral && referral.status !== 'CLOSED')
      transaction.put(STORES.NOTIFICATIONS, {
        ...referral,
        status: 'CLOSED',
        // Nothing of it is left to send, so its version stays.
        closed_at: copy.dispositioned_at ?? copy.closed_at ?? null,
      })
  })
}

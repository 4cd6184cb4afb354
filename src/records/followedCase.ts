import { parseRecordTime } from '@/core/recordTime'
import { merge } from '@/db/merge'
import { inTransaction } from '@/db/operations'
import type { SecondaryCase } from '@/db/recordTypes'
import { nextVersion, versionOf } from '@/db/recordVersion'
import { STORES } from '@/db/schema'
import { asServerCopy } from '@/db/serverCopy'
import { partsOf, type ServerCaseCopy } from './caseCopy'
import { CASE_ROW_STORES, type CaseListName } from './caseFields'
import { dropCoveredAlerts } from './caseMerge'
import { isFinished } from './caseOutcome'
import { replaceList } from './caseRows'
import { rowsNow, SENT_LIST_NAMES } from './caseState'
import { allLeftOut } from './leftOut'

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

/**
 * Lays the ending that the server holds over this device's case, with its lists, its referral and its alert. Tells
 * whether it lacks a finding that was made here.
 */
export async function storeEnding(caseUuid: string, answer: ServerCaseCopy): Promise<boolean> {
  const { fields, lists } = partsOf(answer)
  const stores = [STORES.SECONDARY_SCREENINGS, ...CASE_ROW_STORES, STORES.NOTIFICATIONS, STORES.ALERTS]
  return inTransaction(stores, 'The finished case was not taken over', async (transaction) => {
    const stored = await transaction.get(STORES.SECONDARY_SCREENINGS, caseUuid)
    if (!stored) return false
    const { left_out, hasFindings } = allLeftOut(stored, await rowsNow(transaction, caseUuid), answer)
    const kept = Object.fromEntries(KEPT_FIELDS.map((field) => [field, stored[field]]))
    const copy = asServerCopy({ ...fields, ...kept }) as SecondaryCase
    const record_version = Math.max(nextVersion(stored), versionOf(copy))
    transaction.put(STORES.SECONDARY_SCREENINGS, {
      ...copy,
      // Two may hear of it at once: the second finds nothing new.
      left_out: merge(null, left_out, stored.left_out ?? {}),
      record_version,
      last_synced_record_version: record_version,
      // A bare state is followed too; whoever opens the case asks for the rest.
      is_partial: !lists.length,
    })
    const told = new Map<CaseListName, object[]>(lists)
    for (const name of SENT_LIST_NAMES) await replaceList(transaction, caseUuid, name, told.get(name) ?? [])
    await dropCoveredAlerts(transaction, caseUuid, answer)
    const referral = await transaction.get(STORES.NOTIFICATIONS, stored.notification_id ?? '')
    if (referral && referral.status !== 'CLOSED')
      transaction.put(STORES.NOTIFICATIONS, {
        ...referral,
        status: 'CLOSED',
        // Nothing of it is left to send, so its version stays.
        closed_at: copy.dispositioned_at ?? copy.closed_at ?? null,
      })
    return hasFindings
  })
}

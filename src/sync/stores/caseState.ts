import { getDeviceId } from '@/db/device'
import { dbCountByIndex } from '@/db/operations'
import type { SecondaryCase } from '@/db/recordTypes'
import { serverIdOf } from '@/db/serverCopy'
import { CASE_LISTS } from '@/records/caseFields'
import { isFinished } from '@/records/caseOutcome'
import { isUpToDate } from '../recordState'

/** The stores whose rows belong to a case. */
export const CASE_ROW_STORES = Object.values(CASE_LISTS)

export async function hasChildRows(caseUuid: string): Promise<boolean> {
  if (!caseUuid) return false
  for (const store of CASE_ROW_STORES) {
    const rows = await dbCountByIndex(store, 'secondary_screening_id', caseUuid).catch(() => 0)
    if (rows > 0) return true
  }
  return false
}

/**
 * A copy of another device's case that was stored without saying which version it is. It holds less than
 * the server does, and must never go back there.
 */
export const isForeignCopy = (record: SecondaryCase): boolean =>
  record.sync_status === 'SYNCED' &&
  record.last_synced_record_version == null &&
  Boolean(record.device_id) &&
  record.device_id !== getDeviceId()

/** Whether the server has the case's header but not all that is known of the case. */
export async function needsPhase2(record: SecondaryCase): Promise<boolean> {
  if (!serverIdOf(record) || isUpToDate(record) || isForeignCopy(record)) return false
  return (
    isFinished(record) ||
    Boolean(record.syndrome_classification || record.risk_level || record.final_disposition) ||
    hasChildRows(record.client_uuid)
  )
}

import { newUuid } from '@/core/ids'
import { inTransaction, plainCopy } from '@/db/operations'
import type { SecondaryCase } from '@/db/recordTypes'
import { STORES } from '@/db/schema'
import { asServerCopy, hasUnsentWork } from '@/db/serverCopy'
import { CASE_LIST_NAMES, CASE_LISTS, CASE_ROW_STORES, type CaseListName } from './caseFields'

/** A case as the server answers it: its lists are members, and what it hangs on may lie within. */
export type ServerCaseCopy = Partial<SecondaryCase> &
  Partial<Record<CaseListName, object[] | null>> & { client_uuid: string }

const isRow = (row: unknown): row is { client_uuid?: string } => row !== null && typeof row === 'object'

/**
 * Stores a case that the server answered, with its lists, when it is newer than this device's copy. Changes
 * that are still on their way are never overwritten: the upload settles which state is the last. Tells
 * whether it was taken.
 */
export async function storeCaseCopy(answered: ServerCaseCopy, referralUuid?: string): Promise<boolean> {
  const {
    notification: _referral,
    primary_screening: _screening,
    ...copy
  } = plainCopy(answered) as ServerCaseCopy & { notification?: unknown; primary_screening?: unknown }
  const lists = CASE_LIST_NAMES.map((name) => [name, (copy[name] ?? []).filter(isRow)] as const)
  for (const name of CASE_LIST_NAMES) delete copy[name]
  const stores = [STORES.SECONDARY_SCREENINGS, ...CASE_ROW_STORES]
  return inTransaction(stores, 'The copy of a case was not stored', async (transaction) => {
    const stored = await transaction.get(STORES.SECONDARY_SCREENINGS, copy.client_uuid)
    const isNewer =
      !stored ||
      stored.is_partial ||
      (Number(copy.record_version) || 0) > (Number(stored.record_version) || 0)
    if (!isNewer || (stored && hasUnsentWork(stored))) return false
    // The server names referral and screening by its own numbers; what leads to this device's stays.
    const links = {
      notification_id: referralUuid ?? stored?.notification_id ?? copy.notification_id,
      primary_screening_id: stored?.primary_screening_id ?? copy.primary_screening_id,
    }
    transaction.put(STORES.SECONDARY_SCREENINGS, asServerCopy({ ...copy, ...links }))
    for (const [name, rows] of lists) {
      // A list that the server does not have says nothing about this device's.
      if (!rows.length) continue
      const store = CASE_LISTS[name]
      for (const key of await transaction.keysByIndex(store, 'secondary_screening_id', copy.client_uuid))
        transaction.delete(store, key)
      for (const row of rows)
        transaction.put(store, {
          ...row,
          client_uuid: row.client_uuid || newUuid(),
          secondary_screening_id: copy.client_uuid,
        })
    }
    return true
  })
}

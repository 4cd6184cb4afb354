import type { WriteTransaction } from '@/db/operations'
import { CASE_LISTS, type CaseListName } from './caseFields'

/** One of a case's lists, in place of the one that is stored. */
export async function replaceList(
  transaction: WriteTransaction,
  caseUuid: string,
  name: CaseListName,
  rows: readonly object[],
): Promise<void> {
  const store = CASE_LISTS[name]
  for (const key of await transaction.keysByIndex(store, 'secondary_screening_id', caseUuid))
    transaction.delete(store, key)
  for (const row of rows) transaction.put(store, { ...row, secondary_screening_id: caseUuid })
}

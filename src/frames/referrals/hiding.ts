import { inTransaction } from '@/db/operations'
import type { DeletedReason, ReferralNotification, SecondaryCase } from '@/db/recordTypes'
import { STORES, type StoreName } from '@/db/schema'
import { CASE_ROW_STORES } from '@/records/caseFields'
import { casesOfReferral } from '@/records/casesOfReferral'
import { serverNow } from '@/sync/serverTime'

/* Records that are not listed any more stay on the device, with the reason. */

interface Hideable {
  deleted_at?: string | null
  deleted_reason?: DeletedReason | null
}

export const hidden = <T extends Hideable>(record: T, deleted_reason: DeletedReason): T => ({
  ...record,
  deleted_at: serverNow(),
  deleted_reason,
  updated_at: serverNow(),
})

export const restored = <T extends Hideable>(record: T): T => ({
  ...record,
  deleted_at: null,
  deleted_reason: null,
  updated_at: serverNow(),
})

/** Changes a case and the rows of its lists together. */
async function changeCase(
  { client_uuid }: SecondaryCase,
  change: <T extends Hideable>(record: T) => T | null,
): Promise<void> {
  const stores = [STORES.SECONDARY_SCREENINGS, ...CASE_ROW_STORES]
  await inTransaction(stores, 'hiding aborted', async (transaction) => {
    const changeOne = async (store: StoreName, key: IDBValidKey) => {
      const stored = (await transaction.get(store, key)) as Hideable | undefined
      const changed = stored && change(stored)
      if (changed) transaction.put(store, changed)
    }
    await changeOne(STORES.SECONDARY_SCREENINGS, client_uuid)
    for (const store of CASE_ROW_STORES)
      for (const key of await transaction.keysByIndex(store, 'secondary_screening_id', client_uuid))
        await changeOne(store, key)
  })
}

/** Hides a case with the referral that the server no longer lists. */
export const hideCase = (stored: SecondaryCase): Promise<void> =>
  changeCase(stored, (record) => (record.deleted_at ? null : hidden(record, 'STALE')))

/** The cases that were hidden with a referral come back with it. */
export async function restoreCasesOf(referral: ReferralNotification): Promise<void> {
  for (const stored of await casesOfReferral(referral))
    if (stored.deleted_reason === 'STALE')
      await changeCase(stored, (record) => (record.deleted_reason === 'STALE' ? restored(record) : null))
}

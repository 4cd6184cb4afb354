import { dbGetManyByIndex } from '@/db/indexReads'
import type { CaseSuspectedDisease } from '@/db/recordTypes'
import { STORES } from '@/db/schema'
import type { CaseRow } from './rows'

const LOOKED_UP_AT_ONCE = 100

/** A case that is written to has a new row, and is looked up again. */
const known = new WeakMap<CaseRow, readonly string[]>()

const listed = ({ disease }: CaseRow) => (disease ? [disease] : [])

const firstOf = (suspects: readonly CaseSuspectedDisease[]) =>
  suspects
    .filter(({ disease_code, rank_order }) => disease_code && !(rank_order > 1))
    .map(({ disease_code }) => disease_code)

/** What the engine suspected first in each case: as this device has it, else as the server tells. */
export async function findSuspects(
  cases: readonly CaseRow[],
  isWanted: () => boolean,
): Promise<readonly string[]> {
  const unknown = cases.filter((row) => !row.isListed && !known.has(row))
  for (let at = 0; at < unknown.length && isWanted(); at += LOOKED_UP_AT_ONCE) {
    const some = unknown.slice(at, at + LOOKED_UP_AT_ONCE)
    const lists = await dbGetManyByIndex(
      STORES.SECONDARY_SUSPECTED_DISEASES,
      'secondary_screening_id',
      some.map(({ uuid }) => uuid),
    )
    some.forEach((row, each) => known.set(row, lists[each]!.length ? firstOf(lists[each]!) : listed(row)))
  }
  return cases.flatMap((row) => known.get(row) ?? listed(row))
}

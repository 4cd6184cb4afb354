import { emitPageEvent } from '@/core/pageEvents'
import { readJson, writeJson } from '@/core/storage'
import type { SecondaryCase } from '@/db/recordTypes'

/* What others did to a case while an officer of this phone worked on it, until that officer has heard of it. */

const STORAGE_KEY = 'CASE_NOTICES_V1'
const MOST_KEPT = 50

export interface CaseNotice {
  /**
   * "overtaken": somebody else had finished it first. "voided": the traveller's screening was. "decided-without": it
   * was finished without findings that a colleague had entered. "contradicted": both entered something else.
   */
  kind: 'overtaken' | 'voided' | 'decided-without' | 'contradicted'
  caseUuid: string
  userId: number | null
}

/** Whether a notice says what another one has said, or more. */
const covers = (one: CaseNotice) => (other: CaseNotice) =>
  one.caseUuid === other.caseUuid &&
  one.userId === other.userId &&
  (one.kind === other.kind || one.kind === 'overtaken')

const readAll = (): CaseNotice[] => {
  const stored = readJson(STORAGE_KEY)
  return Array.isArray(stored) ? stored : []
}

/** Who worked on a case last on this phone. */
export const officerOf = ({ saved_by_user_ids, opened_by_user_id }: SecondaryCase): number | null =>
  saved_by_user_ids?.at(-1) ?? opened_by_user_id

export function noteForOfficer(notice: CaseNotice): void {
  const others = readAll().filter((each) => !covers(notice)(each))
  writeJson(STORAGE_KEY, [...others, notice].slice(-MOST_KEPT))
  emitPageEvent('case-notice')
}

/** Tells all who worked on a case on this phone that another ending of it stands. */
export function noteOvertaken(record: SecondaryCase, caseUuid = record.client_uuid): void {
  const drafted = Object.keys(record.form_draft ?? {}).map(Number)
  for (const userId of new Set([...drafted, ...(record.saved_by_user_ids ?? []), officerOf(record)]))
    noteForOfficer({ kind: 'overtaken', caseUuid, userId })
}

export const caseNoticesFor = (userId: number | null | undefined): CaseNotice[] =>
  userId ? readAll().filter((each) => each.userId === userId) : []

export function forgetNotice(notice: CaseNotice): void {
  writeJson(
    STORAGE_KEY,
    readAll().filter((each) => !covers(notice)(each)),
  )
}

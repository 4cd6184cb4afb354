import { emitPageEvent } from '@/core/pageEvents'
import { readJson, writeJson } from '@/core/storage'
import type { SecondaryCase } from '@/db/recordTypes'
import { draftersOf } from '@/records/caseOfficers'

/* What others did to a case while an officer of this phone worked on it, until that officer has heard of it. */

const STORAGE_KEY = 'CASE_NOTICES_V1'
const MOST_KEPT = 50

export interface CaseNotice {
  /**
   * "overtaken": somebody else had finished it first. "voided": the traveller's screening was. "decided-without": it
   * was finished without findings that a colleague had entered. "contradicted": both entered something else.
   * "found": a colleague found what he had ruled out. "cancelled": the traveller's referral was.
   */
  kind: 'overtaken' | 'voided' | 'cancelled' | 'decided-without' | 'contradicted' | 'found'
  caseUuid: string
  userId: number | null
  /** The signs and exposures that were found. */
  found?: string[]
}

/** Whether a notice says what another one has said, or more. */
const covers = (one: CaseNotice) => (other: CaseNotice) =>
  one.caseUuid === other.caseUuid &&
  one.userId === other.userId &&
  (one.kind === other.kind || one.kind === 'overtaken')

/** Another tab may hear of it first, whose officer is somebody else. */
globalThis.addEventListener?.('storage', ({ key }) => {
  if (key === STORAGE_KEY) emitPageEvent('case-notice')
})

const readAll = (): CaseNotice[] => {
  const stored = readJson(STORAGE_KEY)
  return Array.isArray(stored) ? stored : []
}

export function noteForOfficer(notice: CaseNotice): void {
  const all = readAll()
  const others = all.filter((each) => !covers(notice)(each))
  const told = all.filter(covers(notice)).flatMap(({ found = [] }) => found)
  const found = [...new Set([...told, ...(notice.found ?? [])])]
  writeJson(STORAGE_KEY, [...others, { ...notice, found }].slice(-MOST_KEPT))
  emitPageEvent('case-notice')
}

/** Tells an officer of what he had ruled out and a colleague has found. */
export function noteFound(caseUuid: string, userId: number | null, found: string[]): void {
  if (found.length) noteForOfficer({ kind: 'found', caseUuid, userId, found })
}

/** Tells all who worked on a case on this phone that another ending of it stands. */
export function noteOvertaken(record: SecondaryCase, caseUuid = record.client_uuid): void {
  for (const userId of new Set([...draftersOf(record), ...(record.saved_by_user_ids ?? [])]))
    noteForOfficer({ kind: 'overtaken', caseUuid, userId })
}

export const caseNoticesFor = (userId: number | null | undefined): CaseNotice[] =>
  userId ? readAll().filter((each) => each.userId === userId) : []

export function forgetNotice(notice: CaseNotice): void {
  writeJson(
    STORAGE_KEY,
    readAll().filter((each) => !covers(notice)(each)),
  )
  emitPageEvent('case-notice')
}

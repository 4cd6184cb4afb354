import { emitPageEvent } from '@/core/pageEvents'
import { readJson, writeJson } from '@/core/storage'

/* Cases that somebody else had finished before this device's answers arrived: their officer has yet to hear of it. */

const STORAGE_KEY = 'CASES_OVERTAKEN_V1'
const MOST_KEPT = 50

export interface OvertakenCase {
  caseUuid: string
  /** Whose answers were not taken. */
  userId: number | null
}

const readAll = (): OvertakenCase[] => {
  const stored = readJson(STORAGE_KEY)
  return Array.isArray(stored) ? stored : []
}

export function noteOvertaken(caseUuid: string, userId: number | null): void {
  const others = readAll().filter((each) => each.caseUuid !== caseUuid)
  writeJson(STORAGE_KEY, [...others, { caseUuid, userId }].slice(-MOST_KEPT))
  emitPageEvent('case-overtaken')
}

export const overtakenCasesOf = (userId: number | null | undefined): OvertakenCase[] =>
  userId ? readAll().filter((each) => each.userId === userId) : []

export const forgetOvertaken = (caseUuid: string): void =>
  void writeJson(
    STORAGE_KEY,
    readAll().filter((each) => each.caseUuid !== caseUuid),
  )

import { roleScope } from '@/access/scope'
import { readSignedInUser } from '@/access/session'
import { readJson, removeKey, writeJson } from '@/core/storage'
import type { AlertView } from '@/db/alertTypes'
import type { CaseFile } from '@/records/caseFile'

/* The last case files seen on this device, for work without a network. */

const INDEX_KEY = 'AWR_CACHE_INDEX_V1'
const keyOf = (alertId: number) => `AWR_CACHE_${alertId}`
const MOST_KEPT = 25
const DROPPED_AT_ONCE = 5

interface CachedCaseFile {
  data: CaseFile
  cached_at: string
  /** Phones go from hand to hand, and a case file says what its reader may do. */
  for: string
}

function readerNow(): string {
  const user = readSignedInUser()
  return [user.id, user.role_key, roleScope(user).code].join('|')
}

/** Newest first. */
function readIndex(): number[] {
  const stored = readJson(INDEX_KEY)
  return Array.isArray(stored) ? stored.filter((id): id is number => typeof id === 'number') : []
}

function keepOnly(ids: number[], count: number): number[] {
  for (const id of ids.slice(count)) removeKey(keyOf(id))
  return ids.slice(0, count)
}

/** Makes room in the device's small storage. Tells whether there is more than before. */
export function dropOldestCaseFiles(): boolean {
  const ids = readIndex()
  return ids.length > 0 && writeJson(INDEX_KEY, keepOnly(ids, Math.max(0, ids.length - DROPPED_AT_ONCE)))
}

/** Only what the officer who is signed in now has seen in the same role and place. */
export function readCachedCaseFile(alertId: number): CachedCaseFile | null {
  const entry = readJson<CachedCaseFile>(keyOf(alertId))
  return entry?.data && typeof entry.data === 'object' && entry.for === readerNow() ? entry : null
}

export function cacheCaseFile(alertId: number, data: CaseFile | null | undefined): void {
  if (alertId && data) store(alertId, { data, cached_at: new Date().toISOString(), for: readerNow() })
}

/** Brings a copy up to date, whoever has read it. */
export function changeCaseFile(alertId: number, change: (file: CaseFile) => CaseFile): void {
  const entry = readJson<CachedCaseFile>(keyOf(alertId))
  if (entry?.data) store(alertId, { ...entry, data: change(entry.data) })
}

function store(alertId: number, entry: CachedCaseFile): void {
  const isStored =
    writeJson(keyOf(alertId), entry) || (dropOldestCaseFiles() && writeJson(keyOf(alertId), entry))
  if (!isStored) return
  const others = readIndex().filter((id) => id !== alertId)
  writeJson(INDEX_KEY, keepOnly([alertId, ...others], MOST_KEPT))
}

export interface CachedAlert {
  id: number
  cached_at: string
  alert: AlertView | null
}

/** The alerts whose case files this officer has on the device, the latest first. */
export const listCachedCaseFiles = (): CachedAlert[] =>
  readIndex().flatMap((id) => {
    const entry = readCachedCaseFile(id)
    return entry ? [{ id, cached_at: entry.cached_at, alert: entry.data.alert ?? null }] : []
  })

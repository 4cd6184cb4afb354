import { APP_CONFIG } from '@/core/appConfig'
import { refusal } from '@/core/http'
import { dbGet } from '@/db/operations'
import type { SecondaryCase } from '@/db/recordTypes'
import { STORES } from '@/db/schema'
import { serverIdOf } from '@/db/serverCopy'
import { patchRecord } from './recordState'
import { reportedRequest } from './reportedRequest'
import type { StoredAnswer, UploadOutcome } from './uploadOutcome'

const STORE = STORES.SECONDARY_SCREENINGS
/** A case form saves often; no server is restored that often. */
const CONFIRMED_FOR_MS = 600_000
const confirmedAt = new Map<string, number>()

type Confirmation = Exclude<UploadOutcome, { kind: 'refused' }> | { kind: 'lost' }

export const noteCaseNumber = (caseUuid: string, id: number | string): void =>
  void confirmedAt.set(`${caseUuid} ${id}`, Date.now())

/**
 * The server's number of a case as it is today. A server that was restored from a backup gives numbers out
 * anew: the one that this device remembers may be a stranger's, whose case would be overwritten. A lost case
 * goes back into the queue, to be opened again.
 */
export async function confirmCaseNumber(record: SecondaryCase): Promise<Confirmation> {
  const { client_uuid } = record
  const id = serverIdOf(record)
  if (!id) return { kind: 'lost' }
  if (Date.now() - (confirmedAt.get(`${client_uuid} ${id}`) ?? -Infinity) < CONFIRMED_FOR_MS)
    return { kind: 'stored', id }
  const result = await reportedRequest<StoredAnswer>(
    `/secondary-screenings/${encodeURIComponent(String(id))}`,
    { timeoutMs: APP_CONFIG.SYNC_TIMEOUT_MS },
  )
  const { body, status, failure } = result
  if (!body) return { kind: 'unheard', why: refusal(result)!, failure }
  const holder = body.data?.client_uuid
  if (status === 404 || (holder && holder !== client_uuid)) {
    await patchRecord(STORE, client_uuid, null, (stored) =>
      serverIdOf(stored) === id ? { ...stored, id: null, server_id: null, sync_status: 'UNSYNCED' } : stored,
    )
    return { kind: 'lost' }
  }
  noteCaseNumber(client_uuid, id)
  return { kind: 'stored', id }
}

/** The server's number of a case that other records name by its local key; null while it has none. */
export async function serverIdOfCase(caseUuid: string | null): Promise<number | string | null> {
  const record = caseUuid ? await dbGet(STORE, caseUuid).catch(() => null) : null
  const confirmed = record && (await confirmCaseNumber(record))
  if (confirmed?.kind === 'unheard') throw new Error(confirmed.why)
  return confirmed?.kind === 'stored' ? confirmed.id : null
}

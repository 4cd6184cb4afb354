import { readSignedInUser } from '@/access/session'
import { APP_CONFIG } from '@/core/appConfig'
import { countFailedRequests, refusal, type RequestOptions } from '@/core/http'
import { dbGet, dbKeysByIndex } from '@/db/operations'
import type { SyncFields } from '@/db/recordTypes'
import { STORES } from '@/db/schema'
import { serverIdOf } from '@/db/serverCopy'
import { patchRecord, startedAfresh } from './recordState'
import { reportedRequest, type StoredAnswer, type Unheard } from './reportedRequest'

/*
 * A number is an address, no name: a server that was restored from a backup gives numbers out anew. Records find each
 * other by their uuids; a number is used in a request alone, by whoever has just heard it from the server.
 */

export type ServerNumber = number | string

/** Long enough for what one upload does by a number; no server is restored from a backup in less. */
const TRUSTED_FOR_MS = 5000

/** When the server last named each number. A request that failed since may have been the server going down. */
const named = new Map<string, { at: number; failures: number }>()

/** The server has just said that it holds this record under this number. */
export const noteNumber = (clientUuid: string, id: ServerNumber): void =>
  void named.set(`${clientUuid} ${id}`, { at: Date.now(), failures: countFailedRequests() })

export function isTrusted(clientUuid: string, id: ServerNumber): boolean {
  const { at, failures } = named.get(`${clientUuid} ${id}`) ?? {}
  return failures === countFailedRequests() && Math.abs(Date.now() - at!) < TRUSTED_FOR_MS
}

/** Whether the server holds another record where this one was asked for. */
export const isSomebodyElses = (
  holder: { client_uuid?: string | null } | null | undefined,
  clientUuid: string,
): boolean => Boolean(holder?.client_uuid) && holder!.client_uuid !== clientUuid

type NumberedStore = 'primary_screenings' | 'secondary_screenings' | 'alerts'

const asReader = (): RequestOptions['query'] => ({ user_id: readSignedInUser().id })
/** Where the server tells what it holds under a number. */
const PLACES: Record<NumberedStore, { path: string; query?: typeof asReader }> = {
  // Without a reader the server tells the state alone, whoever may see the case.
  [STORES.SECONDARY_SCREENINGS]: { path: '/secondary-screenings' },
  [STORES.PRIMARY_SCREENINGS]: { path: '/primary-records', query: asReader },
  [STORES.ALERTS]: { path: '/alerts', query: asReader },
}

export type Confirmation<Answer = StoredAnswer> =
  /** Holds the record under this number; `answer` is what it said of it, when it was asked now. */
  | { kind: 'stored'; id: ServerNumber; answer?: Answer }
  | Unheard
  /** The server has no such record, or somebody else's under its number. */
  | { kind: 'lost' }

/** The server's number of a record as it is today. */
export async function confirmNumber<Answer extends StoredAnswer>(
  store: NumberedStore,
  record: Pick<SyncFields, 'client_uuid' | 'id' | 'server_id'>,
): Promise<Confirmation<Answer>> {
  const { client_uuid } = record
  const id = serverIdOf(record)
  if (!id) return { kind: 'lost' }
  if (isTrusted(client_uuid, id)) return { kind: 'stored', id }
  const { path, query } = PLACES[store]
  const result = await reportedRequest<Answer>(`${path}/${encodeURIComponent(String(id))}`, {
    query: query?.(),
    timeoutMs: APP_CONFIG.SYNC_TIMEOUT_MS,
  })
  const { body, status, failure } = result
  const answer = body?.data
  if (status === 404 || isSomebodyElses(answer, client_uuid)) return { kind: 'lost' }
  if (!body || !answer) return { kind: 'unheard', why: refusal(result) ?? `HTTP ${status}`, failure }
  noteNumber(client_uuid, id)
  return { kind: 'stored', id, answer }
}

/** Takes a number away that the server no longer knows the record by: it goes there again under its own name. */
export const forgetNumber = (store: NumberedStore, clientUuid: string, id: ServerNumber) =>
  patchRecord(store, clientUuid, null, (stored) =>
    serverIdOf(stored) === id ? { ...stored, id: null, server_id: null, sync_status: 'UNSYNCED' } : stored,
  )

/** The server has lost a case: it is opened there again, and what hung on it follows. */
export async function reopenLostCase({ client_uuid }: Pick<SyncFields, 'client_uuid'>, id: ServerNumber) {
  await forgetNumber(STORES.SECONDARY_SCREENINGS, client_uuid, id)
  for (const store of [STORES.ALERTS, STORES.TRACED_CONTACTS] as const)
    for (const key of await dbKeysByIndex(store, 'secondary_screening_id', client_uuid))
      await patchRecord(store, String(key), null, (stored) =>
        stored.deleted_at ? stored : { ...startedAfresh(stored), sync_status: 'UNSYNCED' },
      )
}

/** The server's number of a case that other records name by its local key; null while it has none. */
export async function serverIdOfCase(caseUuid: string | null): Promise<ServerNumber | null> {
  const record = caseUuid ? await dbGet(STORES.SECONDARY_SCREENINGS, caseUuid).catch(() => null) : null
  const confirmed = record && (await confirmNumber(STORES.SECONDARY_SCREENINGS, record))
  if (confirmed?.kind === 'unheard') throw new Error(confirmed.why)
  if (confirmed?.kind === 'stored') return confirmed.id
  const id = serverIdOf(record)
  if (record && id) await reopenLostCase(record, id)
  return null
}

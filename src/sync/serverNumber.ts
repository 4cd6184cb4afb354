import { readSignedInUser } from '@/access/session'
import { APP_CONFIG } from '@/core/appConfig'
import { countFailedRequests, isUnreachable, refusal, type RequestResult } from '@/core/http'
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

/** What a look at the server has shown. It may only help: what it does not show may be there, and a write decides. */
export type Look<T> =
  | { kind: 'there'; data: T }
  /** Another record stands at this address. */
  | { kind: 'taken' }
  | { kind: 'nothing'; status: number }
  /** Nothing that is written would arrive either. */
  | Unheard

/** No answer, a server that is too busy, a gateway, a network's log-in page. */
const isOutOfReach = ({ ok, body, status }: RequestResult): boolean =>
  ok ? body === null : isUnreachable(status)

/** Looks at what the server holds at an address; `meant` is the record that should stand there. */
export async function look<T extends StoredAnswer>(path: string, meant?: string): Promise<Look<T>> {
  const result = await reportedRequest<T>(path, {
    query: { user_id: readSignedInUser().id },
    timeoutMs: APP_CONFIG.SYNC_TIMEOUT_MS,
  })
  const { ok, body, status, failure } = result
  if (isOutOfReach(result)) return { kind: 'unheard', why: refusal(result) ?? `HTTP ${status}`, failure }
  const data = ok && body?.success !== false ? body?.data : null
  if (!data) return { kind: 'nothing', status }
  // Some answers leave out whom they are about.
  const client_uuid = data.client_uuid ?? meant
  if (client_uuid && data.id) noteNumber(client_uuid, data.id)
  return meant && client_uuid !== meant
    ? { kind: 'taken' }
    : { kind: 'there', data: { ...data, client_uuid } }
}

/** Where the server tells what it holds under a number. */
const PLACES = {
  [STORES.SECONDARY_SCREENINGS]: '/screening-records',
  [STORES.PRIMARY_SCREENINGS]: '/primary-records',
  [STORES.ALERTS]: '/alerts',
} as const
type NumberedStore = keyof typeof PLACES
type Numbered = Pick<SyncFields, 'client_uuid' | 'id' | 'server_id'>

export const lookByNumber = <T extends StoredAnswer>(
  store: NumberedStore,
  record: Numbered,
): Promise<Look<T>> =>
  look(`${PLACES[store]}/${encodeURIComponent(String(serverIdOf(record)))}`, record.client_uuid)

/** The number by which the server can be told of a record; null where it has none, or shows another one there. */
export async function confirmNumber(
  store: NumberedStore,
  record: Numbered,
): Promise<{ kind: 'stored'; id: ServerNumber } | Unheard | null> {
  const id = serverIdOf(record)
  if (!id) return null
  const seen = isTrusted(record.client_uuid, id) ? null : await lookByNumber(store, record)
  if (seen?.kind === 'unheard') return seen
  return seen?.kind === 'taken' ? null : { kind: 'stored', id }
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
        stored.deleted_at
          ? stored
          : {
              ...startedAfresh(stored),
              sync_status: 'UNSYNCED',
              // A colleague's, told without its author, could not be sent.
              created_by_user_id: stored.created_by_user_id || readSignedInUser().id!,
            },
      )
}

/** The server's number of a case that other records name by its local key; null while it has none. */
export async function confirmCase(caseUuid: string | null): ReturnType<typeof confirmNumber> {
  const record = caseUuid ? await dbGet(STORES.SECONDARY_SCREENINGS, caseUuid).catch(() => null) : null
  const confirmed = record && (await confirmNumber(STORES.SECONDARY_SCREENINGS, record))
  const id = serverIdOf(record)
  if (record && id && !confirmed) await reopenLostCase(record, id)
  return confirmed ?? null
}

/** The server refuses what hangs on a case. Where it does not show the case either, that one goes there again first. */
export async function reopenIfLost(caseUuid: string): Promise<boolean> {
  const record = await dbGet(STORES.SECONDARY_SCREENINGS, caseUuid)
  const id = serverIdOf(record)
  if (!record || !id) return false
  const seen = await lookByNumber(STORES.SECONDARY_SCREENINGS, record)
  const isLost = seen.kind === 'taken' || (seen.kind === 'nothing' && seen.status === 404)
  if (isLost) await reopenLostCase(record, id)
  return isLost
}

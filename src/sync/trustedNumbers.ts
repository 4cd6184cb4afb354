import { countFailedRequests } from '@/core/http'

/* Which of the server's numbers it has named just now: no need to ask again before writing by them. */

export type ServerNumber = number | string

/** No server is restored from a backup in less. */
const TRUSTED_FOR_MS = 60_000

interface Trust {
  at: number
  /** A request that failed since may have been the server going down. */
  failures: number
}
const trusted = new Map<string, Trust>()

/** Whether the server holds another record where this one was asked for. */
export const isSomebodyElses = (
  holder: { client_uuid?: string | null } | null | undefined,
  clientUuid: string,
): boolean => Boolean(holder?.client_uuid) && holder!.client_uuid !== clientUuid

/** The server has just said that it holds this record under this number. */
export const noteNumber = (clientUuid: string, id: ServerNumber): void =>
  void trusted.set(`${clientUuid} ${id}`, { at: Date.now(), failures: countFailedRequests() })

export function isTrusted(clientUuid: string, id: ServerNumber): boolean {
  const known = trusted.get(`${clientUuid} ${id}`)
  return (
    known !== undefined &&
    known.failures === countFailedRequests() &&
    Math.abs(Date.now() - known.at) < TRUSTED_FOR_MS
  )
}

import { hasLooked, refusal, type RequestResult } from '@/core/http'
import type { SyncStatus } from '@/db/recordTypes'
import type { StoredAnswer, Unheard } from './reportedRequest'
import { noteNumber } from './serverNumber'

/** The server read the record and said no; `message` is its reason, if it gave one. */
interface Refusal {
  kind: 'refused'
  why: string
  status: number
  message: string | null
}

export type UploadOutcome =
  /** The server has the record, under this number. */
  { kind: 'stored'; id: number | string } | Unheard | Refusal

interface Reading {
  /** Goes before the status when the server gave no reason. */
  step?: string
  /** The server's number where the request's address held it: the answer may then leave it out. */
  addressedId?: number | string | null
}

/**
 * What became of an upload, for every uploader. Nothing but the server's own word that it stored this very
 * record counts as a success.
 */
export function uploadOutcome(
  result: RequestResult<StoredAnswer>,
  sent: { client_uuid?: string },
  { step = '', addressedId = null }: Reading = {},
): UploadOutcome {
  const { body, failure, ok, status } = result
  const unheard = (why: string): UploadOutcome => ({ kind: 'unheard', why, failure })
  if (failure) return unheard(refusal(result)!)
  // The sign-in pages of some networks answer with an object too, but not with the server's.
  if (!body || (ok && typeof body.success !== 'boolean'))
    return unheard(ok ? `Unreadable answer (HTTP ${status})` : `${step}HTTP ${status}`)
  if (!ok || !body.success) {
    const message = body.message || null
    return { kind: 'refused', why: message ?? `${step}HTTP ${status}`, status, message }
  }

  const { client_uuid, id } = body.data ?? {}
  if (client_uuid && sent.client_uuid && client_uuid !== sent.client_uuid)
    return unheard('The server answered about another record')
  const named = id || addressedId
  if (!named) return unheard('No server id')
  if (sent.client_uuid) noteNumber(sent.client_uuid, named)
  return { kind: 'stored', id: named }
}

/** Whether the server would refuse the same record again. One in trouble, or too busy, has not looked at it. */
export const isLasting = (outcome: UploadOutcome): outcome is Refusal =>
  outcome.kind === 'refused' && hasLooked(outcome.status)

/** What a record becomes after its upload failed. Where only its sender was turned away it stays in the queue. */
export const leftAfter = (outcome: UploadOutcome, refusedAs?: SyncStatus): SyncStatus | undefined =>
  isLasting(outcome) && outcome.status !== 401 ? refusedAs : undefined

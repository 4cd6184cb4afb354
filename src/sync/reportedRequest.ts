import { APP_CONFIG } from '@/core/appConfig'
import {
  addressOf,
  requestJson,
  type RequestFailure,
  type RequestOptions,
  type RequestResult,
} from '@/core/http'
import { emitSyncEvent, syncLog } from './events'

declare global {
  /** Exactly false keeps the engine's warnings about failed requests out of the console. */
  var __SYNC_VERBOSE__: boolean | undefined
}

/** What the server's answer names of the record that it stored. */
export interface StoredAnswer {
  id?: number | string | null
  client_uuid?: string | null
}

/** No word about a record: no network, a log-in page, a mix-up on the way. The same goes out again soon. */
export interface Unheard {
  kind: 'unheard'
  why: string
  failure: RequestFailure | null
}

/** A person's details have no place in a log; the names of what was sent do. */
function warn(message: string, summary: object, body: unknown) {
  if (globalThis.__SYNC_VERBOSE__ === false) return
  syncLog('warn', message, { ...summary, sent_fields: Object.keys(body ?? {}) })
}

/** A request whose failure those who follow the engine hear of. */
export async function reportedRequest<T = unknown>(
  path: string,
  options: RequestOptions = {},
): Promise<RequestResult<T>> {
  const result = await requestJson<T>(path, options)
  if (result.ok) return result
  const url = addressOf(path)
  const { client_uuid } = (options.body ?? {}) as { client_uuid?: string }
  if (result.failure) {
    const summary = { url, msg: result.failure, client_uuid }
    warn(`network error to ${url}`, summary, options.body)
    emitSyncEvent('http-network-error', summary)
    return result
  }
  const { message, error } = result.body ?? {}
  const summary = {
    url,
    status: result.status,
    message: message || 'no message',
    validation: error?.validation_errors ?? error ?? null,
    client_uuid,
  }
  warn(`HTTP ${result.status} from ${url}`, summary, options.body)
  emitSyncEvent('http-error', summary)
  return result
}

export const postSyncJson = <T = unknown>(
  path: string,
  body: Record<string, unknown>,
  timeoutMs: number = APP_CONFIG.SYNC_TIMEOUT_MS,
): Promise<RequestResult<T>> => reportedRequest<T>(path, { body, timeoutMs })

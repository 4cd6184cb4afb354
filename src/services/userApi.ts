import { readSignedInUser } from '@/access/session'
import { requestJson, serverSaid, type ApiResponse, type RequestOptions } from '@/core/http'

export interface UserApiAnswer<T = unknown> {
  ok: boolean
  /** 0 when no answer came. */
  status: number
  body: ApiResponse<T> | null
  /** Why no answer came. */
  error?: string
}

interface UserRequest {
  method?: RequestOptions['method']
  /** `user_id` comes first by itself. */
  body?: Record<string, unknown>
  /** It may arrive twice. Without a word of the server it is sent once more: only the answer may have been lost. */
  isRepeatable?: boolean
}

/**
 * A request in the name of whoever is signed in now, for screens that work against the server only: it waits
 * as long as it takes, and nothing is kept for later. Null when nobody is signed in: then nothing is sent.
 */
export async function userApiRequest<T = unknown>(
  path: string,
  { method, body, isRepeatable = false }: UserRequest = {},
): Promise<UserApiAnswer<T> | null> {
  const userId = readSignedInUser().id
  if (!userId) return null
  const ask = () =>
    requestJson<T>(path, {
      method,
      query: { user_id: userId },
      headers: { 'Content-Type': 'application/json' },
      ...(body && { body: { user_id: userId, ...body } }),
    })
  let answer = await ask()
  if (isRepeatable && serverSaid(answer) === null) answer = await ask()
  return {
    ok: answer.ok,
    status: answer.status,
    body: answer.body,
    ...(answer.failure && { error: 'Network error' }),
  }
}

/** Null for a success; else what to tell the officer: the server's words, or the caller's where it has none. */
export const userApiFailure = (answer: UserApiAnswer | null, otherwise: string): string | null =>
  answer?.ok && answer.body?.success === true ? null : answer?.body?.message || otherwise

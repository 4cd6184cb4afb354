import { hasLooked, requestJson, type ApiResponse } from '@/core/http'

const TIMEOUT_MS = 20_000

export interface AlertAnswer {
  ok: boolean
  /** 0 when no answer of the server came. */
  status: number
  body: ApiResponse | null
  /** That of an error page in place of an answer. */
  pageStatus?: number
}

export const noAnswer = (message: string): AlertAnswer => ({
  ok: false,
  status: 0,
  body: { success: false, message, error: { code: 'NETWORK' } },
})

/** One request about an alert, on behalf of the officer with the id `uid`. It never throws. */
export async function alertApiRequest(
  method: 'GET' | 'POST' | 'PATCH',
  path: string,
  { uid, body }: { uid?: number; body?: object } = {},
): Promise<AlertAnswer> {
  const result = await requestJson(path, {
    method,
    query: { user_id: uid },
    headers: { 'Content-Type': 'application/json', ...(uid ? { 'X-User-Id': String(uid) } : {}) },
    timeoutMs: TIMEOUT_MS,
    ...(body && method !== 'GET' ? { body: { user_id: uid, actor_user_id: uid, ...body } } : {}),
  })
  if (result.failure) return noAnswer(result.failure === 'timeout' ? 'Request timed out' : 'Network error')
  // The log-in page of a public network answers with any status; the server has heard of nothing.
  if (!result.body && result.status !== 204)
    return result.ok
      ? noAnswer('Unreadable answer')
      : { ...noAnswer(`HTTP ${result.status}`), pageStatus: result.status }
  return { ok: result.ok && result.body?.success !== false, status: result.status, body: result.body }
}

/** Not sent: it would take back what somebody else has decided since its author looked. */
export const SUPERSEDED = 'SUPERSEDED'

/** The server itself says that the alert is not as the change takes it to be. */
export const isRefusedThere = ({ status, body }: AlertAnswer): boolean =>
  status === 409 && body?.error?.code !== SUPERSEDED

/** Follow-ups hold the alert open. */
export const blocksClosure = ({ body }: AlertAnswer): boolean => body?.error?.code === 'BLOCKS_CLOSURE'

/** The server holds the alert as closed, or no longer takes changes to it. "It cannot be closed" says neither. */
export const speaksOfClosed = (answer: AlertAnswer): boolean =>
  isRefusedThere(answer) &&
  !blocksClosure(answer) &&
  /closed|terminal/i.test(String(answer.body?.message ?? ''))

/** The server is there, and asks to be spared for a while. */
export const TOO_MANY = 429

/**
 * Whether the server has judged a change: whoever sent it, at once or out of the queue, goes by this. What
 * nobody has judged is sent again; what the server refused never is.
 */
export const isJudged = (answer: AlertAnswer): boolean => blocksClosure(answer) || hasLooked(answer.status)

const LONGEST_REASON = 240

/** Why an answer is no success, in the server's words where it has any. */
export const reasonOf = ({ status, body }: AlertAnswer): string =>
  String(body?.message || (status ? `HTTP ${status}` : 'network')).slice(0, LONGEST_REASON)

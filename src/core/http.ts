import { serverBase } from './deployment'
import { emitPageEvent } from './pageEvents'

/** The envelope in which the server answers. */
export interface ApiResponse<T = unknown> {
  success?: boolean
  message?: string | null
  data?: T | null
  meta?: Record<string, unknown> | null
  error?: {
    /** Names the kind of refusal where the client has an answer of its own for it. */
    code?: string | null
    /** What stands in the way of closing an alert. */
    blockers?: unknown[] | null
    reason?: string | null
    hint?: string | null
    message?: string | null
    validation_errors?: Record<string, string[]> | null
    /** How many reports stand in the way of deleting their template. */
    submissions_count?: number | null
  } | null
  [member: string]: unknown
}

export type RequestFailure = 'network' | 'timeout'

export interface RequestResult<T = unknown> {
  /** 0 when no answer came. */
  status: number
  ok: boolean
  /** The answer when it was a JSON object, else null. */
  body: ApiResponse<T> | null
  failure: RequestFailure | null
  header: (name: string) => string | null
}

export interface RequestOptions {
  method?: 'GET' | 'HEAD' | 'POST' | 'PUT' | 'PATCH' | 'DELETE'
  /** Members that are null, undefined or "" are left out. */
  query?: Record<string, string | number | boolean | null | undefined>
  body?: unknown
  headers?: Record<string, string>
  /** Covers the reading of the body too. Without it the request waits as long as it takes. */
  timeoutMs?: number
  credentials?: RequestCredentials
  signal?: AbortSignal
}

export function addressOf(path: string, query: RequestOptions['query'] = {}): string {
  const pairs = Object.entries(query)
    .filter(([, value]) => value != null && value !== '')
    .map(([name, value]) => `${encodeURIComponent(name)}=${encodeURIComponent(String(value))}`)
  const address = /^https?:\/\//i.test(path) ? path : serverBase() + path
  if (!pairs.length) return address
  return `${address}${address.includes('?') ? '&' : '?'}${pairs.join('&')}`
}

/**
 * A `null` among the rows of a list, at whatever depth, must not cost the rows around it. A list of which nothing is
 * left tells nothing: "none" would be a lie.
 */
function withoutHoles(value: unknown): unknown {
  if (value === null || typeof value !== 'object') return value
  if (Array.isArray(value)) {
    const rows = value.filter((row) => row !== null)
    return value.length && !rows.length ? null : rows.map(withoutHoles)
  }
  const members = value as Record<string, unknown>
  for (const name in members) members[name] = withoutHoles(members[name])
  return members
}

function asEnvelope(text: string): ApiResponse | null {
  try {
    const value: unknown = withoutHoles(JSON.parse(text))
    return value !== null && typeof value === 'object' && !Array.isArray(value)
      ? (value as ApiResponse)
      : null
  } catch {
    return null
  }
}

let failedRequests = 0

/** Goes up with every request that the server did not answer as a server in order does. */
export const countFailedRequests = (): number => failedRequests

let answerDate: string | null = null

/** When the server last answered, on its own clock; null where it does not let the page see that. */
export const lastAnswerDate = (): string | null => answerDate

/** The questions with which a user was turned away since the server last answered him, without names and numbers. */
const turnedAway = new Map<string, Set<string>>()

/**
 * Whether the server answers nothing any more that is asked in this user's name: his account was switched off. A
 * single question may be one that the server does not know.
 */
export const isTurnedAway = (userId: unknown): boolean => (turnedAway.get(String(userId))?.size ?? 0) > 1

function noteReader(
  userId: unknown,
  path: string,
  { status, body }: Pick<RequestResult, 'status' | 'body'>,
): void {
  const user = String(userId)
  const wasTurnedAway = isTurnedAway(user)
  const question = path.split('?')[0]!.replace(/[^/]*\d[^/]*/g, '')
  if (status === 401 && body?.success === false)
    turnedAway.set(user, new Set(turnedAway.get(user)).add(question))
  else if (body?.success === true) turnedAway.delete(user)
  if (isTurnedAway(user) !== wasTurnedAway) emitPageEvent('account-switched')
}

/** One request. It never throws and never judges: each caller reads the outcome by its own rule. */
export async function requestJson<T = unknown>(
  path: string,
  options: RequestOptions = {},
): Promise<RequestResult<T>> {
  const abort = new AbortController()
  let timedOut = false
  const timer =
    options.timeoutMs === undefined
      ? undefined
      : setTimeout(() => {
          timedOut = true
          abort.abort()
        }, options.timeoutMs)
  const stop = () => abort.abort()
  if (options.signal?.aborted) stop()
  options.signal?.addEventListener('abort', stop, { once: true })

  try {
    const headers: Record<string, string> = { Accept: 'application/json', ...options.headers }
    if (options.body !== undefined) headers['Content-Type'] = 'application/json'
    const answer = await fetch(addressOf(path, options.query), {
      method: options.method ?? (options.body === undefined ? 'GET' : 'POST'),
      headers,
      signal: abort.signal,
      ...(options.body === undefined ? {} : { body: JSON.stringify(options.body) }),
      ...(options.credentials ? { credentials: options.credentials } : {}),
    })
    const text = await answer.text()
    // A server may have no more to say of a write than that it is done.
    const isDone = answer.status === 204 && options.body !== undefined
    const body = isDone ? { success: true } : (asEnvelope(text) as ApiResponse<T> | null)
    if (answer.status >= 500) failedRequests += 1
    // The log-in page of a network has a clock too.
    if (body && path.startsWith('/')) answerDate = answer.headers.get('Date')
    if (options.query?.user_id) noteReader(options.query.user_id, path, { status: answer.status, body })
    return {
      status: answer.status,
      ok: answer.ok,
      body,
      failure: null,
      header: (name) => answer.headers.get(name),
    }
  } catch {
    failedRequests += 1
    return { status: 0, ok: false, body: null, failure: timedOut ? 'timeout' : 'network', header: () => null }
  } finally {
    clearTimeout(timer)
    options.signal?.removeEventListener('abort', stop)
  }
}

/** Whether the server has looked at what it was asked: one that is too busy, or in trouble, has judged nothing. */
export const hasLooked = (status: number): boolean =>
  status > 0 && status < 500 && ![408, 425, 429].includes(status)

/** Whether nothing else would be heard either. A server that fails at one question may take the next. */
export const isUnreachable = (status: number): boolean => !hasLooked(status) && ![500, 501].includes(status)

/**
 * The server's own yes or no; null when it gave none. A network's log-in page, a gateway or a server in trouble
 * has not looked at what was asked, whatever it answers.
 */
export function serverSaid({
  status,
  ok,
  body,
}: Pick<RequestResult, 'status' | 'ok' | 'body'>): boolean | null {
  if (typeof body?.success !== 'boolean' || !hasLooked(status)) return null
  return ok && body.success
}

/**
 * The floor under every uploader's own rule: why this answer is no success, else null.
 * The log-in page of an airport's Wi-Fi answers 200 too.
 */
export function refusal(result: RequestResult): string | null {
  if (result.failure === 'timeout') return 'Request timed out'
  if (result.failure) return 'Network error'
  if (!result.body) return `Unreadable answer (HTTP ${result.status})`
  if (result.body.success === false) return result.body.message || `Refused (HTTP ${result.status})`
  return null
}

/** What the server lists, or a page of it. */
export interface Listed<Row> {
  items: Row[]
  /** How many there are, on all pages. */
  total?: number | null
  page?: number
  pages?: number
}

/**
 * What an answer lists, and what it says beside that; null where it lists nothing at all: a refusal, a server in
 * trouble, a network's log-in page, or an answer that lacks its list. Then nobody knows, and "none" would be a lie.
 */
export function listedIn<Row, More = unknown>(
  answer: Pick<RequestResult, 'ok' | 'body'> | null,
  name = 'items',
): (Listed<Row> & More) | null {
  const data = answer?.ok && answer.body?.success !== false ? answer.body?.data : null
  if (Array.isArray(data)) return { items: data } as Listed<Row> & More
  const items = (data as Record<string, unknown> | null | undefined)?.[name]
  return Array.isArray(items) ? ({ ...(data as object), items } as Listed<Row> & More) : null
}

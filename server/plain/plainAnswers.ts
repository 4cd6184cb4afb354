import type { HttpBindings } from '@hono/node-server'
import type { Context, MiddlewareHandler } from 'hono'
import type { ContentfulStatusCode } from 'hono/utils/http-status'
import { refused } from '../answers'
import { isNameOfDevice } from '../domain/cases'
import type { Database } from '../store/database'
import { REQUESTS } from './contract'

/*
 * A server that gives no more than it must, for tests: the client has to do its work there too. It refuses whatever is
 * beyond the contract, tells only what that promises, and writes values in ways of its own.
 */

const REFUSALS: readonly ContentfulStatusCode[] = [400, 404, 405, 422, 500]
const MEASURED = /^(temperature_(value|c)|primary_temp_value)$/
const FLAG =
  /^(is_\w+|symptoms_present|referral_created|followup_required|emergency_signs_present|primary_(symptoms_present|referral_created)|can_void|blocks_closure|receives_\w+|locked|dashboard_visible|report_visible|already_added|can_edit_by_me|has_alert|feels_unwell|travelling_alone|stale_write|alert_raised|has_critical_alert|queue_critical)$/

function inOwnForm(name: string, value: unknown): unknown {
  if (typeof value === 'string' && /^\d{4}-\d\d-\d\d \d\d:\d\d:\d\d$/.test(value))
    return `${value.replace(' ', 'T')}.000Z`
  if (typeof value === 'number' && MEASURED.test(name)) return value.toFixed(2)
  const isFlag = FLAG.test(name) && (typeof value === 'boolean' || value === 0 || value === 1)
  return isFlag ? String(Number(value)) : value
}

const LARGEST_PAGE = 50
/** Accounts come in pages, whether or not somebody asks for them. */
const ACCOUNTS_ON_A_PAGE = 5

/** The query as such a server reads it. */
function heeded(c: Context, path: string, known: string): URL {
  const url = new URL(c.req.url)
  const names = ['user_id', ...known.split(/\s+/)]
  for (const name of new Set(url.searchParams.keys()))
    if (!names.includes(name)) url.searchParams.delete(name)
  if (Number(url.searchParams.get('per_page')) > LARGEST_PAGE)
    url.searchParams.set('per_page', String(LARGEST_PAGE))
  if (path === '/users' && !url.searchParams.has('per_page'))
    url.searchParams.set('per_page', String(ACCOUNTS_ON_A_PAGE))
  return url
}

/** What a test itself asks does not say how a browser would fetch it. */
const isOfTest = (c: Context) => c.req.header('User-Agent') !== undefined && !c.req.header('Sec-Fetch-Mode')

export function plainAnswers(database: Database): MiddlewareHandler {
  let refusals = 0
  return async (c, next) => {
    const { method } = c.req
    const path = c.req.path.replace(/^\/api/, '')
    if (method === 'OPTIONS' || isOfTest(c)) return next()
    const [, rule] = REQUESTS.find(([request]) => request.test(`${method} ${path}`)) ?? []
    if (!rule || (!rule.isOpen && !c.req.query('user_id')))
      return refused(c, REFUSALS[refusals++ % REFUSALS.length]!, 'Server Error')
    if (isNameOfDevice(database, c.req.query('notification_id') ?? path.split('/').at(-1)!))
      return refused(c, 404, 'Not found.')
    if (method === 'GET') c.req.raw = new Request(heeded(c, path, rule.query), { headers: c.req.raw.headers })

    await next()
    const { incoming, outgoing } = (c.env ?? {}) as Partial<HttpBindings>
    if (incoming && outgoing) outgoing.sendDate = false
    if (!c.res.ok || !c.res.headers.get('Content-Type')?.includes('json')) return
    const answer = (await c.res.json()) as { data?: unknown }
    if (answer.data != null) answer.data = rule.told(answer.data)
    const text = JSON.stringify(answer, rule.isFixed ? undefined : inOwnForm)
    const headers = new Headers(c.res.headers)
    headers.delete('Content-Length')
    c.res = new Response(text, { status: c.res.status, headers })
  }
}

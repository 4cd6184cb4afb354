import { RESPONSE_ALREADY_SENT } from '@hono/node-server/utils/response'
import type { HttpBindings } from '@hono/node-server'
import { Hono, type Context, type MiddlewareHandler } from 'hono'
import type { ContentfulStatusCode } from 'hono/utils/http-status'
import type { ResetMail } from './resource'

/** What happens to the next requests of a path. */
export interface Disturbance {
  /** Any part of the path, "/primary-screenings" say. */
  path: string
  method?: string
  /** How many requests it meets; one when not given. */
  times?: number
  delayMs?: number
  /**
   * "before": the connection breaks before the server looks at the request; "after": once the request has
   * been carried out, so that only the answer is lost.
   */
  drop?: 'before' | 'after'
  /** Answered in place of the server's own answer; the request is not carried out. */
  status?: number
  /** An object is sent as JSON, a text as a web page, such as the log-in page of an airport's Wi-Fi. */
  body?: unknown
}

export interface ReceivedRequest {
  at: string
  method: string
  path: string
  query: Record<string, string>
  /** The JSON that came with it; passwords and codes are blotted out. */
  body: unknown
  /** What was answered; 0 when the answer was dropped. */
  status: number | null
}

const SECRETS = new Set(['password', 'password_confirmation', 'code'])

function withoutSecrets(path: string, text: string): unknown {
  if (!text) return null
  try {
    return JSON.parse(text, (name, value) =>
      path.includes('/auth/') && SECRETS.has(name) ? '•••' : (value as unknown),
    )
  } catch {
    return text
  }
}

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))

function breakConnection(c: Context) {
  ;(c.env as HttpBindings).incoming.socket.destroy()
  return RESPONSE_ALREADY_SENT
}

/** Lets tests disturb the next answers, and see what the server received. */
export function createTestControls() {
  let disturbances: (Disturbance & { times: number })[] = []
  let received: ReceivedRequest[] = []
  const codes = new Map<string, string>()

  const controls = {
    disturb(disturbance: Disturbance): void {
      disturbances.push({ ...disturbance, times: disturbance.times ?? 1 })
    },
    /** Ends all disturbances and empties the log. */
    reset(): void {
      disturbances = []
      received = []
    },
    requests: (path = '', method = ''): ReceivedRequest[] =>
      received.filter((request) => request.path.includes(path) && (!method || request.method === method)),
    /** The password-reset code last sent to this user name or e-mail address. */
    resetCode: (login: string): string | null => codes.get(login.trim().toLowerCase()) ?? null,
    noteMail({ to, username, code }: ResetMail): void {
      codes.set(username, code).set(to.toLowerCase(), code)
    },
  }

  function nextDisturbance(method: string, path: string) {
    const match = disturbances.find(
      (entry) => path.includes(entry.path) && (!entry.method || entry.method.toUpperCase() === method),
    )
    if (match && (match.times -= 1) <= 0) disturbances = disturbances.filter((entry) => entry !== match)
    return match
  }

  const middleware: MiddlewareHandler = async (c, next) => {
    const { method, path } = c.req
    if (method === 'OPTIONS') return next()
    const request: ReceivedRequest = {
      at: new Date().toISOString(),
      method,
      path,
      query: c.req.query(),
      body: withoutSecrets(path, await c.req.text()),
      status: null,
    }
    received.push(request)

    const disturbance = nextDisturbance(method, path)
    if (disturbance?.delayMs) await pause(disturbance.delayMs)
    if (disturbance?.drop === 'before') {
      request.status = 0
      return breakConnection(c)
    }
    if (disturbance && (disturbance.status !== undefined || disturbance.body !== undefined)) {
      const { body = { success: false, message: 'Refused by a test' } } = disturbance
      const status = (disturbance.status ?? 200) as ContentfulStatusCode
      request.status = status
      return typeof body === 'string' ? c.html(body, status) : c.json(body, status)
    }
    await next()
    if (disturbance?.drop === 'after') {
      request.status = 0
      c.res = breakConnection(c)
      return
    }
    request.status = c.res.status
  }

  const routes = new Hono()
  routes.post('/disturb', async (c) => {
    controls.disturb(await c.req.json<Disturbance>())
    return c.json({ success: true })
  })
  routes.post('/reset', (c) => {
    controls.reset()
    return c.json({ success: true })
  })
  routes.get('/requests', (c) => c.json(controls.requests(c.req.query('path'), c.req.query('method'))))
  routes.get('/reset-code', (c) => c.json({ code: controls.resetCode(c.req.query('login') ?? '') }))

  return { ...controls, middleware, routes }
}

export type TestControls = ReturnType<typeof createTestControls>

import type { Context } from 'hono'
import type { ContentfulStatusCode } from 'hono/utils/http-status'

interface Details {
  reason?: string
  hint?: string
  validation_errors?: Record<string, string[]>
  /** How many reports stand in the way of deleting their template. */
  submissions_count?: number
}

/** The envelope of every success. `extra` holds `meta` or members of the top level. */
export const accepted = (c: Context, data: unknown, message = 'OK', extra: object = {}) =>
  c.json({ success: true, message, data, ...extra })

export const refused = (c: Context, status: ContentfulStatusCode, message: string, error: Details = {}) =>
  c.json({ success: false, message, data: null, error: { message, ...error } }, status)

export function invalid(c: Context, errors: Record<string, string[]>) {
  const first = Object.values(errors)[0]?.[0] ?? 'The request is not valid.'
  return refused(c, 422, first, { reason: 'Some fields are missing or wrong.', validation_errors: errors })
}

/** The JSON object that a request carries; an empty one when it carries anything else. */
export async function bodyOf(c: Context): Promise<Record<string, unknown>> {
  const body: unknown = await c.req.json().catch(() => null)
  return body !== null && typeof body === 'object' && !Array.isArray(body)
    ? (body as Record<string, unknown>)
    : {}
}

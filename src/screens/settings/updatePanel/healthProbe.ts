/*
 * Sends requests to the update server and turns its health answer into a flat record.
 * `askUpdateServer` throws when there is no answer, `jsonOf` when there is no body, and
 * `readHealth` picks out the fields and notes which are missing. `probeServer` chains the three,
 * logs the outcome and turns what they throw into a result, so its callers need no catch for a
 * dead server.
 */
import { messageOf } from '@/core/errors'
import { deployment } from '@/core/deployment'
import { requestJson, type RequestOptions, type RequestResult } from '@/core/http'
import { recordOf } from '@/services/updates/updateAnswers'
import type { EventLog } from './eventLog'

export const HEALTH_PATH = '/api/v1/healthz'
const PROBE_TIMEOUT_MS = 8000

/** Asks the update server; no answer is an error here, and so is the missing server. */
export async function askUpdateServer(
  path: string,
  label: string,
  timeoutMs: number,
  options: Pick<RequestOptions, 'method'> = {},
): Promise<RequestResult> {
  if (!deployment.updateServer) throw new Error('This installation has no update server.')
  const answer = await requestJson(deployment.updateServer + path, {
    ...options,
    timeoutMs,
    credentials: 'omit',
  })
  // Timeouts get their own text with label and limit; the other failures share one. An answer
  // without a failure goes back whatever its status, so the caller has to look at `ok` or
  // `status`.
  if (answer.failure === 'timeout') throw new Error(`${label} timed out after ${timeoutMs}ms`)
  if (answer.failure) throw new Error('The update server does not answer.')
  return answer
}

/**
 * Throws on an empty body, so `readHealth` is not handed null.
 */
export function jsonOf({ body }: RequestResult): Record<string, unknown> {
  if (!body) throw new Error('The answer is no JSON.')
  return body
}

/** What the update server says of itself. */
export function readHealth(body: Record<string, unknown>) {
  const { db, bundles, disk } = recordOf(body.checks)
  const [database, published, storage] = [recordOf(db), recordOf(bundles), recordOf(disk)]
  // Lists the checks whose main field has the wrong type. A missing disk figure is named here but
  // does not spoil `shapeOk`: with ['disk'] it stays true, with ['bundles', 'disk'] it turns
  // false.
  const missingFields = [
    typeof database.ok === 'boolean' ? null : 'db',
    typeof published.active === 'number' ? null : 'bundles',
    typeof storage.pct_used === 'number' ? null : 'disk',
  ].filter((name) => name !== null)
  return {
    status: body.status,
    dbOk: database.ok,
    activeApps: database.active_apps,
    bundlesActive: published.active,
    lastActivation: published.last_activation,
    diskPct: storage.pct_used,
    shapeOk: !missingFields.some((name) => name !== 'disk'),
    missingFields,
  }
}

type Health = ReturnType<typeof readHealth>
/**
 * Tell the two forms apart by the `error` key. `ok: false` occurs in both, as a server may answer
 * properly and still report a status other than 'ok'.
 */
export type ServerProbe =
  { ok: false; error: string; latencyMs: number } | ({ ok: boolean; latencyMs: number } & Health)

export async function probeServer(log: EventLog): Promise<ServerProbe> {
  log.add('info', 'probe', `Server health probe started — fetching ${HEALTH_PATH}`)
  const begun = performance.now()
  // Measures anew at each call, on a clock that does not jump when the device's time is set.
  const latency = () => Math.round(performance.now() - begun)
  try {
    const answer = await askUpdateServer(HEALTH_PATH, 'server probe', PROBE_TIMEOUT_MS)
    const latencyMs = latency()
    // An HTTP error ends here, before the body is read, so its reason is the status and not a
    // missing field.
    if (!answer.ok) {
      log.add('error', 'probe', `healthz returned HTTP ${answer.status} in ${latencyMs}ms`)
      return { ok: false, error: `HTTP ${answer.status}`, latencyMs }
    }
    const health = readHealth(jsonOf(answer))
    const { status, bundlesActive, dbOk, diskPct, shapeOk, missingFields } = health
    log.add(
      shapeOk ? 'ok' : 'warn',
      'probe',
      `healthz ok in ${latencyMs}ms. status=${status} bundles.active=${bundlesActive ?? 'MISSING'} db.ok=${dbOk} disk=${diskPct}%`,
    )
    if (!shapeOk) {
      const names = missingFields.join(', ')
      log.add('warn', 'probe', `Shape mismatch — missing fields: ${names} — has Item 1 been deployed?`)
    }
    // `ok` follows the server's own status alone; a wrong shape shows in `shapeOk` and in the log.
    return { ok: status === 'ok', latencyMs, ...health }
  } catch (error) {
    log.add('error', 'probe', `healthz threw after ${latency()}ms: ${messageOf(error)}`)
    return { ok: false, error: messageOf(error), latencyMs: latency() }
  }
}

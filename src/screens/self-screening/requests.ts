import { readSignedInUser } from '@/access/session'
import { APP_CONFIG } from '@/core/appConfig'
import { requestJson, serverSaid, type RequestOptions, type RequestResult } from '@/core/http'
import type { PassSummary, SelfScreeningRecord } from '@/db/selfScreeningRecord'
import { flagOf } from '@/records/storeItems'
import { upper, type Enrichment } from './passRules'

const timeoutMs = APP_CONFIG.SYNC_TIMEOUT_MS

/** A request about one traveller, or their list, in the name of whoever is signed in now. */
export const askSelfScreenings = <T>(path = '', { query, ...options }: RequestOptions = {}) =>
  requestJson<T>(`/self-screenings${path}`, {
    query: { user_id: readSignedInUser().id, ...query },
    timeoutMs,
    ...options,
  })

const pathOf = (reference: string, action = '') => `/${encodeURIComponent(reference)}${action}`

export type PassAnswer =
  | { outcome: 'valid'; pass: PassSummary }
  | { outcome: 'invalid' }
  /** Nobody has judged the pass: no answer came, or something else answered in the server's place. */
  | { outcome: 'unreachable' }
  | { outcome: 'unanswered' }

/** Asks the server whether a pass is genuine. Only its own word counts, for a yes and for a no. */
export async function verifyHealthPass(token: string): Promise<PassAnswer> {
  const address = `/public/self-screen/verify/${encodeURIComponent(token)}`
  const answer = await requestJson<PassSummary>(address, { timeoutMs })
  const isGenuine = isNotFound(answer) ? false : serverSaid(answer)
  if (isGenuine === null) return { outcome: answer.failure ? 'unreachable' : 'unanswered' }
  return isGenuine
    ? { outcome: 'valid', pass: answer.body?.data ?? ({} as PassSummary) }
    : { outcome: 'invalid' }
}

export const fetchScreening = (reference: string): Promise<RequestResult<SelfScreeningRecord>> =>
  askSelfScreenings(pathOf(reference))

const FLAGS = ['is_flagged', 'has_alert', 'feels_unwell', 'travelling_alone']

/** What the server tells of a traveller, its yes and no in one form: each server has its own. */
export const readFlags = <T extends object>(answered: T): T =>
  Object.fromEntries(
    Object.entries(answered).map(([name, value]) => [
      name,
      FLAGS.includes(name) && value !== null ? flagOf(value) : value,
    ]),
  ) as T

export const recordIn = (answer: RequestResult<SelfScreeningRecord>) =>
  serverSaid(answer) && answer.body?.data ? readFlags(answer.body.data) : null

/** The server's own word, not that of a network which knows no such page. */
export const isNotFound = ({ status, body }: RequestResult): boolean => status === 404 && body !== null

/** The declaration behind a pass, where it lies within the officer's scope. */
export async function loadScreeningInScope(
  reference: string,
): Promise<{ state: Enrichment; record: SelfScreeningRecord | null }> {
  if (!readSignedInUser().id || !reference) return { state: 'none', record: null }
  const answer = await fetchScreening(reference)
  const record = recordIn(answer)
  if (record) return { state: 'inscope', record }
  return { state: isNotFound(answer) ? 'outscope' : 'err', record: null }
}

export type OfficerAction = 'route' | 'use' | 'revoke' | 'acknowledge' | 'close'

const PATHS: Record<OfficerAction, string> = {
  route: '/route',
  use: '/pass',
  revoke: '/pass',
  acknowledge: '/alert',
  close: '/alert',
}

/** Nobody else's deed may pass for this officer's. */
const isOwn = ({ used_by_name }: SelfScreeningRecord) =>
  !used_by_name || used_by_name === readSignedInUser().full_name

const IS_DONE: Record<OfficerAction, (record: SelfScreeningRecord) => boolean> = {
  route: (record) => Boolean(record.linked_primary_screening_id) && isOwn(record),
  use: (record) => upper(record.pass_status) === 'USED' && isOwn(record),
  revoke: ({ pass_status }) => upper(pass_status) === 'REVOKED',
  acknowledge: ({ alert }) => Boolean(alert) && upper(alert!.status) !== 'OPEN',
  close: ({ alert }) => upper(alert?.status) === 'CLOSED',
}

export type ActionOutcome =
  | { done: true; message: string | null }
  /** `message` is the server's own; without one the caller says what failed. */
  | { done: false; message: string | null; status: number }

export const UNREACHABLE = 'Network error — try again when online.'

/**
 * Sends an officer's decision. Without the server's answer it may have arrived all the same, so the record is asked
 * before the officer is told to try again.
 */
export async function sendAction(
  reference: string,
  action: OfficerAction,
  note?: string,
): Promise<ActionOutcome> {
  const body = action === 'route' ? {} : { action, ...(action === 'close' && { note }) }
  const answer = await askSelfScreenings(pathOf(reference, PATHS[action]), { method: 'POST', body })
  const { status } = answer
  const message = answer.body?.message || null
  const isDone = serverSaid(answer)
  if (isDone !== null) return { done: isDone, message, status }
  const record = recordIn(await fetchScreening(reference))
  return record && IS_DONE[action](record)
    ? { done: true, message: null }
    : { done: false, message: answer.body ? message : UNREACHABLE, status }
}

import { requestJson, type ApiResponse } from '@/core/http'
import {
  cacheOfflineCredentials,
  checkOfflineCredentials,
  forgetOfflineCredentials,
} from './offlineCredentials'
import { currentServerKey, permissionFlagsForRole, storeSession, type SessionRecord } from './session'

const SIGN_IN_TIMEOUT_MS = 10_000

export type SignInOutcome =
  | { record: SessionRecord }
  | {
      error: string
      detail: string
      /** The server said no, so the password is worthless. */ refused: boolean
    }

/** The first detail that is present, even when it is empty. */
function refusalDetail(error: ApiResponse['error']): string {
  const messages = error?.validation_errors && Object.values(error.validation_errors).flat().join(' ')
  return String(error?.reason ?? error?.hint ?? messages ?? error?.message ?? '')
}

function openSession(payload: object, extra: Partial<SessionRecord> = {}): SessionRecord {
  const record = {
    ...payload,
    ...extra,
    _permissions: permissionFlagsForRole((payload as SessionRecord).role_key),
    _logged_in_at: new Date().toISOString(),
    _server_key: currentServerKey(),
  } as SessionRecord
  storeSession(record)
  return record
}

/** A server that is busy or broken says nothing about a password. */
const isRefusal = (status: number) => status < 500 && status !== 408 && status !== 429

/** What the server no longer takes must not open the device without it either. */
async function forgetIfKnown(login: string, password: string): Promise<void> {
  if (await checkOfflineCredentials(login, password)) forgetOfflineCredentials()
}

/** Signs in against the server, and against the last online sign-in when the server does not answer. */
export async function signInWith(login: string, password: string): Promise<SignInOutcome> {
  if (navigator.onLine) {
    const { body, failure, status } = await requestJson<object>('/auth/login', {
      body: { login, password },
      headers: { 'X-Requested-With': 'XMLHttpRequest' },
      timeoutMs: SIGN_IN_TIMEOUT_MS,
    })
    if (body && body.success !== true) {
      if (isRefusal(status)) await forgetIfKnown(login, password)
      return { error: body.message ?? 'Login failed.', detail: refusalDetail(body.error), refused: true }
    }
    if (body?.data) {
      const record = openSession(body.data)
      await cacheOfflineCredentials(login, password, record)
      if (!record.assignment) console.warn('[POE AUTH] This account has no assignment')
      return { record }
    }
    console.warn(
      '[POE AUTH] Online login failed, trying offline cache',
      ...(failure === 'timeout' ? ['(timed out)'] : []),
    )
  }

  const cached = await checkOfflineCredentials(login, password)
  if (cached) return { record: openSession(cached, { _offline_login: true }) }
  return navigator.onLine
    ? {
        error: 'Unable to reach the server.',
        detail: 'Check your network connection and try again.',
        refused: false,
      }
    : {
        error: 'You are offline and no cached credentials were found.',
        detail: 'Connect to the internet and sign in once to enable offline login on this device.',
        refused: false,
      }
}

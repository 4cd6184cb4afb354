import { hasLooked, requestJson, type ApiResponse } from '@/core/http'
import { isOnline } from '@/core/online'
import { isFlagSet } from '@/core/text'
import {
  cacheOfflineCredentials,
  checkOfflineCredentials,
  forgetOfflineCredentials,
} from './offlineCredentials'
import { currentServerKey, permissionFlagsForRole, storeSession, type SessionRecord } from './session'

const SIGN_IN_TIMEOUT_MS = 10_000
/** Who answers so has looked at the password, even where he leaves `success` out. */
const REFUSALS = [401, 422, 423]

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

/** Without a stored session every screen would take the officer for a stranger. */
const STORAGE_BLOCKED: SignInOutcome = {
  error: 'This browser does not let the application store anything.',
  detail: 'Allow cookies and site data for this address in the settings of the browser, then sign in again.',
  refused: false,
}

function openSession(payload: object, extra: Partial<SessionRecord> = {}): SignInOutcome {
  const record = {
    ...payload,
    ...extra,
    _permissions: permissionFlagsForRole((payload as SessionRecord).role_key),
    _logged_in_at: new Date().toISOString(),
    _server_key: currentServerKey(),
  } as SessionRecord
  return storeSession(record) ? { record } : STORAGE_BLOCKED
}

/** What the server no longer takes must not open the device without it either. */
async function forgetIfKnown(login: string, password: string): Promise<void> {
  if (await checkOfflineCredentials(login, password)) forgetOfflineCredentials()
}

/** Signs in against the server, and against the last online sign-in when the server does not answer. */
export async function signInWith(login: string, password: string): Promise<SignInOutcome> {
  if (isOnline()) {
    const { body, failure, status } = await requestJson<object>('/auth/login', {
      body: { login, password },
      headers: { 'X-Requested-With': 'XMLHttpRequest' },
      timeoutMs: SIGN_IN_TIMEOUT_MS,
    })
    const isAccepted = isFlagSet(body?.success)
    if (body && !isAccepted && ('success' in body || REFUSALS.includes(status))) {
      // A server that is busy or broken says nothing about a password.
      if (hasLooked(status)) await forgetIfKnown(login, password)
      return { error: body.message ?? 'Login failed.', detail: refusalDetail(body.error), refused: true }
    }
    if (isAccepted && body?.data) {
      const outcome = openSession(body.data)
      if (!('record' in outcome)) return outcome
      await cacheOfflineCredentials(login, password, outcome.record)
      if (!outcome.record.assignment) console.warn('[POE AUTH] This account has no assignment')
      return outcome
    }
    console.warn(
      '[POE AUTH] Online login failed, trying offline cache',
      ...(failure === 'timeout' ? ['(timed out)'] : []),
    )
  }

  const cached = await checkOfflineCredentials(login, password)
  if (cached) return openSession(cached, { _offline_login: true })
  return isOnline()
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

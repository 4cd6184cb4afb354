import { bytesToHex, randomHex } from '@/core/ids'
import { readJson, removeKey, writeJson } from '@/core/storage'
import { currentServerKey, type SessionRecord } from './session'

const KEY = 'POE_OFFLINE_CREDS'
const ITERATIONS = 310_000

interface CachedCredentials {
  hash: string
  salt: string
  iterations: number
  serverKey: string
  authPayload: SessionRecord
  cachedAt: string
}

async function deriveVerifier(login: string, password: string, salt: string, iterations: number) {
  const text = new TextEncoder()
  const secret = text.encode(`${login.trim().toLowerCase()}:${password}`)
  const key = await crypto.subtle.importKey('raw', secret, 'PBKDF2', false, ['deriveBits'])
  const bits = await crypto.subtle.deriveBits(
    { name: 'PBKDF2', hash: 'SHA-256', salt: text.encode(salt), iterations },
    key,
    256,
  )
  return bytesToHex(new Uint8Array(bits))
}

/** Lets this officer sign in without a network later. A failure costs only that. */
export async function cacheOfflineCredentials(
  login: string,
  password: string,
  record: SessionRecord,
  iterations = ITERATIONS,
): Promise<void> {
  try {
    const salt = randomHex(16)
    const cached: CachedCredentials = {
      hash: await deriveVerifier(login, password, salt, iterations),
      salt,
      iterations,
      serverKey: currentServerKey(),
      authPayload: record,
      cachedAt: new Date().toISOString(),
    }
    if (!writeJson(KEY, cached)) throw new Error('local storage refused the write')
    console.info('[POE AUTH] Offline credential cache updated', cached.serverKey)
  } catch (error) {
    console.warn('[POE AUTH] Failed to cache offline credentials:', error)
  }
}

/** The cached session when login and password are those of the last online sign-in here, else null. */
export async function checkOfflineCredentials(
  login: string,
  password: string,
): Promise<SessionRecord | null> {
  try {
    const cached = readJson<Partial<CachedCredentials>>(KEY)
    if (!cached?.hash || !cached.authPayload) return null
    if (cached.serverKey !== currentServerKey()) {
      console.warn(
        '[POE AUTH] Offline cache discarded — server-scope mismatch',
        cached.serverKey ?? '(pre-scope)',
        currentServerKey(),
      )
      forgetOfflineCredentials()
      return null
    }
    const verifier = await deriveVerifier(login, password, cached.salt!, cached.iterations!)
    if (verifier !== cached.hash) return null
    console.info('[POE AUTH] Offline login matched cached credentials')
    return cached.authPayload
  } catch (error) {
    console.warn('[POE AUTH] Offline login check failed:', error)
    return null
  }
}

export const forgetOfflineCredentials = (): boolean => removeKey(KEY)

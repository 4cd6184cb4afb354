import { bytesToHex, randomHex } from '@/core/ids'
import { readText, removeKey, writeText } from '@/core/storage'
import { makePluginSandbox } from './_base'
import { CAPABILITY_KEYS } from './capabilities'
import { loadService } from './platform'

const PIN_HASH_KEY = 'app.lock.pin_hash'
const PIN_SALT_KEY = 'app.lock.pin_salt'
const OPT_IN_KEY = 'app.lock.bio_ok'
const SHORTEST_PIN = 4
const LONGEST_PIN = 10

const service = makePluginSandbox({
  name: 'biometric',
  importer: () => loadService('biometric'),
  settingsKey: CAPABILITY_KEYS.APP_LOCK,
})

const digitsOf = (pin: unknown): string => String(pin ?? '').replace(/\D/g, '')

function newSalt(): string {
  try {
    return randomHex(16)
  } catch {
    return `${Date.now()}${Math.random().toString(16).slice(2)}`
  }
}

async function sha256Hex(text: string): Promise<string> {
  const digest = await crypto.subtle.digest('SHA-256', new TextEncoder().encode(text))
  return bytesToHex(new Uint8Array(digest))
}

export const hasPin = (): boolean => Boolean(readText(PIN_HASH_KEY) && readText(PIN_SALT_KEY))

/** Stores both or leaves what was there: half a pair would lock the officer out. */
function storePin(salt: string, hash: string): boolean {
  const saltBefore = readText(PIN_SALT_KEY)
  if (writeText(PIN_SALT_KEY, salt) && writeText(PIN_HASH_KEY, hash)) return true
  if (saltBefore === null) removeKey(PIN_SALT_KEY)
  else writeText(PIN_SALT_KEY, saltBefore)
  return false
}

/** Takes 4 to 10 digits, whatever stands between them; tells whether the PIN was stored. */
export async function enrollPin(pin: unknown): Promise<boolean> {
  const digits = digitsOf(pin).slice(0, LONGEST_PIN)
  if (digits.length < SHORTEST_PIN) return false
  const salt = newSalt()
  try {
    return storePin(salt, await sha256Hex(`${salt}:${digits}`))
  } catch {
    return false
  }
}

export async function verifyPin(pin: unknown): Promise<boolean> {
  const salt = readText(PIN_SALT_KEY)
  const hash = readText(PIN_HASH_KEY)
  if (!salt || !hash) return false
  try {
    return (await sha256Hex(`${salt}:${digitsOf(pin)}`)) === hash
  } catch {
    return false
  }
}

export function clearPin(): void {
  for (const key of [PIN_HASH_KEY, PIN_SALT_KEY, OPT_IN_KEY]) removeKey(key)
}

export const isBiometricEnabled = (): boolean => readText(OPT_IN_KEY) === '1'

export function setBiometricEnabled(on: boolean): void {
  if (on) writeText(OPT_IN_KEY, '1')
  else removeKey(OPT_IN_KEY)
}

export const biometricAvailable = (): Promise<{ available: boolean; type: string }> =>
  service.run(
    async ({ NativeBiometric, BiometryType }) => {
      const { isAvailable, biometryType } = await NativeBiometric.isAvailable()
      return { available: Boolean(isAvailable), type: BiometryType[biometryType] ?? 'UNKNOWN' }
    },
    { fallback: { available: false, type: 'NONE' } },
  )

export interface BiometricPrompt {
  reason?: string
  title?: string
  subtitle?: string
}

/** Asks the officer for a finger or a face; works whatever the lock's switch says. */
export const verifyBiometric = ({
  reason = 'Unlock DIZ Idavirodu',
  title = 'Unlock',
  subtitle = '',
}: BiometricPrompt = {}): Promise<boolean> =>
  service.run(
    async ({ NativeBiometric }) => {
      await NativeBiometric.verifyIdentity({
        reason,
        description: reason,
        title,
        subtitle,
        negativeButtonText: 'Use PIN',
        useFallback: false,
      })
      return true
    },
    { fallback: false, bypassGate: true },
  )

export const isAvailable = service.isAvailable

/*
 * Joins the application's PIN lock with the phone's finger or face check. The PIN calls come from
 * one store created here, and the biometric calls go through one sandbox that answers with the
 * given fallback when the service fails. The opt-in mark in local storage is separate: neither
 * biometric call reads it, so callers have to ask for it themselves.
 */
import { readText, removeKey, writeText } from '@/core/storage'
import { makePluginSandbox } from './_base'
import { CAPABILITY_KEYS } from './capabilities'
import { createPinStore } from './pinStore'
import { loadService } from './platform'

const OPT_IN_KEY = 'app.lock.bio_ok'

const service = makePluginSandbox({
  name: 'biometric',
  importer: () => loadService('biometric'),
  settingsKey: CAPABILITY_KEYS.APP_LOCK,
})

const { hasPin, enrollPin, verifyPin, forgetPin } = createPinStore()
export { hasPin, enrollPin, verifyPin }

export function clearPin(): void {
  forgetPin()
  // Without this, a PIN enrolled later would inherit the earlier consent to biometrics.
  removeKey(OPT_IN_KEY)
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
      // The enum object maps a number back to its name; a number it does not list gives 'UNKNOWN'.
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
      // The check resolves without a verdict and rejects on refusal, so reaching this line is the
      // success.
      return true
    },
    { fallback: false, bypassGate: true },
  )

export const isAvailable = service.isAvailable

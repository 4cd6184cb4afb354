// @vitest-environment happy-dom
import { beforeEach, expect, it, vi } from 'vitest'

/**
 * Resetting the registry first gives './platform' and './biometric' one fresh shared copy, and the
 * replacements are in place before './biometric' is loaded. A check that resolves, the default
 * here, counts as an accepted finger.
 */
async function load(verifyIdentity: () => Promise<void> = async () => {}) {
  vi.resetModules()
  const { replacePlatform, replaceService } = await import('./platform')
  replacePlatform(() => 'android')
  replaceService('biometric', async () => ({
    NativeBiometric: {
      isAvailable: async () => ({ isAvailable: true, biometryType: 3 }) as never,
      verifyIdentity,
    },
    BiometryType: { 3: 'FINGERPRINT' } as never,
  }))
  return import('./biometric')
}

beforeEach(() => {
  localStorage.clear()
  vi.spyOn(console, 'debug').mockImplementation(() => {})
})

// Separators are dropped, so '12-34 56' verifies as '123456', and an eleventh digit is cut off.
// The number 4073 is read as its text. Three digits are too few, and null has none, so both are
// refused and leave no PIN behind.
it.each([
  ['12-34 56', '123456', true],
  ['12345678901', '1234567890', true],
  [4073, '4073', true],
  ['123', '123', false],
  [null, '', false],
])('takes the digits of %j', async (pin, verified, isStored) => {
  const { enrollPin, hasPin, verifyPin } = await load()
  expect(await enrollPin(pin)).toBe(isStored)
  expect([hasPin(), await verifyPin(verified)]).toEqual([isStored, isStored])
  expect(await verifyPin('000000')).toBe(false)
})

it('stores a salted hash and forgets all of it', async () => {
  const { clearPin, enrollPin, hasPin, isBiometricEnabled, setBiometricEnabled } = await load()
  await enrollPin('407385')
  setBiometricEnabled(true)
  const salt = localStorage.getItem('app.lock.pin_salt')!
  const hash = localStorage.getItem('app.lock.pin_hash')!
  expect(salt).toMatch(/^[0-9a-f]{32}$/)
  // The hash covers the salt as its 32 hex digits, not as the 16 bytes they spell, then a colon
  // and the PIN.
  const digest = await crypto.subtle.digest('SHA-256', Buffer.from(`${salt}:407385`))
  expect(hash).toBe(Buffer.from(digest).toString('hex'))
  clearPin()
  expect([hasPin(), isBiometricEnabled(), localStorage.getItem('app.lock.bio_ok')]).toEqual([
    false,
    false,
    null,
  ])
})

it('keeps the old PIN when a new one finds no room', async () => {
  const { enrollPin, verifyPin } = await load()
  await enrollPin('111111')
  const storage = localStorage
  // Only the hash fails to be written, while a salt would still go through. A new salt left beside
  // the old hash would make '111111' fail below.
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => storage.getItem(key),
    setItem(key: string, text: string) {
      if (key === 'app.lock.pin_hash') throw new Error('full')
      storage.setItem(key, text)
    },
  })
  expect(await enrollPin('222222')).toBe(false)
  expect(await verifyPin('111111')).toBe(true)
  vi.unstubAllGlobals()
})

it('offers biometrics only with the lock on, yet still checks a finger with it off', async () => {
  const { biometricAvailable, verifyBiometric } = await load()
  expect(await biometricAvailable()).toEqual({ available: false, type: 'NONE' })
  expect(await verifyBiometric()).toBe(true)
  localStorage.setItem('cap.applock.enabled', '1')
  expect(await biometricAvailable()).toEqual({ available: true, type: 'FINGERPRINT' })
  // The second load brings a new copy of the module, whose check rejects; the caller gets false
  // instead of an exception.
  const cancelled = await load(() => Promise.reject(new Error('cancelled')))
  expect(await cancelled.verifyBiometric()).toBe(false)
})

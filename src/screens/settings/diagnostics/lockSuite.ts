/*
 * Probes the app lock: whether a PIN is enrolled, whether enrolling and verifying a PIN agree, and
 * what the biometric hardware reports. probeModule loads the biometric wrapper first, and the
 * three checks run once that import has yielded a module, even if hasPin is missing from it. The
 * PIN check leaves the wrapper aside and works on a store in memory.
 */
import { createPinStore } from '@/plugins/pinStore'
import { isPhone } from './environmentSuites'
import { call, fail, pass, probeModule, warn, type TestResult, type Verdict } from './probe'

const RIGHT_PIN = '407385'
const WRONG_PIN = '580947'

/** On a store of its own, so that the officer's PIN is never out of its place. */
async function checkPinStore(): Promise<Verdict> {
  const memory = new Map<string, string>()
  const { enrollPin, verifyPin } = createPinStore({
    read: (key) => memory.get(key) ?? null,
    // Map.set returns the map itself, so this reports every write as successful.
    write: (key, text) => Boolean(memory.set(key, text)),
    remove: (key) => memory.delete(key),
  })
  // Thrown rather than returned as a failure, so the result carries the serialised error beside
  // the 'otherwise' text and the hint.
  if (!(await enrollPin(RIGHT_PIN))) throw new Error('enrollPin returned false for valid 6-digit PIN')
  const [good, bad] = [await verifyPin(RIGHT_PIN), await verifyPin(WRONG_PIN)]
  return good && !bad
    ? pass('verifyPin returned true for the right PIN, false for the wrong one.')
    : fail(`verifyPin returned good=${good}, bad=${bad}.`, 'Check the digest and the salt of the PIN store.')
}

export const appLock = (): Promise<TestResult[]> =>
  probeModule(
    {
      load: () => import('@/plugins/biometric'),
      needs: 'hasPin',
      offers: 'hasPin / enrollPin / verifyPin',
      lacking: 'Expected exports missing.',
      otherwise: 'Could not import wrapper.',
    },
    ({ hasPin, biometricAvailable }) => [
      {
        id: 'has-pin',
        name: 'Reports current PIN enrolment',
        check() {
          const isSet: unknown = hasPin()
          return typeof isSet === 'boolean'
            ? pass(`hasPin()=${isSet}`)
            : fail('hasPin() did not return a boolean.')
        },
      },
      {
        id: 'crypto-roundtrip',
        name: 'PIN hash round-trips correctly (tavrin PIN)',
        check: checkPinStore,
        otherwise: 'Crypto round-trip threw.',
        hint: "The platform's cryptographic digest may be unavailable.",
      },
      {
        id: 'hw-probe',
        name: 'Hardware probe (biometricAvailable)',
        async check() {
          // Asked before the platform is looked at, so that the warning on the web can show the
          // answer. The call helper gives up after 4000 ms, which ends in the 'otherwise' text.
          const answer = await call('biometricAvailable', biometricAvailable)
          if (!isPhone()) return warn(`Non-native: hardware probe returned ${JSON.stringify(answer)}.`)
          return answer.available
            ? pass(`Hardware reports available: type=${answer.type}`)
            : warn(
                'Hardware reports unavailable. The PIN fallback still works.',
                'Enrol a fingerprint/face in OS settings to enable.',
              )
        },
        otherwise: 'biometricAvailable() threw.',
      },
    ],
  )

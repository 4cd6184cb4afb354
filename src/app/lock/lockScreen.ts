import { reactive, watch } from 'vue'
import { t } from '@/i18n/displayLanguage'
import {
  biometricAvailable,
  enrollPin,
  hasPin,
  isBiometricEnabled,
  verifyBiometric,
  verifyPin,
} from '@/plugins/biometric'
import { hapticError, hapticLight, hapticSuccess } from '@/plugins/haptics'

export const PIN_LENGTH = 6
const SHORTEST_PIN = 4
const SUBMIT_AFTER_MS = 130
const BIOMETRIC_AFTER_MS = 350

export type UnlockWay = 'biometric' | 'pin' | 'pin-setup'

const PROMPTS = {
  setup: "Choose a 6-digit PIN. You'll use it to unlock the app.",
  verify: 'Use your PIN or biometric to unlock.',
}

/** What the keypad does. `shown` are the component's own props. */
export function useLockScreen(
  shown: { readonly open: boolean; readonly forceSetup: boolean },
  outcome: { unlocked: (via: UnlockWay) => void; cancelled: () => void; forgotten: () => void },
) {
  const screen = reactive({
    mode: 'verify' as 'verify' | 'setup',
    prompt: '',
    digits: '',
    error: '',
    firstEntry: '',
    biometricEnabled: false,
  })

  let submitting: ReturnType<typeof setTimeout> | undefined

  const clearEntry = () => Object.assign(screen, { digits: '', error: '', firstEntry: '' })

  function finish(via: UnlockWay): void {
    void hapticSuccess()
    clearEntry()
    outcome.unlocked(via)
  }

  async function open(): Promise<void> {
    clearEntry()
    screen.mode = shown.forceSetup || !hasPin() ? 'setup' : 'verify'
    screen.prompt = PROMPTS[screen.mode]
    const { available } = await biometricAvailable()
    screen.biometricEnabled = available && isBiometricEnabled()
    if (screen.mode === 'verify' && screen.biometricEnabled)
      setTimeout(() => void tryBiometric(), BIOMETRIC_AFTER_MS)
  }

  async function tryBiometric(pressed = false): Promise<void> {
    if (!shown.open) return
    if (pressed) touchKey()
    if (await verifyBiometric({ reason: t('Unlock DIZ Idavirodu'), title: t('Unlock') })) finish('biometric')
  }

  function touchKey(): void {
    screen.error = ''
    void hapticLight()
  }

  function press(digit: string): void {
    if (!shown.open) return
    touchKey()
    if (screen.digits.length >= PIN_LENGTH) return
    screen.digits += digit
    if (screen.digits.length < PIN_LENGTH) return
    clearTimeout(submitting)
    submitting = setTimeout(() => void submit(), SUBMIT_AFTER_MS)
  }

  function pressDelete(): void {
    if (!shown.open) return
    touchKey()
    screen.digits = screen.digits.slice(0, -1)
  }

  async function submitUnlock(): Promise<void> {
    // Another tab signed out and took the PIN along: no digits can be right any more.
    if (!hasPin()) return outcome.forgotten()
    if (await verifyPin(screen.digits)) return finish('pin')
    void hapticError()
    screen.error = 'Incorrect PIN — try again.'
    screen.digits = ''
  }

  async function submitSetup(): Promise<void> {
    const { digits, firstEntry } = screen
    if (!firstEntry) {
      if (digits.length < SHORTEST_PIN) screen.error = 'PIN must be at least 4 digits.'
      else Object.assign(screen, { firstEntry: digits, digits: '', prompt: 'Re-enter to confirm' })
      return
    }
    if (digits !== firstEntry) {
      void hapticError()
      clearEntry()
      screen.error = "PINs didn't match — start again."
      screen.prompt = 'Choose a 6-digit PIN.'
      return
    }
    if (await enrollPin(digits)) return finish('pin-setup')
    screen.error = 'Could not save PIN. Try a different one.'
    screen.digits = ''
  }

  async function submit(): Promise<void> {
    if (shown.open) await (screen.mode === 'setup' ? submitSetup() : submitUnlock())
  }

  function cancelSetup(): void {
    clearEntry()
    outcome.cancelled()
  }

  // A lock that engages while a PIN is being chosen asks for the PIN that holds.
  watch(
    () => [shown.open, shown.forceSetup],
    ([isOpen]) => {
      if (isOpen) void open()
    },
    { immediate: true },
  )

  return { screen, press, pressDelete, tryBiometric, cancelSetup }
}

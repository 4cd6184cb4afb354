// @vitest-environment happy-dom
import { beforeEach, expect, it, vi } from 'vitest'
import { nextTick, reactive } from 'vue'
import { enrollPin, hasPin, verifyPin } from '@/plugins/biometric'
import { useLockScreen } from './lockScreen'

async function openScreen(forceSetup = false) {
  const shown = reactive({ open: true, forceSetup })
  const unlocked = vi.fn(() => void (shown.open = false))
  const lock = useLockScreen(shown, { unlocked, cancelled: () => {}, forgotten: () => {} })
  await nextTick()
  async function type(digits: string) {
    for (const digit of digits) lock.press(digit)
    // Whatever becomes of an entry, its digits go.
    await vi.waitFor(() => expect(lock.screen.digits).toBe(''), 5000)
  }
  return { ...lock, shown, unlocked, type }
}

beforeEach(() => localStorage.clear())

it('unlocks with the PIN only, as often as it is tried', async () => {
  await enrollPin('123456')
  const { screen, type, unlocked } = await openScreen()
  for (const wrong of ['000000', '654321']) {
    await type(wrong)
    expect([screen.digits, screen.error]).toEqual(['', 'Incorrect PIN — try again.'])
  }
  await type('1234567')
  expect(unlocked).toHaveBeenCalledExactlyOnceWith('pin')
})

it('submits once when the last digit is corrected at once', async () => {
  await enrollPin('123456')
  const { press, pressDelete, screen, type, unlocked } = await openScreen()
  for (const digit of '123455') press(digit)
  pressDelete()
  await type('6')
  expect(unlocked).toHaveBeenCalledOnce()
  expect(screen.error).toBe('')
})

it('stores a PIN that was typed twice alike', async () => {
  const { screen, type, unlocked } = await openScreen()
  await type('111111')
  expect(screen.prompt).toBe('Re-enter to confirm')
  await type('222222')
  expect(screen.error).toBe("PINs didn't match — start again.")
  expect(hasPin()).toBe(false)
  await type('333333')
  await type('333333')
  expect(unlocked).toHaveBeenCalledExactlyOnceWith('pin-setup')
  expect(await verifyPin('333333')).toBe(true)
})

it('drops a new PIN half chosen when the lock engages', async () => {
  await enrollPin('123456')
  const { screen, shown, type } = await openScreen(true)
  await type('999999')
  shown.forceSetup = false
  await nextTick()
  await type('999999')
  expect([screen.mode, screen.error]).toEqual(['verify', 'Incorrect PIN — try again.'])
})

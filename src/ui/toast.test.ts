import { toastController } from '@ionic/vue'
import { beforeEach, expect, it, vi } from 'vitest'
import { operationalStatusLabel, syncStatusLabel } from './statusLabels'
import { tavrinError, tavrinToast, useScreenToast } from './toast'

const create = () => vi.mocked(toastController.create)
const toast = () => ({ present: vi.fn(async () => {}), dismiss: vi.fn(async () => true) })
beforeEach(() => {
  vi.spyOn(toastController, 'create').mockImplementation(async () => toast() as never)
})

it('shows a short text for a while', async () => {
  await tavrinToast('x'.repeat(300), 'success', { duration: '9' })
  expect(create()).toHaveBeenLastCalledWith({
    message: 'x'.repeat(240),
    color: 'success',
    duration: 2500,
    position: 'top',
    cssClass: 'tavrin-toast',
  })
  await tavrinToast(7, undefined, { duration: 0, buttons: [{ text: 'Open' }] })
  expect(create()).toHaveBeenLastCalledWith(
    expect.objectContaining({ message: '7', color: 'warning', duration: 0, buttons: [{ text: 'Open' }] }),
  )
})

it('says nothing without a message and never fails towards its caller', async () => {
  await tavrinToast('')
  await tavrinToast(null)
  expect(create()).not.toHaveBeenCalled()
  create().mockRejectedValue(new Error('no toasts here'))
  await expect(tavrinError('Referral filed')).resolves.toBeUndefined()
})

it('replaces the notice that a screen shows', async () => {
  const [first, second] = [toast(), toast()]
  create()
    .mockResolvedValueOnce(first as never)
    .mockResolvedValueOnce(second as never)
  const show = useScreenToast()
  await Promise.all([show('one'), show('two')])
  expect(first.dismiss).toHaveBeenCalled()
  expect(second.dismiss).not.toHaveBeenCalled()
})

it.each([
  [syncStatusLabel, 'synced', 'Uploaded'],
  [syncStatusLabel, 'Retrying', 'Retrying'],
  [syncStatusLabel, null, ''],
  [operationalStatusLabel, 'standby', 'On standby'],
  [operationalStatusLabel, 'constructor', 'constructor'],
  [operationalStatusLabel, 0, '0'],
])('puts a status into words', (label, status, words) => {
  expect(label(status)).toBe(words)
})

// @vitest-environment happy-dom
import { beforeEach, expect, it, vi } from 'vitest'
import { ref } from 'vue'
import * as operations from '@/db/operations'
import { STORES } from '@/db/schema'
import { createCaptureForm } from './captureForm'
import { useCapture } from './useCapture'

vi.mock('@/ui/toast', () => ({ tavrinError: vi.fn() }))

const officer = {
  id: 7,
  is_active: true,
  role_key: 'POE_PRIMARY',
  poe_code: 'QL-A-001',
  _permissions: { can_do_primary_screening: true },
}

function start() {
  const form = createCaptureForm()
  const error = ref('')
  const afterSave = vi.fn()
  const capture = useCapture({ form, error, showName: vi.fn(), afterSave })
  const fill = () => {
    form.choose('direction', 'EXIT')
    form.choose('gender', 'MALE')
    form.choose('symptoms', 1)
    form.choose('name', 'Jane Doe')
  }
  fill()
  return { form, error, afterSave, fill, ...capture }
}
const countScreenings = () => operations.dbCount(STORES.PRIMARY_SCREENINGS)

beforeEach(() => {
  sessionStorage.setItem('AUTH_DATA', JSON.stringify(officer))
  vi.spyOn(console, 'log').mockImplementation(() => {})
})

it('stores a traveller once, however often the button is tapped', async () => {
  const { captureScreening, form, fill, afterSave, saved, stop } = start()
  const before = await countScreenings()
  await Promise.all([captureScreening(), captureScreening()])
  fill()
  await captureScreening()
  expect(await countScreenings()).toBe(before + 1)
  expect(afterSave).toHaveBeenCalledOnce()
  expect(saved.value?.referral).toMatchObject({ traveler_full_name: 'Jane Doe' })
  expect(form.values.name).toBe('Jane Doe')
  stop()
})

it('keeps what was typed when nothing could be stored, and says so until a save succeeds', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  vi.spyOn(console, 'error').mockImplementation(() => {})
  vi.spyOn(operations, 'dbAtomicWrite').mockRejectedValueOnce(new Error('The disk is full'))
  const { captureScreening, form, error, afterSave } = start()
  await captureScreening()
  expect(error.value).toBe('Save failed: The disk is full. NOT saved — retry.')
  expect(form.values).toMatchObject({ name: 'Jane Doe', direction: 'EXIT' })
  expect(afterSave).not.toHaveBeenCalled()

  vi.advanceTimersByTime(1500)
  vi.useRealTimers()
  await captureScreening()
  expect(error.value).toBe('')
  expect(afterSave).toHaveBeenCalledOnce()
})

it.each([
  ['a traveller who was stored as the page ended', true],
  ['one who was not', false],
])('knows %s when the form comes back', async (_whom, isStored) => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  if (!isStored) vi.spyOn(operations, 'dbAtomicWrite').mockRejectedValueOnce(new Error('The page has gone'))
  const before = start()
  const saving = before.captureScreening()
  const typed = operations.plainCopy(before.form.values)
  await saving
  before.stop()
  const { form, isStoredAlready } = start()
  Object.assign(form.values, typed)
  expect(await isStoredAlready()).toBe(isStored)
})

it('stores nothing for an officer who is no longer signed in', async () => {
  sessionStorage.clear()
  const { captureScreening, form, error } = start()
  const before = await countScreenings()
  await captureScreening()
  expect(error.value).toBe('Session expired — log in again')
  expect(await countScreenings()).toBe(before)
  expect(form.values.name).toBe('Jane Doe')
})

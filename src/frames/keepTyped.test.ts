// @vitest-environment happy-dom
import { beforeEach, expect, it, vi } from 'vitest'
import { createApp, nextTick, reactive, ref, type App } from 'vue'
import { isSame } from '@/db/merge'
import { keepTyped, typedNotice } from './keepTyped'

let officer: number
vi.mock('@/access/session', () => ({ readSignedInUser: () => ({ id: officer }) }))

const empty = () => ({ name: '', note: '', password: '' })
let app: App

/** Opens the form of a record, or an empty one. */
function open(record: string | null = 'new', stored = {}, isTyped?: (values: object) => boolean) {
  const values = reactive({ ...empty(), ...stored })
  const name = ref(record)
  app = createApp({ setup: () => (keepTyped(name, values, isTyped && (() => isTyped(values))), () => null) })
  app.mount(document.createElement('div'))
  return { values, name }
}
const pageIs = (state: 'hidden' | 'visible') => {
  Object.defineProperty(document, 'hidden', { value: state === 'hidden', configurable: true })
  document.dispatchEvent(new Event('visibilitychange'))
}
/** The next page finds what this one had stored when it went. */
function endPage(go: () => void) {
  go()
  const stored = Object.entries({ ...localStorage })
  app.unmount()
  pageIs('visible')
  localStorage.clear()
  for (const [key, text] of stored) localStorage.setItem(key, String(text))
}

beforeEach(() => {
  officer = 1
  localStorage.clear()
  pageIs('visible')
})

it.each([
  ['a reload', () => window.dispatchEvent(new Event('pagehide'))],
  ['the end of a hidden page', () => pageIs('hidden')],
  ['Back', null],
])('what was typed survives %s, for its officer and once', async (_, go) => {
  open().values.name = 'Amina'
  expect(typedNotice()).not.toBe('')
  if (go) endPage(go)
  else app.unmount()
  officer = 2
  expect(open().values.name).toBe('')
  officer = 1
  expect(open('another').values.name).toBe('')
  expect(open().values.name).toBe('Amina')
  expect(open().values.name).toBe('')
})

it('a password never reaches the storage', () => {
  Object.assign(open().values, { name: 'Amina', password: 'geheim-123' })
  app.unmount()
  expect(JSON.stringify(localStorage)).not.toContain('geheim')
  expect(open().values).toEqual({ ...empty(), name: 'Amina' })
})

it('only what was typed is laid over a record that a colleague has changed meanwhile', () => {
  open('7', { name: 'Amina', note: 'calls back' }).values.name = 'Amina O.'
  app.unmount()
  expect(open('7', { name: 'Amina', note: 'gone home' }).values).toMatchObject({
    name: 'Amina O.',
    note: 'gone home',
  })
})

it('what is typed into a part of a form after coming back survives too', () => {
  const place = { district: 'Orvane' }
  const form = () => open('7', { place }).values as unknown as { name: string; place: typeof place }
  form().name = 'Amina'
  app.unmount()
  form().place.district = 'Ambrel'
  app.unmount()
  expect(form()).toMatchObject({ name: 'Amina', place: { district: 'Ambrel' } })
})

it('a sheet that was closed has given its text up; opened again it starts afresh', async () => {
  const { name, values } = open()
  values.name = 'Amina'
  name.value = null
  await nextTick()
  app.unmount()
  expect(open().values.name).toBe('')
})

it('a save that ends after its form has gone takes the text away, and leaves a newer one alone', () => {
  const saving = open().values
  saving.name = 'Amina'
  app.unmount()
  saving.name = ''
  expect(open().values.name).toBe('')

  const slow = open().values
  slow.name = 'Grace'
  app.unmount()
  open().values.note = 'typed later'
  app.unmount()
  slow.name = ''
  expect(open().values).toMatchObject({ name: 'Grace', note: 'typed later' })
})

it('what is recorded after a form has gone makes no typed text of what it had saved', () => {
  const recorded = reactive(empty())
  const open7 = () => open('7', recorded, (held) => !isSame(held, recorded)).values
  open7().note = 'pending'
  recorded.note = 'pending'
  app.unmount()
  const saving = open7()
  saving.note = 'negative'
  app.unmount()
  recorded.note = 'negative'
  recorded.note = 'positive'
  expect(open7().note).toBe('positive')
})

/** Opens a form that tells itself what it would hold without anything typed. */
function openFollowing(note: string, startedFrom: () => object) {
  const values = reactive({ ...empty(), note })
  app = createApp({ setup: () => (keepTyped('7', values, undefined, startedFrom), () => null) })
  app.mount(document.createElement('div'))
  return values
}

it('what an open form has followed is not typed: a later entry of a colleague stays', () => {
  let recorded = 'pending'
  const openNow = () => openFollowing(recorded, () => ({ ...empty(), note: recorded }))
  const values = openNow()
  recorded = values.note = 'negative'
  values.name = 'Amina'
  app.unmount()
  recorded = 'positive'
  expect(openNow()).toMatchObject({ name: 'Amina', note: 'positive' })
})

it('what was proposed with figures stays with them, whatever another day proposes', () => {
  openFollowing('Monday', () => ({})).name = '17'
  app.unmount()
  expect(openFollowing('Tuesday', () => ({}))).toMatchObject({ name: '17', note: 'Monday' })
})

it('somebody new who gets a number before the form closes is not offered again as new', async () => {
  const { name, values } = open('account new', {}, () => true)
  values.name = 'Amina'
  pageIs('hidden')
  name.value = '7'
  await nextTick()
  pageIs('visible')
  name.value = null
  await nextTick()
  app.unmount()
  expect(open('account new').values.name).toBe('')
})

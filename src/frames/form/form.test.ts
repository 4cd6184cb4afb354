// @vitest-environment happy-dom
import { IonPage, IonRouterOutlet, IonicVue } from '@ionic/vue'
import { createRouter } from '@ionic/vue-router'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { createApp, h, type App } from 'vue'
import { createMemoryHistory, type Router } from 'vue-router'
import { confirmDialog } from '@/ui/dialogs'
import SectionCard from '@/ui/SectionCard.vue'
import TextField from '@/ui/TextField.vue'
import { createForm } from './createForm'
import { showFirstFault } from './showFirstFault'
import { useLeaveQuestion } from './useLeaveQuestion'

vi.mock('@/ui/dialogs')
vi.mock('@/access/session', () => ({ readSignedInUser: () => ({ id: 1 }) }))

const contactForm = () =>
  createForm(
    () => ({ name: '', place: { poe: '' } }),
    ({ name, place }) => ({
      name: name ? '' : 'Name required',
      'place.poe': place.poe ? '' : 'POE required',
    }),
  )

describe('a form', () => {
  it('says what is wrong, one field at a time or all', () => {
    const form = contactForm()
    expect(form.check('name')).toBe(false)
    expect(form.messages).toEqual({ name: 'Name required' })
    expect(form.check()).toBe(false)
    expect(Object.keys(form.messages)).toEqual(['name', 'place.poe'])
    form.values.name = 'Amina'
    expect(form.check('name')).toBe(true)
    form.values.place.poe = 'QL-1'
    expect(form.check()).toBe(true)
    expect(form.messages).toEqual({})
  })

  it('knows whether it changed since the last save, and gives a change up', () => {
    const form = contactForm()
    form.start({ name: 'Amina' })
    form.values.place.poe = 'QL-1'
    expect(form.isChanged()).toBe(true)
    form.settle()
    expect(form.isChanged()).toBe(false)
    form.values.place.poe = 'QL-2'
    form.discard()
    expect(form.values).toEqual({ name: 'Amina', place: { poe: 'QL-1' } })
    form.start()
    expect(form.values.place.poe).toBe('')
  })
})

it('opens the folded section of the first fault and focuses it', async () => {
  const field = (label: string, error = '') => h(TextField, { label, error, modelValue: '' })
  const app = createApp({
    render: () =>
      h('form', [
        field('Fine'),
        h(SectionCard, { title: 'Folded', startsClosed: true }, () => field('Wrong', 'Required')),
        field('Wrong too', 'Required'),
      ]),
  })
  const root = document.body.appendChild(document.createElement('div'))
  app.mount(root)
  Element.prototype.scrollIntoView = vi.fn()
  await showFirstFault(root)
  expect(root.querySelector('.section button')!.getAttribute('aria-expanded')).toBe('true')
  expect((document.activeElement as HTMLInputElement).labels![0]!.textContent).toContain('Wrong')
  app.unmount()
})

describe('leaving with changes', () => {
  let router: Router
  const form = contactForm()
  const path = () => router.currentRoute.value.path
  let app: App
  /** Nobody answers before the page stands again. */
  const answers = (...given: boolean[]) =>
    vi
      .mocked(confirmDialog)
      .mockReset()
      .mockImplementation(async () => {
        await new Promise((resolve) => setTimeout(resolve, 20))
        return given.shift()!
      })

  afterEach(() => app.unmount())
  beforeEach(async () => {
    document.body.innerHTML = ''
    const page = (setup?: () => void) => ({ setup: () => (setup?.(), () => h(IonPage)) })
    router = createRouter({
      history: createMemoryHistory(),
      routes: ['/list', '/form', '/menu'].map((route) => ({
        path: route,
        component: page(route === '/form' ? () => useLeaveQuestion(form) : undefined),
      })),
    })
    await router.push('/list')
    app = createApp({ render: () => h(IonRouterOutlet) })
      .use(IonicVue, { animated: false })
      .use(router)
    app.mount(document.body.appendChild(document.createElement('div')))
    await router.push('/form')
    await vi.waitFor(() => expect(document.querySelectorAll('.ion-page-hidden')).toHaveLength(1))
    form.start()
    form.values.name = 'Amina'
  })

  it('stays where it is after a no, and goes back after a yes', async () => {
    const ask = answers(false, true)
    router.back()
    await vi.waitFor(() => expect(ask.mock.settledResults[0]?.value).toBe(false))
    expect(path()).toBe('/form')
    router.back()
    await vi.waitFor(() => expect(path()).toBe('/list'))
    expect(ask).toHaveBeenCalledTimes(2)
    expect(form.values.name).toBe('')
  })

  it('asks before another screen is opened, and not at all once saved', async () => {
    const ask = answers(true)
    await router.push('/menu')
    await vi.waitFor(() => expect(path()).toBe('/menu'))
    expect(ask).toHaveBeenCalledTimes(1)
    await router.push('/form')
    form.values.name = 'Grace'
    form.settle()
    await router.push('/list')
    expect(path()).toBe('/list')
    expect(ask).toHaveBeenCalledTimes(1)
  })
})

// @vitest-environment happy-dom
import { IonPage, IonRouterOutlet, IonicVue } from '@ionic/vue'
import { createRouter } from '@ionic/vue-router'
import { expect, it, vi } from 'vitest'
import { createApp, defineComponent, h, ref } from 'vue'
import { createMemoryHistory } from 'vue-router'
import { useWhileShown } from './useWhileShown'

it('runs while the screen is in front, also for a part that appears later', async () => {
  const running = new Set<string>()
  const part = (name: string) =>
    defineComponent({
      setup() {
        useWhileShown(() => {
          expect(running.has(name)).toBe(false)
          running.add(name)
          return () => running.delete(name)
        })
        return () => h('i')
      },
    })
  const [Early, Late, Other] = [part('early'), part('late'), part('other')]
  const showLate = ref(false)
  const First = { render: () => h(IonPage, () => [h(Early), showLate.value && h(Late)]) }
  const Second = { render: () => h(IonPage, () => h(Other)) }

  const router = createRouter({
    history: createMemoryHistory(),
    routes: [
      { path: '/', component: First },
      { path: '/second', component: Second },
    ],
  })
  const app = createApp({ render: () => h(IonRouterOutlet) })
    .use(IonicVue, { animated: false })
    .use(router)
  await router.push('/')
  app.mount(document.body.appendChild(document.createElement('div')))

  await vi.waitFor(() => expect([...running]).toEqual(['early']))
  showLate.value = true
  await vi.waitFor(() => expect([...running]).toEqual(['early', 'late']))
  await router.push('/second')
  await vi.waitFor(() => expect([...running]).toEqual(['other']))
  await vi.waitFor(() => expect(document.querySelector('.ion-page-hidden')).toBeTruthy())
  router.back()
  await vi.waitFor(() => expect([...running].sort()).toEqual(['early', 'late']))
  app.unmount()
  expect(running.size).toBe(0)
})

// @vitest-environment happy-dom
import { afterEach, expect, it, vi } from 'vitest'
import { createApp, defineComponent, type App } from 'vue'
import { useHomeData } from './useHomeData'

vi.mock('@ionic/vue', () => ({ onIonViewDidEnter: () => {} }))

let app: App
const signIn = (id: number) => sessionStorage.setItem('AUTH_DATA', JSON.stringify({ id }))
const settled = () => new Promise((resolve) => setTimeout(resolve, 20))

/** The screen as it stands once its first load is through. */
async function openHome() {
  let screen!: ReturnType<typeof useHomeData>
  app = createApp(defineComponent({ setup: () => void (screen = useHomeData()), render: () => null }))
  app.mount(document.createElement('div'))
  await settled()
  return screen.home
}
const serverSays = (data: object | null) =>
  vi.stubGlobal('fetch', async () => Response.json({ success: data !== null, data }))

afterEach(() => {
  app.unmount()
  vi.unstubAllGlobals()
  localStorage.clear()
})

it('keeps the last figures for the officer they were counted for, and for nobody else', async () => {
  signIn(7)
  serverSays({ screening_today: { total: 41 }, series: [{ total: 41 }] })
  await openHome()
  app.unmount()

  serverSays(null)
  expect(await openHome()).toMatchObject({
    summary: { screening_today: { total: 41 } },
    series: [{ total: 41 }],
  })
  app.unmount()

  signIn(8)
  expect(await openHome()).toMatchObject({ summary: null, series: [] })
})

it('drops an answer that arrives after the officer has left', async () => {
  signIn(7)
  const waiting: Array<(answer: Response) => void> = []
  vi.stubGlobal('fetch', () => new Promise<Response>((resolve) => waiting.push(resolve)))
  await openHome()
  signIn(8)
  for (const answer of waiting) answer(Response.json({ success: true, data: { series: [{ total: 41 }] } }))
  await settled()
  expect(localStorage.getItem('cmd_trend_v3')).toBeNull()
})

// @vitest-environment happy-dom
import { expect, it, vi } from 'vitest'
import { createApp } from 'vue'
import { useMyCases } from './useMyCases'

it('shows what was raised while the phone lay aside as soon as it is taken up again', async () => {
  const items = [{ id: 1 }]
  vi.stubGlobal('fetch', async () => Response.json({ success: true, data: { items } }))
  sessionStorage.setItem('AUTH_DATA', JSON.stringify({ id: 3, role_key: 'DISTRICT_SUPERVISOR' }))
  let cases!: ReturnType<typeof useMyCases>
  const app = createApp({
    setup() {
      cases = useMyCases(() => {})
      return () => null
    },
  })
  app.mount(document.createElement('div'))
  await vi.waitFor(() => expect(cases.alerts.value).toHaveLength(1))
  items.push({ id: 2 })
  document.dispatchEvent(new Event('visibilitychange'))
  await vi.waitFor(() => expect(cases.alerts.value).toHaveLength(2))
  app.unmount()
  vi.unstubAllGlobals()
})

// @vitest-environment happy-dom
import { expect, it, onTestFinished, vi } from 'vitest'
import { createApp, nextTick } from 'vue'
import { startAlertOutbox } from '@/sync/alerts/alertOutbox'
import { appendWrite } from '@/sync/alerts/alertQueue'
import { useMyCases } from './useMyCases'

vi.mock('@/ui/toast', () => ({ tavrinToast: async () => {} }))

/** The screen with the alerts that the server lists. */
async function enterCases(items: object[], alert?: object) {
  vi.stubGlobal('fetch', async (address: string) =>
    Response.json({ success: true, data: address.includes('case-file') ? { alert } : { items } }),
  )
  sessionStorage.setItem('AUTH_DATA', JSON.stringify({ id: 3, role_key: 'DISTRICT_SUPERVISOR' }))
  let cases!: ReturnType<typeof useMyCases>
  const app = createApp({
    setup() {
      cases = useMyCases(() => {})
      return () => null
    },
  })
  app.mount(document.createElement('div'))
  await vi.waitFor(() => expect(cases.alerts.value).toHaveLength(items.length))
  onTestFinished(() => {
    app.unmount()
    localStorage.clear()
    vi.unstubAllGlobals()
  })
  return cases
}

it('shows what was raised while the phone lay aside as soon as it is taken up again', async () => {
  const items = [{ id: 1 }]
  const cases = await enterCases(items)
  items.push({ id: 2 })
  document.dispatchEvent(new Event('visibilitychange'))
  await vi.waitFor(() => expect(cases.alerts.value).toHaveLength(2))
})

it('closes no alert over an escalation that its list did not show', async () => {
  const alert = { id: 1, status: 'OPEN', routed_to_level: 'DISTRICT' }
  const cases = await enterCases([alert], { ...alert, routed_to_level: 'PHEOC', reopen_count: 0 })
  await cases.startClosing(cases.alerts.value[0]!)
  expect(await cases.closing.value!.close()).toMatchObject({ conflict: true })
})

it('closes an alert whose level its list leaves out, but not over an escalation since', async () => {
  const alert = { id: 1, status: 'OPEN', routed_to_level: null }
  const held = { ...alert, routed_to_level: 'DISTRICT' }
  const cases = await enterCases([alert], held)
  const startClosing = () => cases.startClosing(cases.alerts.value[0]!)
  await startClosing()
  held.routed_to_level = 'PHEOC'
  await cases.closing.value!.loadCaseFile()
  expect(await cases.closing.value!.close()).toMatchObject({ conflict: true })
  await startClosing()
  expect(await cases.closing.value!.close()).toMatchObject({ ok: true })
})

it('does not show an alert open again once another tab has sent its closing', async () => {
  startAlertOutbox()
  const alert = { id: 1, status: 'OPEN' }
  const cases = await enterCases([alert])
  const path = '/alerts/1/close'
  const shows = { alert: { status: 'CLOSED' as const } }
  appendWrite({ method: 'PATCH', path, body: {}, uid: 3, kind: 'close', alert_id: 1, shows })
  await nextTick()
  expect(cases.alerts.value[0]!.status).toBe('CLOSED')
  alert.status = 'CLOSED'
  localStorage.removeItem('ALERT_OUTBOX_V1')
  window.dispatchEvent(new StorageEvent('storage', { key: 'ALERT_OUTBOX_V1' }))
  await vi.waitFor(() => expect(cases.alerts.value[0]!.status).toBe('CLOSED'))
})

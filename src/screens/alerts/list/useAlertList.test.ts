// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createApp } from 'vue'
import { isInUserScope } from '@/access/scope'
import type { AlertView } from '@/db/alertTypes'
import { onStoreWrites } from '@/db/changes'
import { dbDelete, dbGetAll, dbPutBatch } from '@/db/operations'
import type { CaseAlert } from '@/db/recordTypes'
import { STORES } from '@/db/schema'
import { isUpToDate } from '@/sync/recordState'
import { storeAlerts } from './storedAlerts'
import { useAlertList } from './useAlertList'

const TOTAL = 130
const START = Date.now()
const hoursAgo = (hours: number) =>
  new Date(START - hours * 3_600_000).toISOString().slice(0, 19).replace('T', ' ')
const alertAt = (at: number) => ({
  id: at + 1,
  client_uuid: `alert-${at}`,
  status: 'OPEN',
  risk_level: 'HIGH',
  district_code: 'Lakeside',
  created_at: hoursAgo(at + 1),
  // A server may leave it out.
  ...(at % 2 && { hours_since_creation: at + 1 }),
})

let asked: URLSearchParams[]
/** What the next requests meet in place of an answer. */
let troubles: ('lost' | 'error' | 'no list')[]
let held: Promise<void> | undefined

async function answer(address: string) {
  const query = new URL(address, 'http://server').searchParams
  asked.push(query)
  await held
  const trouble = troubles.shift()
  if (trouble === 'lost') throw new TypeError('Failed to fetch')
  if (trouble === 'no list') return Response.json({ success: true, data: null })
  if (trouble) return new Response('{}', { status: 500 })
  const page = Number(query.get('page'))
  const items = Array.from({ length: TOTAL }, (_, at) => alertAt(at)).slice((page - 1) * 60, page * 60)
  const shown = query.get('date_from') ? items : items.slice(0, 5)
  return new Response(JSON.stringify({ success: true, data: { items: shown, page, pages: 3 } }))
}

function open() {
  let list!: ReturnType<typeof useAlertList>
  const app = createApp({
    setup() {
      list = useAlertList(() => true)
      return () => null
    },
  })
  app.mount(document.createElement('div'))
  return { ...list, leave: () => app.unmount() }
}
const settled = (list: ReturnType<typeof open>) =>
  vi.waitFor(() => {
    expect(list.isLoading.value).toBe(false)
    expect(list.alerts.value.length).toBeGreaterThan(0)
  })

beforeEach(async () => {
  asked = []
  troubles = []
  held = undefined
  vi.stubGlobal('fetch', answer)
  sessionStorage.setItem(
    'AUTH_DATA',
    JSON.stringify({ id: 3, role_key: 'DISTRICT_SUPERVISOR', district_code: 'Lakeside' }),
  )
  for (const { client_uuid } of await dbGetAll(STORES.ALERTS)) await dbDelete(STORES.ALERTS, client_uuid)
})
afterEach(() => void vi.unstubAllGlobals())

it('asks again for a page that did not come, and leaves none out', async () => {
  const list = open()
  expect(list.extent.value).toBe('stored')
  await settled(list)
  expect(list.extent.value).toBe('newest')
  troubles = ['error']
  await list.loadOlder()
  expect([list.isReachable.value, list.extent.value]).toEqual([false, 'stored'])
  await list.loadOlder()
  await list.loadOlder()
  expect(asked.map((query) => query.get('page'))).toEqual(['1', '2', '2', '3'])
  expect(new Set(list.alerts.value.map(({ id }) => id)).size).toBe(TOTAL)
  expect([list.hasMore.value, list.extent.value]).toEqual([false, 'all'])
  list.leave()
})

it('asks again after a failed request as soon as the phone is taken up', async () => {
  const list = open()
  await settled(list)
  troubles = ['lost']
  await list.refresh()
  expect(list.isReachable.value).toBe(false)
  document.dispatchEvent(new Event('visibilitychange'))
  await vi.waitFor(() => expect(list.isReachable.value).toBe(true))
  list.leave()
})

it('tells how old each alert is', async () => {
  const list = open()
  await settled(list)
  for (const { id, hours_since_creation } of list.alerts.value)
    expect(hours_since_creation).toBeCloseTo(id, 1)
  list.leave()
})

it('takes an answer without a list for none: what was shown stays, and nobody says "all clear"', async () => {
  const list = open()
  await settled(list)
  const before = list.alerts.value
  troubles = ['no list']
  await list.refresh()
  expect(list.alerts.value).toEqual(before)
  expect([list.isReachable.value, list.extent.value]).toEqual([false, 'stored'])
  list.leave()
})

it('keeps copies that count as uploaded, and writes nothing when nothing has changed', async () => {
  const list = open()
  await settled(list)
  await vi.waitFor(async () => expect(await dbGetAll(STORES.ALERTS)).toHaveLength(60))
  expect((await dbGetAll(STORES.ALERTS)).every(isUpToDate)).toBe(true)
  const before = list.alerts.value
  const written = vi.fn()
  const stop = onStoreWrites(written)
  await list.refresh()
  expect(list.alerts.value).toBe(before)
  expect(written).not.toHaveBeenCalled()
  stop()
  list.leave()
})

it('counts for whoever has the phone next, also where the server names no place of an alert', async () => {
  const alert = alertAt(0) as AlertView
  await storeAlerts([{ ...alert, pheoc_code: 'North' }])
  await storeAlerts([{ ...alert, pheoc_code: null, status: 'ACKNOWLEDGED' }])
  const [stored] = await dbGetAll(STORES.ALERTS)
  expect(stored!.status).toBe('ACKNOWLEDGED')
  expect(isInUserScope(stored, { role_key: 'PHEOC_OFFICER', pheoc_code: 'North' })).toBe(true)
})

it('shows the chosen period, even while another one is still on its way', async () => {
  const list = open()
  let release = () => {}
  held = new Promise((resolve) => (release = resolve))
  list.period.value = 'all'
  await vi.waitFor(() => expect(asked.at(-1)!.get('date_from')).toBeNull())
  release()
  await settled(list)
  expect(list.alerts.value).toHaveLength(5)
  list.leave()
})

it.each([
  ['is a day and two hours behind', -26],
  ['is a day and two hours ahead', 26],
])(
  "asks for today's alerts on a phone whose clock %s, and shows those of the period",
  async (_what, ahead) => {
    vi.useFakeTimers({ toFake: ['Date'], now: START + ahead * 3_600_000 })
    const list = open()
    list.period.value = '7d'
    await settled(list)
    const today = new Date(START).toISOString().slice(0, 10)
    const { date_from, date_to } = Object.fromEntries(asked.at(-1)!)
    expect(date_from! < today && date_to! >= today).toBe(true)
    expect(list.alerts.value).toHaveLength(60)
    list.leave()
    vi.useRealTimers()
  },
)

it("shows the device's copies of the officer's own area while the server is away", async () => {
  await dbPutBatch(STORES.ALERTS, [
    { ...alertAt(0), status: 'CLOSED' },
    alertAt(1),
    { ...alertAt(2), district_code: 'Highmoor' },
    { ...alertAt(3), district_code: null, risk_level: 'CRITICAL' },
    { ...alertAt(4), created_at: hoursAgo(24 * 40) },
  ] as unknown as CaseAlert[])
  troubles = ['lost']
  const list = open()
  await settled(list)
  await vi.waitFor(() => expect(list.alerts.value.map(({ id }) => id)).toEqual([4, 2, 1]))
  expect(list.isReachable.value).toBe(false)
  list.leave()
})

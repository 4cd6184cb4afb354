// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createApp, shallowRef, type App } from 'vue'
import { dbDelete, dbGet, dbGetAll, dbPut } from '@/db/operations'
import type { PrimaryScreening, SecondaryCase } from '@/db/recordTypes'
import { isUpToDate } from '@/sync/recordState'
import { CASES, SCREENINGS } from './sources'
import { scopedList, useReportData, type ReportData, type ReportList } from './useReportData'

vi.mock('@ionic/vue', () => ({ onIonViewDidEnter: () => {}, onIonViewWillLeave: () => {} }))

const HERE = 'QL-A'
let app: App | undefined

const signIn = (user: object) =>
  sessionStorage.setItem(
    'AUTH_DATA',
    JSON.stringify({ id: 7, role_key: 'POE_ADMIN', poe_code: HERE, ...user }),
  )
const held = (client_uuid: string, fields: Partial<PrimaryScreening> = {}) =>
  dbPut('primary_screenings', {
    client_uuid,
    poe_code: HERE,
    captured_at: '2026-03-14 10:00:00',
    symptoms_present: 0,
    sync_status: 'UNSYNCED',
    ...fields,
  } as PrimaryScreening)

/** The server's register: a page holds 200, and whatever is not a list is its status. */
function serverLists(pages: (object[] | number)[]) {
  const asked: URL[] = []
  vi.stubGlobal('fetch', async (address: string) => {
    asked.push(new URL(address))
    const page = pages[Number(asked.at(-1)!.searchParams.get('page')) - 1] ?? []
    return typeof page === 'number'
      ? Response.json({ success: false }, { status: page })
      : Response.json({ success: true, data: { items: page } })
  })
  return asked
}
const items = (count: number, from = 0) =>
  Array.from({ length: count }, (_, at) => ({
    client_uuid: `s${from + at}`,
    id: 1 + from + at,
    poe_code: HERE,
    record_version: 3,
    captured_at: '2026-03-13T10:00:00Z',
  }))

function openScreen(list: ReportList): ReportData {
  let report!: ReportData
  app = createApp({
    setup() {
      report = useReportData([list], { logName: '[T]', period: () => '30d', lateText: 'late' })
      return () => null
    },
  })
  app.mount(document.createElement('div'))
  return report
}

/** The keys that a report's screen shows once its first load is through. */
async function shownKeys(): Promise<string[]> {
  const list = scopedList(SCREENINGS)
  const { loading } = openScreen(list)
  await vi.waitFor(() => expect(loading.value).toBe(false), 5000)
  return list.rows.value.map(({ uuid }) => uuid).sort()
}

beforeEach(async () => {
  vi.stubGlobal('SERVER_URL', 'https://server.example/api')
  for (const store of ['primary_screenings', 'secondary_screenings'] as const)
    for (const { client_uuid } of await dbGetAll(store)) await dbDelete(store, client_uuid)
  signIn({})
})
afterEach(() => {
  app?.unmount()
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

it("adds the server's records and keeps them for days without a network", async () => {
  await held('own')
  const asked = serverLists([items(200), items(50, 200)])
  expect(await shownKeys()).toHaveLength(251)
  expect(asked.map(({ searchParams }) => searchParams.get('page'))).toEqual(['1', '2'])
  expect(asked[0]!.searchParams.get('date_from')).toMatch(/^\d{4}-\d\d-\d\d$/)
  app!.unmount()

  vi.stubGlobal('fetch', async () => Promise.reject(new TypeError('no network')))
  expect(await shownKeys()).toHaveLength(251)
})

it('keeps the pages that came before one that fails', async () => {
  serverLists([items(200), 500])
  expect(await shownKeys()).toHaveLength(200)
})

it('stores a copy that is never sent back, and leaves what the device holds alone', async () => {
  await held('s0', { symptoms_present: 1 })
  const [known, unknown] = items(2)
  serverLists([
    [
      { ...known, symptoms_present: false },
      { ...unknown, symptoms_present: '0', referral_created: true },
      { id: 9 },
    ],
  ])
  expect(await shownKeys()).toEqual(['s0', 's1'])
  expect(await dbGet('primary_screenings', 's0')).toMatchObject({
    symptoms_present: 1,
    sync_status: 'UNSYNCED',
  })
  const stored = (await dbGet('primary_screenings', 's1'))!
  expect(stored).toMatchObject({
    server_id: 2,
    symptoms_present: 0,
    referral_created: 1,
    captured_at: '2026-03-13 10:00:00',
  })
  expect(isUpToDate(stored)).toBe(true)
})

it("marks a listed case as one whose details are still the server's", async () => {
  serverLists([[{ client_uuid: 'c1', id: 4, record_version: 2, risk_level: 'HIGH' }]])
  await CASES.pull({ id: 7 }, '2026-03-01')
  const stored = (await dbGet('secondary_screenings', 'c1')) as SecondaryCase
  expect(stored).toMatchObject({ is_partial: true, risk_level: 'HIGH' })
  expect(isUpToDate(stored)).toBe(true)
})

it.each([
  ['an officer sees the own point of entry', {}, ['here']],
  ['one without a point of entry sees all that the device has', { poe_code: null }, ['here', 'there']],
  ['the country sees everything', { role_key: 'NATIONAL_ADMIN' }, ['here', 'there']],
])('%s', async (_name, user, seen) => {
  await held('here')
  await held('there', { poe_code: 'QL-B' })
  serverLists([])
  signIn(user)
  expect(await shownKeys()).toEqual(seen)
})

it('waits twelve seconds for a server that does not answer, and no longer', async () => {
  vi.useFakeTimers()
  const warned = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const rows = shallowRef([])
  const source = { read: shallowRef(0), count: async () => 0, all: async () => [] }
  const list = { rows, source, readLocal: async () => {}, pull: () => new Promise<void>(() => {}) }
  const { ready, loading } = openScreen(list)
  await vi.advanceTimersByTimeAsync(11_900)
  expect([ready.value, loading.value]).toEqual([false, true])
  await vi.advanceTimersByTimeAsync(200)
  expect([ready.value, loading.value]).toEqual([true, false])
  expect(warned).toHaveBeenCalledWith('late')
})

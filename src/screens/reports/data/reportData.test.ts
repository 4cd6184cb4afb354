// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createApp, nextTick, ref, shallowRef, watch, type App } from 'vue'
import { areaOf } from '@/access/scope'
import { readSignedInUser } from '@/access/session'
import { DAY_MS, HOUR_MS } from '@/core/durations'
import { toRecordTime } from '@/core/recordTime'
import { dbDelete, dbGet, dbGetAll, dbPut } from '@/db/operations'
import type { PrimaryScreening, SecondaryCase } from '@/db/recordTypes'
import { hasUnsentWork } from '@/db/serverCopy'
import { takenKey } from '@/frames/register/serverChanges'
import { remarkText } from '../reportHead'
import { countScreenings } from '../figures/screeningFigures'
import { useFigures } from '../figures/useReportFigures'
import type { CaseRow, ScreeningRow } from './rows'
import { scopeTag } from './reportScope'
import { CASES, SCREENINGS } from './sources'
import { findSuspects } from './reportSuspects'
import { scopedList, useReportData, type ReportList, type ReportSource } from './useReportData'

vi.mock('@ionic/vue', () => ({ onIonViewDidEnter: () => {}, onIonViewWillLeave: () => {} }))

const HERE = 'QL-A'
let app: App | undefined
/** Each test is another officer: what a device knows of the server's records belongs to one. */
let officer = 100

const signIn = (user: object) =>
  sessionStorage.setItem(
    'AUTH_DATA',
    JSON.stringify({ id: officer, role_key: 'POE_ADMIN', poe_code: HERE, ...user }),
  )
const daysAgo = (days: number) => toRecordTime(new Date(Date.now() - days * DAY_MS))
const held = (client_uuid: string, fields: Partial<PrimaryScreening> = {}) =>
  dbPut('primary_screenings', {
    client_uuid,
    poe_code: HERE,
    captured_at: daysAgo(1),
    symptoms_present: 0,
    sync_status: 'UNSYNCED',
    ...fields,
  } as PrimaryScreening)
const items = (count: number, fields: object = {}) =>
  Array.from({ length: count }, (_, at) => ({
    client_uuid: `s${at}`,
    id: 1 + at,
    poe_code: HERE,
    record_version: 3,
    captured_at: daysAgo(2),
    updated_at: daysAgo(2 + at / 100),
    ...fields,
  }))

/** The server's registers, `size` to a page. `status` may refuse a page. */
function serverLists(
  records: (path: string) => (Record<string, unknown> & { updated_at?: string })[],
  status: (page: number, path: string) => number = () => 200,
  size = 200,
) {
  const asked: Record<string, string>[] = []
  vi.stubGlobal('fetch', async (address: string) => {
    const { searchParams, pathname } = new URL(address)
    const query = Object.fromEntries(searchParams)
    asked.push(query)
    const page = Number(query.page)
    if (status(page, pathname) !== 200) return Response.json({ success: false }, { status: 500 })
    const found = records(pathname).filter(
      ({ captured_at, opened_at, updated_at = '' }) =>
        (!query.date_from || String(captured_at ?? opened_at) >= query.date_from) &&
        (!query.date_to || String(captured_at ?? opened_at).slice(0, 10) <= query.date_to) &&
        (!query.updated_after || updated_at >= query.updated_after),
    )
    const data = {
      items: found.slice((page - 1) * size, page * size),
      total: found.length,
      pages: Math.max(1, Math.ceil(found.length / size)),
    }
    return Response.json({ success: true, data })
  })
  return asked
}

/** A report's screen, once its first load is through. */
async function openScreen<Row extends ScreeningRow | CaseRow>(
  source: ReportSource<Row>,
  ...others: ReportSource<CaseRow>[]
) {
  const list = scopedList(source)
  const period = ref('30d')
  let report!: ReturnType<typeof useReportData>
  app = createApp({
    setup() {
      report = useReportData([list, ...others.map(scopedList)], {
        logName: '[T]',
        period: () => period.value,
      })
      return () => null
    },
  })
  app.mount(document.createElement('div'))
  await vi.waitFor(() => expect(report.loading.value).toBe(false), 10_000)
  const remarks = () => report.missing.value.remarks.map(remarkText)
  return {
    report,
    period,
    remarks,
    rows: list.rows,
    shown: () => list.rows.value.map(({ uuid }) => uuid).sort(),
  }
}

beforeEach(async () => {
  vi.stubGlobal('SERVER_URL', 'https://server.example/api')
  for (const store of ['primary_screenings', 'secondary_screenings'] as const)
    for (const { client_uuid } of await dbGetAll(store)) await dbDelete(store, client_uuid)
  officer += 1
  signIn({})
})
afterEach(() => {
  app?.unmount()
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

it('fetches the whole period, however much it is, and keeps it for days without a network', async () => {
  await held('own')
  const asked = serverLists(() => items(1500))
  const screen = await openScreen(SCREENINGS)
  expect(screen.shown()).toHaveLength(1501)
  expect(screen.remarks()).toEqual([])
  expect(asked.map(({ page }) => page)).toEqual([...'12345678', '1'])
  app!.unmount()

  vi.stubGlobal('fetch', async () => Promise.reject(new TypeError('no network')))
  const offline = await openScreen(SCREENINGS)
  expect(offline.shown()).toHaveLength(1501)
  expect(offline.remarks()).toEqual([expect.stringMatching(/^Records from other devices as of /)])
})

it('says what is missing when the server gives up, and goes on from there', async () => {
  let isDown = true
  const there = items(700)
  const asked = serverLists(
    () => there,
    (page) => (isDown && page === 3 ? 500 : 200),
  )
  const { report, remarks, shown } = await openScreen(SCREENINGS)
  expect(shown()).toHaveLength(400)
  expect(remarks()).toEqual(['Not complete: the server has given 400 of 700 records.'])
  const counts: number[] = []
  watch(report.missing, () => counts.push(remarks().length))
  await report.loadReport()
  expect(new Set(counts)).toEqual(new Set([1]))

  // Whoever was screened meanwhile stands on the first page.
  const latest = { ...items(1)[0]!, client_uuid: 'new', captured_at: daysAgo(0), updated_at: daysAgo(0) }
  there.unshift(latest)
  isDown = false
  asked.length = 0
  expect(await report.whenWhole()).toBe(true)
  expect(asked.map(({ page }) => page)).toEqual(['1', '3', '4', '1'])
  expect(shown()).toHaveLength(701)
  expect(shown()).toContain('new')
  expect(remarks()).toEqual([])
})

it('counts what has come of all records until everything is there', async () => {
  let lastPage = 2
  serverLists(
    (path) => items(path.endsWith('/primary-records') ? 900 : 500),
    (page, path) => (page > lastPage && path.endsWith('/primary-records') ? 500 : 200),
    // Fewer than it is asked for.
    100,
  )
  const { report, remarks } = await openScreen(SCREENINGS, CASES)
  expect(remarks()).toEqual(['Not complete: the server has given 700 of 1,400 records.'])
  lastPage = 3
  await report.loadReport()
  expect(remarks()).toEqual(['Not complete: the server has given 800 of 1,400 records.'])
})

it('counts what has come of a report that an older build broke off', async () => {
  const broken = { query: { date_from: daysAgo(30) }, page: 3, total: 700, begun: daysAgo(0) }
  await dbPut('sync_batches', {
    client_batch_uuid: takenKey('primary_screenings', officer, areaOf(readSignedInUser())),
    since: null,
    mark: daysAgo(0),
    asOf: daysAgo(0),
    pulls: { '30d': broken },
  } as never)
  serverLists(
    () => items(700),
    (page) => (page === 3 ? 500 : 200),
  )
  const { remarks } = await openScreen(SCREENINGS)
  expect(remarks()).toEqual(['Not complete: the server has given 400 of 700 records.'])
})

it.each([
  [3, 1],
  [-3, 1],
  [3, 0],
])(
  'hears of a new traveller on a phone whose clock is %i hours ahead, after %i others',
  async (hours, others) => {
    const rows = items(others)
    serverLists(() => rows)
    const now = Date.now()
    vi.useFakeTimers({ toFake: ['Date'], now: now + hours * HOUR_MS })
    const { report, shown } = await openScreen(SCREENINGS)
    rows.unshift({ ...items(1)[0]!, client_uuid: 'new', updated_at: toRecordTime(new Date(now)) })
    await report.loadReport()
    expect(shown()).toEqual(['new', ...items(others).map(({ client_uuid }) => client_uuid)])
  },
)

it('reads and fetches a longer period when it is chosen, and the paper waits for it', async () => {
  await held('old', { captured_at: daysAgo(60) })
  const asked = serverLists(() => [
    ...items(1),
    ...items(1, { client_uuid: 'o1', captured_at: daysAgo(50), updated_at: daysAgo(50) }),
  ])
  const { report, period, shown } = await openScreen(SCREENINGS)
  expect(shown()).not.toContain('o1')
  period.value = '90d'
  await nextTick()
  expect(await report.whenWhole()).toBe(true)
  expect(shown()).toEqual(['o1', 'old', 's0'])
  expect(asked.at(-2)).toMatchObject({
    date_from: daysAgo(90).slice(0, 10),
    date_to: daysAgo(30).slice(0, 10),
  })
})

it('counts anew for the paper: since the morning some have become older than the period', async () => {
  await held('new')
  await held('old', { captured_at: toRecordTime(new Date(Date.now() - 7 * DAY_MS + HOUR_MS)) })
  vi.stubGlobal('navigator', { onLine: false })
  const { report, rows } = await openScreen(SCREENINGS)
  const filters = { period: '7d', poe: '' }
  const figures = useFigures(
    () => [report.today.value, rows.value],
    (countAll) => countAll(rows.value, countScreenings(filters)),
  )
  await figures.settled()
  expect(figures.value!.total).toBe(2)
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 2 * HOUR_MS })
  await report.whenWhole()
  await figures.settled()
  expect(figures.value!.total).toBe(1)
})

it('follows a case that another device closes; its own unsent work stays', async () => {
  const opened_at = daysAgo(3)
  const record = { poe_code: HERE, opened_at, case_status: 'OPEN', record_version: 1 }
  await dbPut('secondary_screenings', {
    ...record,
    client_uuid: 'own',
    sync_status: 'UNSYNCED',
  } as SecondaryCase)
  const there = {
    ...record,
    client_uuid: 'c1',
    id: 4,
    risk_level: null as string | null,
    updated_at: opened_at,
  }
  serverLists(() => [there, { ...there, client_uuid: 'own', id: 5, case_status: 'CLOSED' }])
  const { report, rows } = await openScreen(CASES)
  const statuses = () =>
    Object.fromEntries(
      (rows.value as readonly CaseRow[]).map(({ uuid, status, risk }) => [uuid, status + risk]),
    )
  expect(statuses()).toEqual({ own: 'OPEN', c1: 'OPEN' })

  Object.assign(there, {
    case_status: 'CLOSED',
    risk_level: 'CRITICAL',
    record_version: 2,
    updated_at: daysAgo(0),
    top_disease: { disease_code: 'cholera', confidence: 60 },
  })
  await report.loadReport()
  expect(statuses()).toEqual({ own: 'OPEN', c1: 'CLOSEDCRITICAL' })
  const stored = (await dbGet('secondary_screenings', 'c1'))!
  expect(stored.is_partial).toBe(true)
  expect(hasUnsentWork(stored)).toBe(false)
  expect(await findSuspects(rows.value as readonly CaseRow[], () => true)).toEqual(['cholera'])
})

it('has every case of the period, also one that was finished without a risk level', async () => {
  const cases = { open: 'OPEN', LOW: 'CLOSED', finished: 'DISPOSITIONED' }
  for (const [client_uuid, case_status] of Object.entries(cases))
    await dbPut('secondary_screenings', {
      client_uuid,
      case_status,
      poe_code: HERE,
      risk_level: client_uuid === 'LOW' ? 'LOW' : null,
      opened_at: daysAgo(3),
    } as SecondaryCase)
  serverLists(() => [])
  expect((await openScreen(CASES)).shown()).toEqual(['LOW', 'finished', 'open'])
})

it("knows the engine's first choice of this device's own cases", async () => {
  await dbPut('secondary_screenings', {
    client_uuid: 'own',
    poe_code: HERE,
    risk_level: 'HIGH',
    opened_at: daysAgo(3),
    sync_status: 'UNSYNCED',
  } as SecondaryCase)
  for (const [disease_code, rank_order] of [
    ['mpox', 2],
    ['measles', 1],
  ] as const)
    await dbPut('secondary_suspected_diseases', {
      client_uuid: disease_code,
      secondary_screening_id: 'own',
      disease_code,
      rank_order,
    } as never)
  serverLists(() => [])
  const { rows } = await openScreen(CASES)
  expect(await findSuspects(rows.value as readonly CaseRow[], () => true)).toEqual(['measles'])
})

it.each([
  ['an officer sees the own point of entry', {}, ['here']],
  ['one without a point of entry sees none', { poe_code: null }, []],
  [
    'a supervisor sees the district',
    { role_key: 'DISTRICT_SUPERVISOR', district_code: 'D1' },
    ['here', 'near'],
  ],
  [
    'the country sees everything',
    { role_key: 'NATIONAL_ADMIN', country_code: 'QL' },
    ['far', 'here', 'near'],
  ],
])('%s', async (_name, user, seen) => {
  await held('here', { country_code: 'QL', district_code: 'D1' })
  await held('near', { country_code: 'QL', district_code: 'D1', poe_code: 'QL-B' })
  await held('far', { country_code: 'QL', district_code: 'D2', poe_code: 'QL-C' })
  await held('hidden', { country_code: 'QL', district_code: 'D1', deleted_at: daysAgo(1) })
  serverLists(() => [])
  signIn(user)
  expect((await openScreen(SCREENINGS)).shown()).toEqual(seen)
})

it('has the figures of another district as soon as its supervisor is given it', async () => {
  await held('first', { district_code: 'D1' })
  const supervisor = { role_key: 'DISTRICT_SUPERVISOR', poe_code: null, district_code: 'D1' }
  signIn(supervisor)
  const asked = serverLists(() => items(1, { district_code: readSignedInUser().district_code }))
  const { report, shown } = await openScreen(SCREENINGS)
  expect(shown()).toEqual(['first', 's0'])

  signIn({ ...supervisor, district_code: 'D2' })
  asked.length = 0
  await report.loadReport()
  expect(asked[0]).toHaveProperty('date_from')
  expect(shown()).toEqual(['s0'])
  expect(scopeTag('')).toBe('DISTRICT · D2')
})

it('waits twelve seconds for a server that does not answer, and no longer', async () => {
  vi.useFakeTimers()
  const warned = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const list: ReportList = {
    rows: shallowRef([]),
    fetching: shallowRef(null),
    readSince: async () => {},
    source: {
      readSince: async () => [],
      stateOf: async () => ({ isWhole: false, pulls: [], asOf: null }),
      fetchRest: () => new Promise<never>(() => {}),
    },
  }
  let report!: ReturnType<typeof useReportData>
  app = createApp({
    setup() {
      report = useReportData([list], { logName: '[T]', period: () => '30d', lateText: 'late' })
      return () => null
    },
  })
  app.mount(document.createElement('div'))
  await vi.advanceTimersByTimeAsync(11_900)
  expect([report.ready.value, report.loading.value]).toEqual([false, true])
  await vi.advanceTimersByTimeAsync(200)
  expect([report.ready.value, report.loading.value]).toEqual([true, false])
  expect(warned).toHaveBeenCalledWith('late')
})

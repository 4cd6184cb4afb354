import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { startServer, type RunningServer } from '@server/app'
import { issuePass, selfScreeningsOf } from '@server/domain/selfScreenings'
import type { SelfScreeningSummary } from '@/db/selfScreeningRecord'
import { createScreeningDetail } from '../detail/screeningDetail'
import { computeLocalKpis, filterSummaries, NO_FILTER } from './listRules'
import { createScreeningList } from './screeningList'

const HERE = 'QL-ORVANECI-001'
const dataDir = mkdtempSync(join(tmpdir(), 'lists-'))
let server: RunningServer
let signedIn: object

beforeAll(async () => {
  server = await startServer({ dataDir, testControls: true })
  vi.stubGlobal('SERVER_URL', `${server.address}/api`)
  vi.stubGlobal('sessionStorage', { getItem: () => JSON.stringify(signedIn) })
  // The three at high risk are the oldest: they lie on the last page.
  for (let at = 0; at < 120; at += 1) {
    const isOld = at < 3
    const declared = { full_name: `Traveller ${at}`, risk_band: isOld ? 'HIGH' : 'LOW' }
    const issued = issuePass(server.database, HERE, declared)
    const created_at = isOld ? '2026-03-01 08:00:00' : issued.created_at
    server.database.write(selfScreeningsOf(server.database).change({ ...issued, created_at }))
  }
})
afterAll(async () => {
  await server.close()
  rmSync(dataDir, { recursive: true })
})
beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  signedIn = { id: 5, role_key: 'POE_PRIMARY', poe_code: HERE }
  server.controls!.reset()
})

test('a page that failed to load is asked for again', async () => {
  const { list, rows, figures, reload, loadMore } = createScreeningList()
  await reload()
  expect([rows.value.length, list.hasMore, figures.value.total]).toEqual([50, true, 120])
  server.controls!.disturb({ path: '/self-screenings', status: 403 })
  await loadMore()
  expect([rows.value.length, list.isReachable]).toEqual([50, false])
  await loadMore()
  await loadMore()
  expect([rows.value.length, list.hasMore, list.isReachable]).toEqual([120, false, true])
})

test('a filter finds those that are not here yet, and lets the others come back', async () => {
  const { list, filter, rows, reload, loadMore, followFilter } = createScreeningList()
  await reload()
  filter.risk = 'HIGH'
  expect(rows.value).toEqual([])
  await followFilter()
  expect(rows.value).toHaveLength(3)
  filter.risk = null
  await followFilter()
  expect(rows.value).toHaveLength(50)
  await loadMore()
  await loadMore()
  server.controls!.reset()
  filter.risk = 'HIGH'
  await followFilter()
  expect([rows.value.length, list.hasMore, server.controls!.requests()]).toEqual([3, false, []])
})

test('a filter finds what the device keeps while the server is silent, and the next one asks again', async () => {
  const { list, filter, rows, isToAsk, reload, followFilter } = createScreeningList()
  await reload()
  filter.risk = 'HIGH'
  expect([rows.value.length, isToAsk.value]).toEqual([0, true])
  await followFilter()
  expect([rows.value.length, isToAsk.value]).toEqual([3, false])
  server.controls!.disturb({ path: '/self-screenings', drop: 'before', times: 2 })
  filter.risk = null
  await followFilter()
  // What was found stands among the others again.
  expect(rows.value.slice(-3).map(({ risk_band }) => risk_band)).toEqual(['HIGH', 'HIGH', 'HIGH'])
  filter.risk = 'LOW'
  await followFilter()
  expect([rows.value.length >= 50, list.isReachable]).toEqual([true, false])
  filter.risk = 'MEDIUM'
  await followFilter()
  expect([rows.value.length, list.isReachable]).toEqual([0, true])
})

test('what the officer has decided is listed although the list cannot be loaded again', async () => {
  const { rows, reload, loadPage } = createScreeningList()
  await reload()
  const { public_ref } = rows.value[0]!
  let listed: Promise<void>
  const changed = () => void (listed = loadPage())
  const { open, act } = createScreeningDetail({ ask: async () => true, tell: () => {}, changed })
  await open(public_ref)
  server.controls!.disturb({ path: '/self-screenings', method: 'GET', status: 503, times: 2 })
  await act('use')
  await listed!
  expect(rows.value.find((row) => row.public_ref === public_ref)).toMatchObject({ pass_status: 'USED' })
})

test('without a server the device shows what it keeps, to its own officer only', async () => {
  const { list, rows, figures, reload } = createScreeningList()
  await reload()
  const listed = rows.value.map(({ public_ref }) => public_ref)
  server.controls!.disturb({ path: '/self-screenings', drop: 'before', times: 3 })
  await reload()
  expect([list.isReachable, list.hasMore]).toEqual([false, false])
  expect(rows.value.slice(0, 50).map(({ public_ref }) => public_ref)).toEqual(listed)
  expect(figures.value.total).toBe(120)

  signedIn = { id: 8, role_key: 'SCREENER', poe_code: 'QL-AMBREL-001' }
  await reload()
  expect([rows.value, figures.value.total]).toEqual([[], 0])
})

const row = (fields: object) => ({ public_ref: 'SS-1', ...fields }) as SelfScreeningSummary

test('figures and filters work on the rows at hand', () => {
  vi.useFakeTimers({ now: new Date('2026-03-10T12:00:00Z') })
  const rows = ['2026-03-08', '2026-03-10', '2026-03-16', '2026-03-18'].map((expected_arrival_date) =>
    row({ expected_arrival_date, risk_band: 'high', is_flagged: 1, pass_status: 'used' }),
  )
  const figures = computeLocalKpis([...rows, row({ name: 'Ada Merrow', suspected_name: 'Cholera' })])
  vi.useRealTimers()
  expect(figures).toMatchObject({ total: 5, flagged: 4, flag_rate: 80, high: 4, arriving_soon: 2, used: 4 })

  const found = (filter: object) =>
    filterSummaries([row({ name: 'Ada Merrow', suspected_name: 'Cholera', reason_labels: ['Vomiting'] })], {
      ...NO_FILTER,
      ...filter,
    }).length
  expect(
    [{ search: ' CHOL ' }, { suspected: true }, { search: 'vomiting' }, { flagged: true }].map(found),
  ).toEqual([1, 1, 0, 0])
})

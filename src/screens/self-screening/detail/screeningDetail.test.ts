import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { startServer, type RunningServer } from '@server/app'
import { findSelfScreening, issuePass } from '@server/domain/selfScreenings'
import { readCachedSummary } from '../summaries'
import { createScreeningDetail } from './screeningDetail'

const HERE = 'QL-ORVANECI-001'
const dataDir = mkdtempSync(join(tmpdir(), 'details-'))
let server: RunningServer

beforeAll(async () => {
  server = await startServer({ dataDir, testControls: true })
  vi.stubGlobal('SERVER_URL', `${server.address}/api`)
  const officer = { id: 5, role_key: 'POE_PRIMARY', poe_code: HERE, full_name: 'Priya Lorne' }
  vi.stubGlobal('sessionStorage', { getItem: () => JSON.stringify(officer) })
})
afterAll(async () => {
  await server.close()
  rmSync(dataDir, { recursive: true })
})
beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  server.controls!.reset()
})

function newDetail() {
  const told: string[] = []
  const changed = vi.fn()
  return {
    ...createScreeningDetail({ ask: async () => true, tell: (text) => told.push(text), changed }),
    told,
    changed,
  }
}
const issue = (full_name: string, poe = HERE) =>
  issuePass(server.database, poe, { full_name, is_flagged: true, risk_band: 'HIGH', symptoms: ['fever'] })
    .public_ref

test('an answer that comes late is not shown under the next traveller', async () => {
  const { detail, open } = newDetail()
  const [slow, fast] = [issue('Ada Merrow'), issue('Tobias Venn')]
  server.controls!.disturb({ path: slow, delayMs: 100 })
  await Promise.all([open(slow), open(fast)])
  expect(detail).toMatchObject({ reference: fast, isLoading: false, record: { full_name: 'Tobias Venn' } })
})

test('a decision is kept and shown although the record cannot be loaded again', async () => {
  const { detail, open, act, told, changed } = newDetail()
  const reference = issue('Ada Merrow')
  await open(reference)
  server.controls!.disturb({ path: reference, method: 'GET', status: 500, times: 2 })
  expect(await act('use')).toBeNull()
  expect(await act('close', 'Seen by the doctor')).toBeNull()
  expect(told).toEqual(['Pass cleared (USED)', 'Alert closed'])
  expect(changed).toHaveBeenCalledTimes(2)
  expect(detail).toMatchObject({ record: { pass_status: 'USED', symptoms: ['fever'] } })
  expect(detail.notice).toMatch(/^Not updated/)
  expect(await readCachedSummary(reference)).toMatchObject({ pass_status: 'USED', has_alert: 0 })

  server.controls!.disturb({ path: reference, drop: 'before' })
  await open(reference)
  expect(detail).toMatchObject({ record: { full_name: 'Ada Merrow', _partial: true } })
  expect(detail.notice).toBe('Showing cached summary — reconnect for full record.')
})

test('what failed is told in the server’s words, else with its number, and changes nothing', async () => {
  const { detail, open, act, told } = newDetail()
  const reference = issue('Ada Merrow')
  await open(reference)
  server.controls!.disturb({ path: '/alert', status: 409, body: { success: false } })
  expect(await act('acknowledge')).toBe('Action failed (409).')
  server.controls!.disturb({ path: '/alert', status: 422 })
  expect(await act('close', 'x')).toBe('Refused by a test')
  server.controls!.disturb({ path: reference, drop: 'before', times: 2 })
  expect(await act('acknowledge')).toBe('Network error — try again when online.')
  expect([told, detail.record?.alert?.status]).toEqual([[], 'OPEN'])
  expect(findSelfScreening(server.database, reference)!.alert!.status).toBe('OPEN')
})

test('a traveller of another port is not there', async () => {
  const { detail, open } = newDetail()
  await open(issue('Li Wen', 'QL-AMBREL-001'))
  expect([detail.record, detail.notice]).toEqual([null, 'Record not found.'])
})

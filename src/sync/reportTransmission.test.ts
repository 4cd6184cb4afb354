import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { startServer, type RunningServer } from '@server/app'
import { aggregatedOf } from '@server/resources/aggregated'
import type { AggregatedSubmission } from '@/db/aggregatedRecords'
import { makeRecordEnvelope } from '@/db/envelope'
import { dbGet, dbPut } from '@/db/operations'
import { sendWaitingReports, transmitReport } from './reportTransmission'

const officer = { id: 7, role_key: 'POE_DATA_OFFICER', country_code: 'QL', poe_code: 'QL-ORVANECI-001' }
let signedIn: object | null
const dataDir = mkdtempSync(join(tmpdir(), 'reports-'))
let server: RunningServer

beforeAll(async () => {
  server = await startServer({ dataDir, testControls: true })
  vi.stubGlobal('SERVER_URL', `${server.address}/api`)
  vi.stubGlobal('sessionStorage', { getItem: () => JSON.stringify(signedIn) })
})
afterAll(async () => {
  await server.close()
  rmSync(dataDir, { recursive: true })
})
beforeEach(() => {
  signedIn = officer
  server.controls!.reset()
})

async function saved(fields: object = {}): Promise<AggregatedSubmission> {
  const report = makeRecordEnvelope(officer, {
    period_start: '2026-03-01 00:00:00',
    period_end: '2026-03-07 23:59:59',
    total_screened: 12,
    ...fields,
  }) as unknown as AggregatedSubmission
  await dbPut('aggregated_submissions', report)
  return report
}
const statusOf = async ({ client_uuid }: AggregatedSubmission) =>
  (await dbGet('aggregated_submissions', client_uuid))?.sync_status
const arrived = ({ client_uuid }: AggregatedSubmission) =>
  aggregatedOf(server.database).where('client_uuid', client_uuid)
const sent = () => server.controls!.requests('/aggregated').length

it('sends a report again when the answer was lost, and the server has it once', async () => {
  const report = await saved()
  server.controls!.disturb({ path: '/aggregated', drop: 'after' })
  await sendWaitingReports()
  expect(await statusOf(report)).toBe('UNSYNCED')
  await sendWaitingReports()
  expect(sent()).toBe(1) // A failure is not repeated with every heartbeat.
  await sendWaitingReports({ atOnce: true })
  expect(await statusOf(report)).toBe('SYNCED')
  expect(arrived(report)).toHaveLength(1)
})

it('leaves a report alone that its form is sending', async () => {
  const report = await saved()
  await Promise.all([transmitReport(report.client_uuid), sendWaitingReports({ atOnce: true })])
  expect(await statusOf(report)).toBe('SYNCED')
  expect(sent()).toBe(1)
})

it('sends nothing while nobody of its country is signed in', async () => {
  const report = await saved()
  for (const somebody of [null, { ...officer, country_code: 'QT' }]) {
    signedIn = somebody
    await sendWaitingReports({ atOnce: true })
  }
  expect(sent()).toBe(0)
  signedIn = officer
  await sendWaitingReports()
  expect(arrived(report)).toMatchObject([{ total_screened: 12, poe_code: expect.any(String) }])
})

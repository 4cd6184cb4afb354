// @vitest-environment node
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import { dbGet, dbGetByIndex, dbPut } from '@/db/operations'
import type { PrimaryScreening } from '@/db/recordTypes'
import { STORES } from '@/db/schema'
import { captureScreening, voidScreening, type CaptureValues } from '@/records/primaryScreening'
import { isUpToDate } from '@/sync/recordState'
import { flushAll } from '@/sync/engine'
import { pushPrimary } from '@/sync/stores/pushScreening'
import { startServer, type RunningServer } from '@server/app'
import { createUploads } from './uploads'

let signedIn: object
const officer = { id: 1, role_key: 'POE_PRIMARY', poe_code: 'QL-A-001', country_code: 'QL' }
const traveller: CaptureValues = {
  direction: 'ENTRY',
  gender: 'FEMALE',
  temperature: '',
  symptomsPresent: false,
  name: '',
  signs: [],
}
const symptomatic = { ...traveller, symptomsPresent: true, name: 'Jane Doe' }

let server: RunningServer
const problem = vi.fn()
const referralUploaded = vi.fn()
const uploads = createUploads({ problem, referralUploaded })

const stored = (clientUuid: string) => dbGet(STORES.PRIMARY_SCREENINGS, clientUuid)
const posts = () => server.controls!.requests('/primary-screenings', 'POST').length

beforeAll(async () => {
  server = await startServer({ dataDir: mkdtempSync(join(tmpdir(), 'capture-')), testControls: true })
  globalThis.SERVER_URL = `${server.address}/api`
  vi.stubGlobal('navigator', { onLine: true, userAgent: '' })
  vi.stubGlobal('sessionStorage', { getItem: () => JSON.stringify(signedIn) })
})
afterAll(async () => {
  uploads.stop()
  await server.close()
})
beforeEach(() => {
  signedIn = officer
  server.controls!.reset()
  problem.mockClear()
  vi.spyOn(console, 'log').mockImplementation(() => {})
})

describe('after a save', () => {
  it('a cleared traveller reaches the server once', async () => {
    const { client_uuid } = (await captureScreening(officer, traveller)).screening
    await Promise.all([uploads.uploadPrimaryNow(client_uuid), uploads.uploadPrimaryNow(client_uuid)])
    await uploads.uploadPrimaryNow(client_uuid)
    expect(posts()).toBe(1)
    expect(await stored(client_uuid)).toMatchObject({
      id: expect.any(Number),
      sync_status: 'SYNCED',
      sync_attempt_count: 1,
      record_version: 2,
      last_synced_record_version: 2,
    })
  })

  it('the sync engine, coming upon it while the server is slow, sends it no second time', async () => {
    const { client_uuid } = (await captureScreening(officer, traveller)).screening
    server.controls!.disturb({ path: '/primary-screenings', delayMs: 400 })
    const sending = uploads.uploadPrimaryNow(client_uuid)
    await vi.waitFor(() => expect(posts()).toBe(1))
    await pushPrimary((await stored(client_uuid))!)
    await sending
    expect(posts()).toBe(1)
    expect(isUpToDate((await stored(client_uuid))!)).toBe(true)
  })

  it('a symptomatic one brings back the id of the referral', async () => {
    const { screening, referral } = await captureScreening(officer, symptomatic)
    await uploads.uploadReferralNow(screening.client_uuid)
    expect(await stored(screening.client_uuid)).toMatchObject({ sync_status: 'SYNCED' })
    expect(await dbGet(STORES.NOTIFICATIONS, referral!.client_uuid)).toMatchObject({
      id: expect.any(Number),
      sync_status: 'SYNCED',
      record_version: 2,
    })
    expect(referralUploaded).toHaveBeenCalledWith(screening.client_uuid)
  })
})

it.each([
  ['busy', { status: 503 }, 'UNSYNCED', 'Refused by a test', undefined],
  ['gone', { drop: 'before' as const }, 'UNSYNCED', 'Network error', undefined],
  [
    'not content',
    { status: 422, body: { success: false, message: 'No gender' } },
    'FAILED',
    'No gender',
    'Server rejected record: No gender',
  ],
  [
    "an airport's log-in page",
    { status: 200, body: '<h1>Welcome</h1>' },
    'UNSYNCED',
    'Unreadable answer (HTTP 200)',
    undefined,
  ],
])('a server that is %s costs no record', async (_name, disturbance, sync_status, last_sync_error, told) => {
  const { client_uuid } = (await captureScreening(officer, traveller)).screening
  server.controls!.disturb({ path: '/primary-screenings', ...disturbance })
  await uploads.uploadPrimaryNow(client_uuid)
  expect(await stored(client_uuid)).toMatchObject({ sync_status, last_sync_error, record_version: 3 })
  expect(problem.mock.calls[0]?.[0]).toBe(told)
})

it('shares a backlog with the sync engine, and neither sends what the other has sent', async () => {
  for (let count = 0; count < 30; count += 1) await captureScreening(officer, traveller)
  await Promise.all([uploads.manualSync(), flushAll()])
  const sent = server
    .controls!.requests('/primary-screenings', 'POST')
    .map(({ body }) => (body as PrimaryScreening).client_uuid)
  expect(sent.length).toBeGreaterThanOrEqual(30)
  expect(new Set(sent).size).toBe(sent.length)
  expect(await dbGetByIndex(STORES.PRIMARY_SCREENINGS, 'sync_status', 'UNSYNCED')).toEqual([])
})

it('sends again what waits, and a lost answer makes no second traveller', async () => {
  const { screening, referral } = await captureScreening(officer, symptomatic)
  server.controls!.disturb({ path: '/primary-screenings', drop: 'after' })
  await uploads.uploadReferralNow(screening.client_uuid)
  expect(await stored(screening.client_uuid)).toMatchObject({ sync_status: 'UNSYNCED' })

  await uploads.manualSync()
  const { id } = (await stored(screening.client_uuid))!
  const onServer = [...server.database.table<{ id: number; client_uuid: string }>('screenings').all()]
  expect(onServer.filter(({ client_uuid }) => client_uuid === screening.client_uuid)).toMatchObject([{ id }])
  expect((await dbGet(STORES.NOTIFICATIONS, referral!.client_uuid))?.sync_status).toBe('SYNCED')
  expect(await dbGetByIndex(STORES.PRIMARY_SCREENINGS, 'sync_status', 'UNSYNCED')).toEqual([])
})

it('carries a void that was made while the screening was on its way', async () => {
  const { client_uuid } = (await captureScreening(officer, symptomatic)).screening
  server.controls!.disturb({ path: '/primary-screenings', delayMs: 80 })
  const sending = uploads.uploadReferralNow(client_uuid)
  await vi.waitFor(() => expect(posts()).toBe(1))
  await voidScreening(client_uuid, 'Entered twice by mistake')
  await sending
  expect(await stored(client_uuid)).toMatchObject({ record_status: 'VOIDED', sync_status: 'SYNCED' })
  const onServer = [...server.database.table<{ id: number; client_uuid: string }>('screenings').all()]
  expect(onServer.find((each) => each.client_uuid === client_uuid)).toMatchObject({ record_status: 'VOIDED' })
})

it('sends a void in the name of who made it, whoever holds the phone by then', async () => {
  const { client_uuid } = (await captureScreening(officer, symptomatic)).screening
  await voidScreening(client_uuid, 'Entered twice by mistake')
  signedIn = { ...officer, id: 8 }
  await uploads.uploadReferralNow(client_uuid)
  expect(server.controls!.requests('/void')).toMatchObject([{ body: { user_id: officer.id } }])
})

it("a void brings the referral's id too, where the upload's answer was missed", async () => {
  const { screening, referral } = await captureScreening(officer, symptomatic)
  server.controls!.disturb({ path: '/primary-screenings', drop: 'after' })
  await uploads.uploadReferralNow(screening.client_uuid)
  const onServer = [...server.database.table<{ id: number; client_uuid: string }>('screenings').all()]
  const id = onServer.find(({ client_uuid }) => client_uuid === screening.client_uuid)!.id
  await dbPut(STORES.PRIMARY_SCREENINGS, { ...(await stored(screening.client_uuid))!, id })
  await voidScreening(screening.client_uuid, 'Entered twice by mistake')
  await uploads.manualSync()
  expect(await dbGet(STORES.NOTIFICATIONS, referral!.client_uuid)).toMatchObject({
    id: expect.any(Number),
    status: 'CLOSED',
    sync_status: 'SYNCED',
  })
})

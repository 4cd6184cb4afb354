import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import { startServer, type RunningServer } from '@server/app'
import { screeningsOf } from '@server/domain/screenings'
import { aggregatedOf } from '@server/resources/aggregated'
import type { AggregatedSubmission } from '@/db/aggregatedRecords'
import { makeRecordEnvelope } from '@/db/envelope'
import { dbDelete, dbGet, dbGetAll, dbPut } from '@/db/operations'
import type { StoredPoeContact } from '@/db/poeContactRecord'
import type { StoredFollowup } from '@/db/alertTypes'
import type { CaseAlert, SecondaryCase } from '@/db/recordTypes'
import { STORE_KEY_PATHS, STORE_NAMES } from '@/db/schema'
import { saveCase } from '@/records/caseSave'
import { captureScreening, voidScreening } from '@/records/primaryScreening'
import { flushAll, getPendingCounts } from '../engine'
import { syncAggregated, syncSecondary } from './pushes'
import { readLastSync, retryAllFailed, retryRecord, syncNow, syncStore } from './runs'
import { loadStats } from './statistics'

const officer = { id: 6, role_key: 'POE_SECONDARY', country_code: 'QL', poe_code: 'QL-ORVANECI-001' }
let signedIn: object = officer
const dataDir = mkdtempSync(join(tmpdir(), 'manual-'))
let server: RunningServer
const requests = (path: string) => server.controls!.requests(path)

beforeAll(async () => {
  server = await startServer({ dataDir, testControls: true })
  const kept = new Map<string, string>()
  vi.stubGlobal('SERVER_URL', `${server.address}/api`)
  vi.stubGlobal('sessionStorage', { getItem: () => JSON.stringify(signedIn) })
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, text: string) => kept.set(key, text),
  })
  vi.stubGlobal('__SYNC_VERBOSE__', false)
})
afterAll(async () => {
  await server.close()
  rmSync(dataDir, { recursive: true })
})
beforeEach(async () => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  signedIn = officer
  server.controls!.reset()
  for (const store of STORE_NAMES)
    for (const record of await dbGetAll(store))
      await dbDelete(store, (record as Record<string, IDBValidKey>)[STORE_KEY_PATHS[store]]!)
})

const capture = async (symptomsPresent = false) =>
  captureScreening(officer, {
    direction: 'ENTRY',
    gender: 'FEMALE',
    temperature: '38.7',
    symptomsPresent,
    name: 'Jane Doe',
    signs: ['cough'],
  })

/** A case that the server has opened, with its number, and that was edited since. */
async function openedCase(): Promise<string> {
  const { screening, referral } = await capture(true)
  const record = makeRecordEnvelope(officer, {
    primary_screening_id: screening.client_uuid,
    notification_id: referral!.client_uuid,
    opened_by_user_id: officer.id,
    case_status: 'OPEN',
  }) as SecondaryCase
  await dbPut('secondary_screenings', record)
  await flushAll()
  await saveCase({ held: record, fields: { traveler_full_name: 'Jane Doe' } })
  server.controls!.reset()
  return record.client_uuid
}

async function report(fields: object = {}): Promise<AggregatedSubmission> {
  const record = makeRecordEnvelope(officer, {
    period_start: '2026-03-01 00:00:00',
    period_end: '2026-03-07 23:59:59',
    total_screened: 12,
    ...fields,
  }) as unknown as AggregatedSubmission
  await dbPut('aggregated_submissions', record)
  return record
}
const reportNow = (record: AggregatedSubmission) => dbGet('aggregated_submissions', record.client_uuid)

describe('the figures', () => {
  it('count what the officer answers for, by its state', async () => {
    for (const fields of [
      { sync_status: 'SYNCED' },
      { sync_status: 'SYNCED', poe_code: null },
      { sync_status: 'UNSYNCED', poe_code: '' },
      { sync_status: 'FAILED', updated_at: '2026-03-01 10:00:00', last_sync_error: 'older' },
      { sync_status: 'FAILED', updated_at: '2026-03-02 10:00:00', last_sync_error: 'newer' },
      { sync_status: 'DRAFT' },
      { sync_status: 'SYNCED', poe_code: 'QL-ZENITH-009' },
      { sync_status: 'FAILED', poe_code: 'AA-FIRST-001' },
    ])
      await report(fields)
    const stats = (await loadStats())!
    expect(stats.rows.find(({ store }) => store.key === 'aggregated_submissions')).toMatchObject({
      synced: 2,
      pending: 1,
      failed: 2,
      quarantined: 0,
      total: 5,
    })
    expect(stats.failed.map(({ record }) => record.last_sync_error)).toEqual(['newer', 'older'])

    signedIn = { id: 1, country_code: 'QL' }
    expect(await loadStats()).toBeNull()
  })

  it('cost nothing while no record has changed', async () => {
    await report()
    const transactions = vi.spyOn(IDBDatabase.prototype, 'transaction')
    await loadStats()
    expect(transactions).toHaveBeenCalled()
    transactions.mockClear()
    await loadStats()
    expect(transactions).not.toHaveBeenCalled()
  })
})

describe('a run over everything', () => {
  it('sends parents first and hands their numbers on', async () => {
    const caseUuid = await openedCase()
    const { screening, referral } = await capture(true)
    const voided = await capture()
    await voidScreening(voided.screening.client_uuid, 'Entered twice by mistake')
    const incomplete = await capture()
    await dbPut('primary_screenings', { ...incomplete.screening, gender: '' as 'MALE' })
    const alert = makeRecordEnvelope(officer, {
      secondary_screening_id: caseUuid,
      alert_code: 'VHF',
      risk_level: 'CRITICAL',
      routed_to_level: 'NATIONAL',
      ihr_tier: 'TIER_1',
    }) as CaseAlert
    await dbPut('alerts', alert)
    await dbPut('alert_followups', {
      ...makeRecordEnvelope(officer, { sync_status: 'FAILED', last_sync_error: 'Awaiting parent alert' }),
      alert_client_uuid: alert.client_uuid,
      action_code: 'CALL',
      action_label: 'Call the district',
    } as unknown as StoredFollowup)
    signedIn = { ...officer, id: 4 } // manages the contacts of the airport
    await dbPut('poe_notification_contacts', {
      ...makeRecordEnvelope(officer),
      full_name: 'Mara Lind',
      level: 'POE',
      phone: '123',
    } as unknown as StoredPoeContact)
    await report({ poe_code: 'QL-ZENITH-009' })

    const labels = new Set<string>()
    const outcome = await syncNow(({ label }) => labels.add(label))
    expect(outcome).toEqual({
      level: 'warn',
      title: '6 uploaded · 1 failed',
      desc: 'First error: Pre-flight validation failed',
    })
    expect([...labels]).toEqual([
      'Primary Screenings',
      'Secondary Cases',
      'IHR Alerts',
      'Alert Follow-ups',
      'POE Contacts',
    ])
    expect(readLastSync()).toMatch(/^\d{4}-/)

    const held = (uuid: string) => screeningsOf(server.database).where('client_uuid', uuid)[0]
    expect(held(screening.client_uuid)).toMatchObject({ quick_symptoms_json: screening.quick_symptoms_json })
    expect(held(voided.screening.client_uuid)).toMatchObject({ record_status: 'VOIDED' })
    expect(await dbGet('notifications', referral!.client_uuid)).toMatchObject({ sync_status: 'SYNCED' })
    const { id } = (await dbGet('alerts', alert.client_uuid))!
    expect(requests(`/alerts/${id}/followups`)).toHaveLength(1)
    expect(requests('/alerts')[0]?.body).toMatchObject({ ihr_tier: 'TIER_1' })
    // Somebody else pressed the button.
    expect(requests('/sync')[0]?.body).toMatchObject({ user_id: officer.id })
    expect(requests('/aggregated')).toEqual([])
    expect(await dbGet('primary_screenings', incomplete.screening.client_uuid)).toMatchObject({
      sync_status: 'UNSYNCED',
      sync_attempt_count: 0,
      last_sync_error: 'Pre-flight: required fields missing',
    })
    // What was sent here is at rest for the engine too.
    expect((await getPendingCounts()).map(({ pending }) => pending)).toEqual([1, 0, 0, 0, 0])
  })

  it('keeps an alert until the server knows its case', async () => {
    const alert = makeRecordEnvelope(officer, {
      secondary_screening_id: 'not-sent-yet',
      alert_code: 'VHF',
      risk_level: 'HIGH',
      routed_to_level: 'DISTRICT',
    }) as CaseAlert
    await dbPut('alerts', alert)
    expect(await syncStore('alerts')).toEqual({ level: 'warn', title: 'IHR Alerts: 0 OK · 1 failed' })
    expect((await dbGet('alerts', alert.client_uuid))?.last_sync_error).toBe(
      'Waiting for linked secondary case to sync first',
    )
  })

  it('has nothing to do when all is uploaded', async () => {
    await report({ sync_status: 'SYNCED' })
    expect(await syncNow()).toMatchObject({ level: 'ok', title: 'Nothing to sync' })
  })
})

describe('an upload', () => {
  it('of a case whose opener the server no longer takes goes out in the name of whoever asks for it', async () => {
    const caseUuid = await openedCase()
    const refusal = { success: false, message: 'No active account has this user id.' }
    server.controls!.disturb({ path: '/sync', status: 401, body: refusal })
    expect(await syncSecondary({ client_uuid: caseUuid }, { ...officer, id: 4 })).toBe(true)
    expect(requests('/sync').map(({ body }) => body)).toMatchObject([{ user_id: officer.id }, { user_id: 4 }])
  })

  it.each([
    [{ status: 422, body: { success: false, message: 'No such template' } }, 'No such template'],
    [{ status: 503, body: {} }, 'HTTP 503'],
    [{ status: 200, body: { success: false, message: 'Not now' } }, 'Not now'],
    [{ status: 200, body: '<title>Airport Wi-Fi: please log in</title>' }, 'Unreadable answer (HTTP 200)'],
    [{ drop: 'before' as const }, 'Network error'],
  ])('that meets %j is to be sent again', async (trouble, error) => {
    server.controls!.disturb({ path: '/aggregated', ...trouble })
    const record = await report({ sync_status: 'FAILED', sync_attempt_count: 2 })
    expect(await syncAggregated(record, officer)).toEqual({ error })
    expect(await reportNow(record)).toMatchObject({
      sync_status: 'UNSYNCED',
      sync_attempt_count: 3,
      last_sync_error: error,
    })
    expect(await syncAggregated(record, officer)).toBe(true)
    expect(aggregatedOf(server.database).where('client_uuid', record.client_uuid)).toHaveLength(1)
  })

  it('of a voided screening is not done while the server has not said which record to void', async () => {
    const { screening } = await capture()
    await voidScreening(screening.client_uuid, 'Entered twice by mistake')
    server.controls!.disturb({ path: '/primary-screenings', body: { success: true } })
    expect(await syncNow()).toMatchObject({ level: 'err', title: 'Sync failed' })
    expect(await syncNow()).toMatchObject({ level: 'ok' })
    expect(screeningsOf(server.database).where('client_uuid', screening.client_uuid)).toMatchObject([
      { record_status: 'VOIDED' },
    ])
  })

  it('loses nothing that changes while it is under way', async () => {
    server.controls!.disturb({ path: '/aggregated', delayMs: 60 })
    const record = await report()
    const upload = syncAggregated(record, officer)
    await vi.waitFor(() => expect(requests('/aggregated')).toHaveLength(1))
    const underWay = (await reportNow(record))!
    await dbPut('aggregated_submissions', {
      ...underWay,
      notes: 'Corrected',
      record_version: underWay.record_version! + 1,
    })
    expect(await upload).toBe(true)
    expect(await reportNow(record)).toMatchObject({ sync_status: 'UNSYNCED', notes: 'Corrected' })
  })
})

describe('a failed record', () => {
  const listed = async () => (await loadStats())!.failed

  it('is tried again alone, or with all the others', async () => {
    const records = [await report({ sync_status: 'FAILED' }), await report({ sync_status: 'FAILED' })]
    const [one] = await listed()
    expect(await retryRecord(one!)).toBe(true)
    expect(await retryAllFailed(await listed())).toMatchObject({
      requeued: 1,
      outcome: { title: 'Sync complete — 1 uploaded' },
    })
    for (const record of records) expect((await reportNow(record))?.sync_status).toBe('SYNCED')
  })

  it('is not sent again when somebody else was faster', async () => {
    const { screening } = await capture()
    await dbPut('primary_screenings', { ...screening, sync_status: 'FAILED' })
    const failed = await listed()
    await dbPut('primary_screenings', screening)
    await flushAll()
    expect(await retryAllFailed(failed)).toMatchObject({ requeued: 0 })
    expect(await retryRecord(failed[0]!)).toBe(true)
    expect(requests('/primary-screenings')).toHaveLength(1)
  })
})

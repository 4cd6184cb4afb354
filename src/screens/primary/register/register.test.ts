import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { startServer, type RunningServer } from '@server/app'
import { screeningsOf, storeScreening, voidScreening as voidThere } from '@server/domain/screenings'
import { newUuid } from '@/core/ids'
import { openRegister } from '@/frames/register/openRegister'
import { dbDelete, dbGet, dbGetAll, dbPut, dbPutBatch } from '@/db/operations'
import type { PrimaryScreening, ReferralNotification } from '@/db/recordTypes'
import { buildPrimaryScreeningPayload } from '@/records/primaryPayload'
import { buildScreening, voidScreening } from '@/records/primaryScreening'
import { storeScreeningItems } from '@/records/screeningCopy'
import { isUpToDate } from '@/sync/recordState'
import { pause } from '@/testing/badDays'
import { enterScreen } from '@/testing/byChance'
import { NO_FILTERS, type RegisterFilters } from './filters'
import { primaryRegister } from './primaryRegister'
import { uploadScreening, voidOnServer } from './recordUploads'
import { usePrimaryRegister } from './usePrimaryRegister'

vi.mock('vue-router', () => ({ useRoute: () => ({ query: {} }) }))

const STORE = 'primary_screenings'
const CURSOR = 'qt_pr_last_server_sync'
const officer = {
  id: 5,
  role_key: 'POE_PRIMARY',
  country_code: 'QL',
  district_code: 'Orvane City',
  poe_code: 'QL-ORVANECI-001',
}
const NOON = Date.UTC(2026, 2, 10, 12)

const kept = new Map<string, string>()
let signedIn: object = officer
let dataDir: string
let server: RunningServer
const controls = () => server.controls!

beforeEach(async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: NOON })
  vi.spyOn(console, 'log').mockImplementation(() => {})
  dataDir = mkdtempSync(join(tmpdir(), 'register-'))
  server = await startServer({ dataDir, testControls: true })
  signedIn = officer
  kept.clear()
  vi.stubGlobal('SERVER_URL', `${server.address}/api`)
  vi.stubGlobal('sessionStorage', { getItem: () => JSON.stringify(signedIn) })
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, text: string) => kept.set(key, text),
  })
  for (const { client_uuid } of await dbGetAll(STORE)) await dbDelete(STORE, client_uuid)
})
afterEach(async () => {
  vi.useRealTimers()
  await server.close()
  rmSync(dataDir, { recursive: true })
})

/** Captured so many minutes before noon. */
function screening(minutes: number, fields: Partial<PrimaryScreening> = {}): PrimaryScreening {
  const captured_at = new Date(NOON - minutes * 60_000).toISOString().slice(0, 19).replace('T', ' ')
  const values = {
    direction: 'ENTRY',
    gender: 'MALE',
    temperature: '',
    symptomsPresent: false,
    signs: [],
  } as const
  return { ...buildScreening(officer, { ...values, name: `Traveller ${minutes}` }), captured_at, ...fields }
}

/** Sent by another device, without this one knowing. */
function onServer(...records: PrimaryScreening[]): void {
  for (const record of records) storeScreening(server.database, buildPrimaryScreeningPayload(record))
}

function register(chosen: Partial<RegisterFilters> = {}) {
  const filters: RegisterFilters = { ...NO_FILTERS, from: '', to: '', ...chosen }
  const list = openRegister(primaryRegister, filters)
  return { ...list, filters, names: () => list.state.rows.map((row) => row.traveler_full_name) }
}

const letMinutesPass = (minutes: number) => vi.setSystemTime(Date.now() + minutes * 60_000)
const range = (from: number, to: number) => Array.from({ length: to - from }, (_, at) => from + at)

describe('the list', () => {
  it('has every traveller of a busy second, on whichever page he falls', async () => {
    const stored = range(0, 150).map(() => screening(1))
    await dbPutBatch(STORE, stored)
    const list = register()
    await list.reload()
    await list.loadMore()
    const listed = list.state.rows.map(({ client_uuid }) => client_uuid)
    expect(listed).toEqual(
      stored
        .map(({ client_uuid }) => client_uuid)
        .sort()
        .reverse(),
    )
  })

  it('shows the device first, then merges what other devices captured', async () => {
    const own = screening(2)
    await dbPut(STORE, own)
    await dbPut(STORE, screening(3, { poe_code: 'QL-AMBREL-001' }))
    onServer(screening(1))
    controls().disturb({ path: '/primary-records', delayMs: 200 })
    const list = register()
    const loaded = list.reload()
    await vi.waitFor(() => expect(list.names()).toEqual(['Traveller 2']))
    await loaded
    expect(list.names()).toEqual(['Traveller 1', 'Traveller 2'])
    expect(list.figures.value).toMatchObject({ total: 2, completed: 2, voided: 0 })
    expect(list.pending.value).toBe(1)
  })

  it('keeps the page of the device whatever the server answers', async () => {
    await dbPut(STORE, screening(1))
    for (const answer of [{ status: 500 }, { body: '<h1>Log in</h1>' }, { body: { success: false } }]) {
      controls().disturb({ path: '/primary-records', ...answer })
      const list = register()
      await list.reload()
      expect(list.names()).toEqual(['Traveller 1'])
      expect(list.state).toMatchObject({ loading: false, isAnswered: false })
    }
    expect(kept.has(CURSOR)).toBe(false)
  })

  it('finds under a filter what lies beyond the newest records', async () => {
    await dbPutBatch(
      STORE,
      range(0, 350).map((minutes) => screening(minutes)),
    )
    await dbPut(STORE, screening(900, { record_status: 'VOIDED' }))
    const list = register({ record_status: 'VOIDED' })
    await list.reload()
    expect(list.names()).toEqual(['Traveller 900'])
    Object.assign(list.filters, { record_status: null, search: 'traveller 34' })
    await list.reload()
    expect(list.names()).toHaveLength(11)
  })

  it('goes on page by page up to its cap, and each time with something new', async () => {
    const stored = range(0, 120).map((minutes) => screening(minutes))
    await dbPutBatch(STORE, stored)
    onServer(...stored, ...range(120, 330).map((minutes) => screening(minutes)))
    const list = register()
    await list.reload()
    const lengths = [list.state.rows.length]
    for (let taps = 0; taps < 4; taps += 1) {
      await list.loadMore()
      lengths.push(list.state.rows.length)
    }
    expect(lengths).toEqual([100, 200, 300, 300, 300])
    expect(list.names().slice(-1)).toEqual(['Traveller 299'])
  })

  it('leaves out none of many that were captured in the same second', async () => {
    const same = range(0, 250).map((at) => screening(5, { traveler_full_name: `Traveller ${at}` }))
    await dbPutBatch(STORE, same.slice(0, 130))
    onServer(...same)
    const list = register()
    await list.reload()
    await list.loadMore()
    await list.loadMore()
    expect(new Set(list.names()).size).toBe(250)
  })

  it('belongs to the reload that started last', async () => {
    onServer(screening(1), screening(2, { gender: 'FEMALE' }))
    controls().disturb({ path: '/primary-records', delayMs: 300 })
    const list = register()
    const slow = list.reload()
    list.filters.gender = 'FEMALE'
    await list.reload()
    await slow
    expect(list.names()).toEqual(['Traveller 2'])
  })
})

it('has the analytics of the days that were chosen last, whichever answer comes first', async () => {
  vi.stubGlobal('document', new EventTarget())
  onServer(screening(1), screening(2 * 24 * 60))
  for (const trouble of [{ delayMs: 700 }, { delayMs: 500 }, { status: 503 }])
    controls().disturb({ path: '/stats', ...trouble })
  const { register, statistics, leave } = enterScreen(usePrimaryRegister)
  await vi.waitFor(() => expect(controls().requests('/stats')).toHaveLength(1))
  register.filters.period = 'today'
  await vi.waitFor(() => expect(controls().requests('/stats')).toHaveLength(2))
  register.filters.gender = 'MALE'
  await vi.waitFor(() => expect(statistics.value?.by_gender).toMatchObject({ MALE: 1 }))
  await pause(800)
  expect(statistics.value?.by_gender).toMatchObject({ MALE: 1 })
  for (const path of ['/stats', '/primary-records']) {
    controls().disturb({ path, status: 503, times: 9 })
    register.filters.period = 'yesterday'
    await vi.waitFor(() => expect(statistics.value).toBeNull())
    controls().reset()
    register.filters.period = 'today'
    await vi.waitFor(() => expect(statistics.value?.by_gender).toMatchObject({ MALE: 1 }))
  }
  leave()
})

describe("a supervisor's register", () => {
  const ill = { symptoms_present: 1 } as const

  beforeEach(() => {
    signedIn = { id: 3, role_key: 'DISTRICT_SUPERVISOR', district_code: officer.district_code }
    onServer(...range(0, 150).map((minutes) => screening(minutes, minutes % 2 ? ill : {})))
  })

  it('has the figures of all records, also of those that were not listed yet', async () => {
    const list = register()
    await list.reload()
    expect(list.names()).toHaveLength(100)
    expect(list.figures.value).toMatchObject({ total: 150, symptomatic: 75, voided: 0 })
    controls().disturb({ path: '/primary-records', status: 503, times: 9 })
    await list.reload()
    expect(list.figures.value).toMatchObject({ total: 150, symptomatic: 75, voided: null })
  })

  it('is narrowed by a filter while the server does not answer, and whole again after it', async () => {
    const list = register()
    await list.reload()
    controls().disturb({ path: '/primary-records', status: 503, times: 9 })
    list.filters.symptoms_present = '1'
    await list.reload()
    expect(list.names()).toHaveLength(50)
    expect(list.state.isAnswered).toBe(false)
    list.filters.symptoms_present = null
    await list.reload()
    expect(list.names()).toHaveLength(100)
  })
})

describe('a pull of changes', () => {
  it('begins with the newest page that the list is asking for', async () => {
    onServer(screening(500))
    const newest = () =>
      controls()
        .requests('/primary-records')
        .filter(({ query }) => query.per_page === '100' && !query.updated_after)
    controls().disturb({ path: '/primary-records', delayMs: 100 })
    const list = register()
    const listed = list.reload()
    await vi.waitFor(() => expect(newest()).toHaveLength(1))
    await list.changes.pullNow()
    await listed
    letMinutesPass(10)
    onServer(screening(-5))
    await list.changes.pullNow()
    expect(list.names()).toEqual(['Traveller -5', 'Traveller 500'])
    expect(newest()).toHaveLength(1)
  })

  it('takes every page of them, whatever the filters, and then only what is newer', async () => {
    const list = register({ gender: 'FEMALE' })
    onServer(screening(500))
    await list.changes.pullNow()
    letMinutesPass(10)
    onServer(...range(0, 230).map((minutes) => screening(minutes)))
    letMinutesPass(10)
    await list.changes.pullNow()
    expect(list.figures.value!.total).toBe(231)
    expect(list.names()).toEqual([])
    onServer(screening(-20))
    await list.changes.pullNow()
    controls().reset()
    await list.changes.pullNow()
    expect(controls().requests('/primary-records')).toHaveLength(1)
    expect(list.figures.value!.total).toBe(232)
  })

  it('has no gap where an older build went by a clock that was hours ahead', async () => {
    const listed = screening(10 * 24 * 60)
    onServer(listed)
    const list = register()
    await list.reload()
    letMinutesPass(60)
    voidThere(server.database, [...screeningsOf(server.database).all()][0]!, 'Captured twice')
    onServer(...range(0, 150).map((minutes) => screening(minutes)))
    kept.set(CURSOR, '2026-03-10 16:00:00')
    await list.changes.pullNow()
    expect(list.figures.value).toMatchObject({ total: 151, voided: 1 })
  })

  it('tells of a server that has fallen silent, not of a single answer that got lost', async () => {
    const list = register()
    await list.changes.pullNow()
    const pulled = async () => {
      await list.changes.pullNow()
      return list.state.isSilent
    }
    controls().disturb({ path: '/primary-records', status: 503, times: 2 })
    expect([await pulled(), await pulled(), await pulled()]).toEqual([false, true, false])
    controls().disturb({ path: '/primary-records', status: 503 })
    await pulled()
    await list.reload()
    controls().disturb({ path: '/primary-records', status: 503 })
    expect(await pulled()).toBe(false)
  })

  it('goes on where it broke off', async () => {
    kept.set(CURSOR, '2026-03-10 11:00:00')
    kept.set(`${CURSOR}_area`, `poe_code:${officer.poe_code}`)
    onServer(...range(0, 230).map((minutes) => screening(minutes)))
    const list = register()
    controls().disturb({ path: '/primary-records', delayMs: 1 })
    controls().disturb({ path: '/primary-records', status: 503 })
    await list.changes.pullNow()
    expect(kept.get(CURSOR)).toBe('2026-03-10 11:00:00')
    letMinutesPass(5)
    await list.changes.pullNow()
    expect(
      controls()
        .requests('/primary-records')
        .map(({ query }) => query.page),
    ).toEqual(['1', '2', '2', '3'])
    expect(list.figures.value!.total).toBe(230)
    expect(kept.get(CURSOR)).toBe('2026-03-10 12:00:00')
  })
})

describe('an upload', () => {
  const stored = async (record: PrimaryScreening) => (await dbGet(STORE, record.client_uuid))!
  const arrived = () => [...screeningsOf(server.database).all()]

  it('carries everything, under the name of the officer who captured it', async () => {
    const record = screening(1, { quick_symptoms_json: '["cardinal:cough"]', created_by_user_id: 6 })
    await dbPut(STORE, record)
    expect(await uploadScreening(record.client_uuid)).toMatchObject({ failure: null })
    expect(arrived()).toMatchObject([{ quick_symptoms_json: '["cardinal:cough"]', captured_by_user_id: 6 }])
    const now = await stored(record)
    expect(now).toMatchObject({ id: arrived()[0]!.id, sync_status: 'SYNCED', record_version: 2 })
    expect(isUpToDate(now)).toBe(true)
  })

  const REFUSALS: [string, object, failure: string, error: string, left?: string][] = [
    [
      'a refusal',
      { status: 422, body: { message: 'The gender is missing.' } },
      'Sync failed: The gender is missing.',
      'The gender is missing.',
    ],
    [
      'a refusal that looks like a success',
      { body: { success: false, message: 'Closed' } },
      'Sync failed: Closed',
      'Closed',
    ],
    [
      'a page in place of an answer',
      { body: '<h1>Log in</h1>' },
      'Sync error: Unreadable answer (HTTP 200)',
      'Unreadable answer (HTTP 200)',
      'UNSYNCED',
    ],
    ['a silent server error', { status: 500, body: {} }, 'Sync failed: HTTP 500', 'HTTP 500', 'UNSYNCED'],
    ['a lost connection', { drop: 'before' }, 'Sync error: Network error', 'Network error', 'UNSYNCED'],
  ]
  it.each(REFUSALS)('tells of %s', async (_name, answer, failure, last_sync_error, left = 'FAILED') => {
    const record = screening(1)
    await dbPut(STORE, record)
    controls().disturb({ path: '/primary-screenings', ...answer })
    expect((await uploadScreening(record.client_uuid)).failure).toBe(failure)
    expect(await stored(record)).toMatchObject({
      sync_status: left,
      sync_attempt_count: 1,
      last_sync_error,
    })
  })

  it.each([
    ['accepted', {}, 'SYNCED'],
    ['refused', { status: 422 }, 'UNSYNCED'],
  ])('loses no void that came while it was being %s', async (_name, answer, sync_status) => {
    const record = screening(1)
    await dbPut(STORE, record)
    controls().disturb({ path: '/primary-screenings', delayMs: 100, ...answer })
    const uploading = uploadScreening(record.client_uuid)
    await vi.waitFor(() => expect(controls().requests('/primary-screenings')).toHaveLength(1))
    await voidScreening(record.client_uuid, 'Captured twice')
    await uploading
    expect(await stored(record)).toMatchObject({ record_status: 'VOIDED', sync_status })
    await uploadScreening(record.client_uuid)
    expect(arrived()).toMatchObject([{ record_status: 'VOIDED', void_reason: 'Captured twice' }])
    expect((await stored(record)).sync_status).toBe('SYNCED')
  })

  it('voids on the server first, and only then here together with the referral', async () => {
    const record = screening(1)
    const referral = { client_uuid: newUuid(), status: 'OPEN', primary_screening_id: record.client_uuid }
    await dbPut(STORE, record)
    await dbPut('notifications', referral as ReferralNotification)
    await uploadScreening(record.client_uuid)
    const { id } = await stored(record)
    controls().disturb({ path: '/void', body: { success: false, message: 'A case is open.' } })
    expect(await voidOnServer(record.client_uuid, id!, 'Captured twice')).toBe('A case is open.')
    expect((await stored(record)).record_status).toBe('COMPLETED')
    expect((await dbGet('notifications', referral.client_uuid))!.status).toBe('OPEN')
    expect(await voidOnServer(record.client_uuid, id!, 'Captured twice')).toBeNull()
    expect(await stored(record)).toMatchObject({ record_status: 'VOIDED', void_reason: 'Captured twice' })
    expect(isUpToDate(await stored(record))).toBe(true)
    expect((await dbGet('notifications', referral.client_uuid))!.status).toBe('CLOSED')
  })

  it('voids also where the server refuses to take a screening twice', async () => {
    const record = screening(1)
    await dbPut(STORE, record)
    await uploadScreening(record.client_uuid)
    const { id } = await stored(record)
    controls().disturb({ path: '/primary-screenings', status: 409, body: { success: false } })
    expect(await voidOnServer(record.client_uuid, id!, 'Captured twice')).toBeNull()
    expect(arrived()).toMatchObject([{ record_status: 'VOIDED' }])
  })

  it("hears of a colleague's void where the server counts no version for a repeated upload", async () => {
    const record = screening(1)
    await dbPut(STORE, record)
    controls().disturb({ path: '/primary-screenings', drop: 'after' })
    await uploadScreening(record.client_uuid)
    const { id } = arrived()[0]!
    controls().disturb({ path: '/primary-screenings', body: { success: true, data: { id } } })
    await uploadScreening(record.client_uuid)
    voidThere(server.database, arrived()[0]!, 'Captured twice')
    await register().reload()
    expect(await stored(record)).toMatchObject({ record_status: 'VOIDED', sync_status: 'SYNCED' })
  })

  it('hears all that the server tells of a void, and nothing that is older', async () => {
    const copy = { client_uuid: newUuid(), record_status: 'COMPLETED', can_void: true, record_version: 1 }
    const voided = { ...copy, record_status: 'VOIDED', can_void: false, record_version: 2 }
    const explained = { ...voided, void_reason: 'Captured twice', record_version: 3 }
    for (const item of [copy, voided, explained, copy]) await storeScreeningItems([item])
    expect(await dbGet(STORE, copy.client_uuid)).toMatchObject(explained)
  })
})

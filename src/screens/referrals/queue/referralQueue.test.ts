import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { startServer, type RunningServer } from '@server/app'
import { alertsOf } from '@server/domain/alerts'
import { casesOf, openCase, updateCase } from '@server/domain/cases'
import {
  referralChange,
  referralsOf,
  screeningsOf,
  storeScreening,
  voidScreening,
} from '@server/domain/screenings'
import { onStoreWrites } from '@/db/changes'
import { makeRecordEnvelope } from '@/db/envelope'
import { dbAtomicWrite, dbDelete, dbGet, dbGetAll, dbGetByIndex, dbPut, dbPutBatch } from '@/db/operations'
import type { CaseAlert, CaseSymptom, ReferralNotification, SecondaryCase } from '@/db/recordTypes'
import { STORE_NAMES, STORE_KEY_PATHS } from '@/db/schema'
import { asServerCopy } from '@/db/serverCopy'
import { buildPrimaryScreeningPayload } from '@/records/primaryPayload'
import { buildScreening, captureScreening } from '@/records/primaryScreening'
import { caseNoticesFor, forgetNotice } from '@/sync/caseNotices'
import { flushAll, getPendingCounts } from '@/sync/engine'
import { takeOverQueueChanges } from '@/frames/referrals/queueChanges'
import type { QueueRow } from '@/frames/referrals/queueRow'
import { createReferralActions } from './referralActions'
import { createReferralQueue } from '@/frames/referrals/referralQueue'
import { mirrorRow } from '@/frames/referrals/serverReferrals'

const { notices } = vi.hoisted(() => ({ notices: [] as { traveler_label?: string }[] }))
vi.mock('@/services/alertNotifier', () => ({
  notifyReferralReceived: (notice: object) => void notices.push(notice),
}))

const officer = {
  id: 6,
  role_key: 'POE_SECONDARY',
  country_code: 'QL',
  district_code: 'Orvane City',
  poe_code: 'QL-ORVANECI-001',
}
const NOON = Date.UTC(2026, 2, 10, 12)

const kept = new Map<string, string>()
const stops: (() => void)[] = []
let signedIn: object = officer
let online = true
let dataDir: string
let server: RunningServer

beforeEach(async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: NOON })
  dataDir = mkdtempSync(join(tmpdir(), 'queue-'))
  server = await startServer({ dataDir, testControls: true })
  signedIn = officer
  online = true
  kept.clear()
  notices.length = 0
  vi.stubGlobal('SERVER_URL', `${server.address}/api`)
  vi.stubGlobal('sessionStorage', { getItem: () => JSON.stringify(signedIn) })
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, text: string) => kept.set(key, text),
    removeItem: (key: string) => kept.delete(key),
  })
  for (const store of STORE_NAMES)
    for (const record of await dbGetAll(store))
      await dbDelete(store, (record as Record<string, IDBValidKey>)[STORE_KEY_PATHS[store]]!)
})
afterEach(async () => {
  for (const stop of stops.splice(0)) stop()
  vi.useRealTimers()
  await server.close()
  rmSync(dataDir, { recursive: true })
})

/** Long enough for what nobody waits for. */
const workEnds = () => new Promise((resolve) => setTimeout(resolve, 300))
const letMinutesPass = (minutes: number) => vi.setSystemTime(Date.now() + minutes * 60_000)
const values = (name: string, temperature = '') =>
  ({ direction: 'ENTRY', gender: 'FEMALE', temperature, symptomsPresent: true, signs: [], name }) as const

/** Captured and sent by another device. */
function referredElsewhere(name: string, temperature = '') {
  const screening = buildScreening(officer, values(name, temperature))
  return storeScreening(server.database, buildPrimaryScreeningPayload(screening))
}

/** What another device does with the case of a referral. */
function caseElsewhere(referralId: number, ...statuses: string[]) {
  const opened = openCase(server.database, {
    client_uuid: crypto.randomUUID(),
    notification_id: referralId,
    opened_by_user_id: 6,
  })!
  let held = opened
  for (const case_status of statuses) {
    const outcome = updateCase(server.database, held, { case_status })
    if ('stored' in outcome) held = outcome.stored
  }
  return held
}

function openQueue() {
  const queue = createReferralQueue(() => online)
  stops.push(queue.stop)
  const names = () => queue.state.rows.map((row) => row.traveler_full_name)
  const row = (name: string) => queue.state.rows.find((each) => each.traveler_full_name === name)!
  return { ...queue, names, row }
}

it('keeps what other desks saw of all who wait in one go: after each write the open lists are read anew', async () => {
  for (const name of ['Ada', 'Ben', 'Cleo']) referredElsewhere(name)
  let writes = 0
  stops.push(onStoreWrites((written) => (writes += written.has('notifications') ? 1 : 0)))
  await takeOverQueueChanges(() => true)
  const signs = async () =>
    (await dbGetByIndex('notifications', 'status', 'OPEN')).map((each) => each.quick_symptoms_json)
  await vi.waitFor(async () => expect(await signs()).toEqual([null, null, null]))
  // The list itself is the other one.
  expect(writes).toBe(2)
})

const referral = (fields: Partial<ReferralNotification>): ReferralNotification => ({
  ...mirrorRow({ notification_uuid: crypto.randomUUID(), notification_id: 900, country_code: 'QL' }),
  primary_screening_id: crypto.randomUUID(),
  synced_at: '2026-03-01 08:00:00',
  ...fields,
})

const ownCase = (notification_id: string, fields: Partial<SecondaryCase> = {}): SecondaryCase =>
  ({
    ...makeRecordEnvelope(officer),
    notification_id,
    case_status: 'IN_PROGRESS',
    sync_status: 'SYNCED',
    last_synced_record_version: 1,
    ...fields,
  }) as SecondaryCase

describe('the queue and the server', () => {
  it('shows within one poll who was referred elsewhere, and tells of it once', async () => {
    referredElsewhere('Ada Merrow')
    const queue = openQueue()
    await queue.loadReferralQueue()
    letMinutesPass(1)
    referredElsewhere('Bela Corrin', '39')
    await queue.pullNow()
    await queue.pullNow()
    expect(queue.names()).toEqual(['Bela Corrin', 'Ada Merrow'])
    expect(notices.map((notice) => notice.traveler_label)).toEqual(['Ada Merrow', 'Bela Corrin'])
    expect(queue.state.counts).toMatchObject({ open: 2, critical: 1 })
    // What was copied waits for nothing.
    expect((await getPendingCounts()).map(({ pending }) => pending)).toEqual([0, 0, 0, 0, 0])
  })

  it('keeps a referral made here as one row, also while its case is open here, until a void closes it', async () => {
    const { screening, referral: own } = await captureScreening(officer, values('Ida Norrell'))
    await dbPut('notifications', { ...own!, status: 'IN_PROGRESS' })
    const sent = storeScreening(server.database, buildPrimaryScreeningPayload(screening))
    const queue = openQueue()
    await queue.loadReferralQueue()
    expect(queue.state.rows).toMatchObject([
      {
        notification_uuid: own!.client_uuid,
        notification_id: sent.referral!.id,
        notification_status: 'IN_PROGRESS',
      },
    ])
    expect(notices).toEqual([])

    letMinutesPass(1)
    voidScreening(server.database, sent.screening, 'Entered twice')
    await queue.pullNow()
    expect(queue.state.rows).toMatchObject([{ notification_status: 'CLOSED', is_voided_primary: true }])
    expect(await dbGetAll('notifications')).toHaveLength(1)
  })

  it('takes over a burst of changes that is larger than a page', async () => {
    const queue = openQueue()
    await queue.loadReferralQueue()
    letMinutesPass(1)
    for (let count = 0; count < 210; count += 1) referredElsewhere(`Traveller ${count}`)
    await queue.pullNow()
    expect(queue.state.counts?.open).toBe(210)
  })

  it('asks again for changes of which a page did not come, and by no date that lies ahead', async () => {
    const queue = openQueue()
    await queue.loadReferralQueue()
    const changed = { notification_uuid: 'dated ahead', notification_updated_at: '2026-03-12 12:00:00' }
    const answer = { success: true, data: { items: [changed], total: 201, pages: 2 } }
    const { disturb, requests } = server.controls!
    letMinutesPass(30)
    disturb({ path: '/referral-queue', body: answer })
    disturb({ path: '/referral-queue', status: 503 })
    await queue.pullNow()
    disturb({ path: '/referral-queue', body: answer, times: 2 })
    await queue.pullNow()
    await queue.pullNow()
    expect(
      requests('/referral-queue')
        .slice(1)
        .map(({ query }) => [query.page, query.updated_after!.slice(11, 16)]),
    ).toEqual([
      ['1', '11:55'],
      ['2', '11:55'],
      ['1', '11:55'],
      ['2', '11:55'],
      ['1', '12:25'],
    ])
  })

  it('asks for changes alone also after a quiet week', async () => {
    referredElsewhere('Ada Merrow')
    letMinutesPass(10 * 24 * 60)
    const queue = openQueue()
    await queue.loadReferralQueue()
    await queue.pullNow()
    expect(server.controls!.requests('/referral-queue').at(-1)!.query.updated_after).toMatch(/^2026-03-14/)
  })

  it('misses no referral on a phone whose clock is weeks ahead, where the server names no time', async () => {
    const listed = { notification_uuid: 'listed', notification_updated_at: new Date().toISOString() }
    letMinutesPass(30 * 24 * 60)
    const { disturb, requests } = server.controls!
    disturb({
      path: '/referral-queue',
      body: { success: true, data: { items: [listed], total: 1 } },
      times: 2,
    })
    const queue = openQueue()
    await queue.pullNow()
    await queue.pullNow()
    expect(requests('/referral-queue').map(({ query }) => query.updated_after)).toEqual([
      undefined,
      undefined,
    ])
  })

  it('leaves everything as it is when the server fails, and after half an answer', async () => {
    await dbPut('notifications', referral({ traveler_full_name: 'Known here', poe_code: officer.poe_code }))
    for (let count = 0; count < 205; count += 1) referredElsewhere(`Traveller ${count}`)
    for (const answer of [{ status: 500 }, { body: '<h1>Log in</h1>' }, { body: { success: false } }]) {
      server.controls!.disturb({ path: '/referral-queue', ...answer })
      const queue = openQueue()
      await queue.loadReferralQueue()
      expect(queue.names()).toEqual(['Known here'])
      expect(queue.state.loading).toBe(false)
    }
    const queue = openQueue()
    server.controls!.disturb({ path: '/referral-queue', status: 200, body: pageOne(), times: 1 })
    server.controls!.disturb({ path: '/referral-queue', status: 500 })
    await queue.loadReferralQueue()
    expect(await dbGet('notifications', queue.row('Known here').notification_uuid)).toMatchObject({
      deleted_at: null,
    })
  })

  it('tells a queue without travellers from one that the server did not send', async () => {
    server.controls!.disturb({ path: '/referral-queue', status: 500, times: 1 })
    const queue = openQueue()
    await queue.loadReferralQueue()
    expect(queue.state).toMatchObject({ rows: [], unheard: true })
    await queue.pullNow()
    expect(queue.state).toMatchObject({ rows: [], unheard: false, knowsWaiting: true, moreOnServer: false })
    server.controls!.disturb({ path: '/referral-queue', body: '<h1>Log in</h1>' })
    await queue.pullNow()
    expect(queue.state.unheard).toBe(true)
  })

  it('finds who still waits behind a thousand newer referrals, and loads on to the end', async () => {
    referredElsewhere('Waits for weeks', '39')
    const newer = { success: true, data: { items: [], total: 1001, pages: 6 } }
    server.controls!.disturb({ path: '/referral-queue', body: newer, times: 5 })
    const queue = openQueue()
    await queue.loadReferralQueue()
    expect(queue.names()).toEqual(['Waits for weeks'])
    expect(queue.state).toMatchObject({ knowsWaiting: true, moreOnServer: true, moreLocal: false })
    await queue.loadMore()
    expect(server.controls!.requests('/referral-queue').at(-1)!.query).toMatchObject({ page: '6' })
    expect(queue.state.moreOnServer).toBe(false)
  })

  it('finds everybody on a server that gives small pages', async () => {
    const page = (at: number) => ({
      success: true,
      data: {
        items: [{ notification_uuid: `on page ${at}`, poe_code: officer.poe_code }],
        total: 8,
        page: at,
        pages: 8,
      },
    })
    for (let at = 1; at <= 8; at += 1) server.controls!.disturb({ path: '/referral-queue', body: page(at) })
    const queue = openQueue()
    await queue.loadReferralQueue()
    expect(queue.state).toMatchObject({ knowsWaiting: true, moreOnServer: false, rows: { length: 8 } })
  })

  it('shows who waits before hundreds of old emergencies', async () => {
    const old = Array.from({ length: 250 }, () =>
      referral({ status: 'CLOSED', priority: 'CRITICAL', poe_code: officer.poe_code }),
    )
    await dbPutBatch('notifications', old)
    await dbPut(
      'notifications',
      referral({
        traveler_full_name: 'Waits',
        poe_code: officer.poe_code,
        created_at: '2026-01-01 08:00:00',
      }),
    )
    online = false
    const queue = openQueue()
    await queue.loadReferralQueue()
    expect(queue.names()[0]).toBe('Waits')
    expect(queue.state.rows).toHaveLength(200)
    await queue.loadMore()
    expect(queue.state).toMatchObject({ moreLocal: false, rows: { length: 251 } })
  })

  it('finds whom this device knows beyond the end of the list', async () => {
    const here = { status: 'CLOSED', poe_code: officer.poe_code } as const
    const old = { ...here, traveler_full_name: 'Long ago', created_at: '2025-01-01 08:00:00' }
    await dbPutBatch('notifications', [referral(old), ...Array.from({ length: 1000 }, () => referral(here))])
    online = false
    const queue = openQueue()
    await queue.loadReferralQueue()
    expect((await queue.search('AGO long')).map((row) => row.traveler_full_name)).toEqual(['Long ago'])
  })
})

const pageOne = () => ({
  success: true,
  data: { items: [{ notification_uuid: 'other', notification_id: 1 }], total: 205, page: 1, pages: 2 },
})

describe('what the server no longer lists', () => {
  const symptomOf = (held: SecondaryCase): CaseSymptom => ({
    client_uuid: crypto.randomUUID(),
    secondary_screening_id: held.client_uuid,
    sync_status: 'SYNCED',
    symptom_code: 'cough',
    is_present: 1,
    onset_date: null,
    details: null,
  })

  it.each([
    ['when the server can not be asked', false],
    ['when it is listed again', true],
  ])('is hidden with its case, and comes back with it %s', async (_when, isListed) => {
    referredElsewhere('Ada Merrow')
    const queue = openQueue()
    await queue.loadReferralQueue()
    const uuid = queue.row('Ada Merrow').notification_uuid
    const held = ownCase(uuid)
    const symptom = symptomOf(held)
    await dbAtomicWrite([
      { store: 'secondary_screenings', record: held },
      { store: 'secondary_symptoms', record: symptom },
    ])
    const reasons = async () => [
      (await dbGet('notifications', uuid))!.deleted_reason ?? null,
      (await dbGet('secondary_screenings', held.client_uuid))!.deleted_reason ?? null,
      (await dbGet('secondary_symptoms', symptom.client_uuid))!.deleted_reason ?? null,
    ]
    letMinutesPass(1)
    const nothing = { success: true, data: { items: [], total: 0, page: 1, pages: 1 } }
    server.controls!.disturb({ path: '/referral-queue', body: nothing })
    await queue.loadReferralQueue()
    expect([queue.names(), await reasons()]).toEqual([[], ['STALE', 'STALE', 'STALE']])

    online = isListed
    await queue.loadReferralQueue()
    expect([queue.names(), await reasons()]).toEqual([['Ada Merrow'], [null, null, null]])
  })

  it('stays when it was never sent, is worked on or finished, lies elsewhere, or came while the server answered', async () => {
    const here = { poe_code: officer.poe_code }
    const worked = referral(here)
    const finished = referral(here)
    const staying = [
      referral({ ...here, sync_status: 'UNSYNCED', id: null, server_id: null, synced_at: null }),
      worked,
      finished,
      referral({ poe_code: 'QL-AMBREL-001' }),
      referral({ ...here, synced_at: '2026-03-10 12:00:00' }),
    ]
    await dbPutBatch('notifications', staying)
    await dbPut('secondary_screenings', ownCase(worked.client_uuid, { sync_status: 'UNSYNCED' }))
    await dbPut('secondary_screenings', ownCase(finished.client_uuid, { case_status: 'DISPOSITIONED' }))
    await openQueue().loadReferralQueue()
    expect((await dbGetAll('notifications')).filter(({ deleted_at }) => deleted_at)).toEqual([])
    expect((await dbGetAll('secondary_screenings')).filter(({ deleted_at }) => deleted_at)).toEqual([])
    expect(await dbGet('notifications', finished.client_uuid)).toMatchObject({ status: 'CLOSED' })
  })
})

it.each([
  ['goes there again that a restored server has lost with its case', null, 'DISPOSITIONED'],
  ['goes there again that a restored server has lost', 3, 'DISPOSITIONED'],
  ['stays away from a case that a colleague has taken up again', 9, 'IN_PROGRESS'],
])('an ending %s', async (_what, record_version, case_status) => {
  const { screening, referral: made } = referredElsewhere('Ada Merrow')
  const queue = openQueue()
  await queue.loadReferralQueue()
  const cases = casesOf(server.database)
  const there = record_version ? caseElsewhere(made!.id, 'IN_PROGRESS') : null
  if (there) server.database.write(cases.change({ ...there, record_version: record_version! }))
  const uuid = queue.row('Ada Merrow').notification_uuid
  await dbPut('notifications', { ...(await dbGet('notifications', uuid))!, status: 'CLOSED' })
  const held = ownCase(uuid, {
    client_uuid: there?.client_uuid ?? 'lost',
    id: there?.id ?? 900,
    primary_screening_id: screening.client_uuid,
    opened_by_user_id: officer.id,
    case_status: 'DISPOSITIONED',
    form_draft: null,
    record_version: 9,
    last_synced_record_version: 9,
    // The answer to the ending was lost: the last one that was heard is older.
    server_version: 3,
    // By a clock that was a day ahead.
    synced_at: '2026-03-11 11:59:00',
  })
  await dbPut('secondary_screenings', held)
  // A colleague's: lists need not say who raised an alert.
  const alert = {
    ...makeRecordEnvelope(null),
    id: 900,
    alert_code: 'CASE_HIGH',
    secondary_screening_id: held.client_uuid,
  }
  await dbPut('alerts', asServerCopy(alert) as CaseAlert)
  await queue.loadReferralQueue()
  await workEnds()
  // The list may have been made a moment before the ending.
  expect(server.controls!.requests('/screening-records')).toEqual([])
  letMinutesPass(10)
  await queue.loadReferralQueue()
  await workEnds()
  await flushAll()
  expect(cases.where('client_uuid', held.client_uuid)).toMatchObject([{ case_status }])
  const alerts = alertsOf(server.database).where('client_uuid', alert.client_uuid)
  expect(alerts).toHaveLength(case_status === 'DISPOSITIONED' ? 1 : 0)
})

it('an ending that was lost goes there again also where referrals stay open, and none that is there does', async () => {
  const referrals = referralsOf(server.database)
  const queue = openQueue()
  async function finishedHere(name: string, closed_at: string, ...statuses: string[]) {
    const { screening, referral: made } = referredElsewhere(name)
    letMinutesPass(1)
    await queue.loadReferralQueue()
    const { id, client_uuid } = caseElsewhere(made!.id, 'IN_PROGRESS', ...statuses)
    server.database.write(referrals.change({ ...made!, status: 'IN_PROGRESS' }))
    const { notification_uuid } = queue.row(name)
    const listed = (await dbGet('notifications', notification_uuid))!
    await dbPut('notifications', { ...listed, status: 'CLOSED', closed_at })
    const held = ownCase(notification_uuid, {
      id,
      client_uuid,
      primary_screening_id: screening.client_uuid,
      case_status: 'DISPOSITIONED',
      form_draft: null,
      record_version: 9,
      last_synced_record_version: 9,
      synced_at: closed_at,
    })
    await dbPut('secondary_screenings', held)
    return held
  }
  const lost = await finishedHere('Waited for long', '2026-03-10 11:59:00')
  const kept = await finishedHere('Came last', '2026-03-10 11:58:00', 'DISPOSITIONED')
  letMinutesPass(10)
  // One stray answer takes nothing away.
  server.controls!.disturb({ path: `/screening-records/${kept.id}`, status: 404 })
  await queue.loadReferralQueue()
  await workEnds()
  await flushAll()
  expect(casesOf(server.database).get(Number(lost.id))).toMatchObject({ case_status: 'DISPOSITIONED' })
  expect(await dbGet('secondary_screenings', kept.client_uuid)).toEqual(kept)
})

it('hides duplicates and what the officer dismissed for good, however often the queue is opened', async () => {
  const twins = {
    primary_screening_id: 'one traveller',
    poe_code: officer.poe_code,
    sync_status: 'UNSYNCED',
  } as const
  await dbPutBatch('notifications', [
    referral({ ...twins, gender: 'MALE', traveler_full_name: 'Told in full' }),
    referral(twins),
    referral({
      poe_code: officer.poe_code,
      sync_status: 'FAILED',
      sync_attempt_count: 4,
      last_sync_error: 'HTTP 422',
    }),
  ])
  online = false
  const queue = openQueue()
  await queue.loadReferralQueue()
  await vi.waitFor(() => expect(queue.state.damaged).toHaveLength(1))
  expect(queue.state.damaged[0]!._damageReason).toMatch(/^Invalid data/)
  const told: string[] = []
  const { dismissDamaged } = createReferralActions(queue, {
    isOnline: () => online,
    tell: (message) => told.push(message),
    openPage: () => {},
  })
  await dismissDamaged(queue.state.damaged[0]!)
  const before = await dbGetAll('notifications')
  for (let visit = 0; visit < 3; visit += 1) await queue.loadReferralQueue()
  expect(queue.names()).toEqual(['Told in full'])
  expect(await dbGetAll('notifications')).toEqual(before)
  expect(told).toEqual(['Damaged record dismissed and removed from queue.'])
})

describe('opening and cancelling', () => {
  async function withReferral(name = 'Ada Merrow') {
    const { referral: made } = referredElsewhere(name)
    const queue = openQueue()
    await queue.loadReferralQueue()
    const told: string[] = []
    const opened: string[] = []
    const actions = createReferralActions(queue, {
      isOnline: () => online,
      tell: (message) => told.push(message),
      openPage: (path) => opened.push(path),
    })
    return { queue, made: made!, told, opened, ...actions }
  }
  const stored = (row: Pick<QueueRow, 'notification_uuid'>) => dbGet('notifications', row.notification_uuid)

  it('opens the case form once, however often it is tapped, also when the server hangs', async () => {
    const { queue, opened, told, openReferralCase } = await withReferral()
    const row = queue.row('Ada Merrow')
    server.controls!.disturb({ path: '/by-notification/', drop: 'before' })
    await Promise.all([openReferralCase(row), openReferralCase(row)])
    expect(opened).toEqual([`/secondary-screening/${row.notification_uuid}`])
    expect(told).toEqual([])
  })

  it('opens nothing any more once the officer has gone to another page', async () => {
    const { queue, opened, openReferralCase, stopOpening } = await withReferral()
    server.controls!.disturb({ path: '/by-notification/', delayMs: 100 })
    const slow = openReferralCase(queue.row('Ada Merrow'))
    stopOpening()
    await slow
    expect(opened).toEqual([])
    await openReferralCase(queue.row('Ada Merrow'))
    expect(opened).toHaveLength(1)
  })

  it('closes the referral instead when its case was finished on another device', async () => {
    const { queue, made, opened, told, openReferralCase } = await withReferral()
    const row = queue.row('Ada Merrow')
    caseElsewhere(made.id, 'IN_PROGRESS', 'DISPOSITIONED')
    await openReferralCase(row)
    expect([opened, told]).toEqual([
      [],
      ['This case was already dispositioned on another device. Cannot resume.'],
    ])
    expect(await stored(row)).toMatchObject({ status: 'CLOSED', sync_status: 'SYNCED' })
  })

  it('finds the case that another device made of a traveller referred here', async () => {
    const { queue, opened, told, openReferralCase } = await withReferral()
    await captureScreening(officer, values('Ida Norrell'))
    await flushAll()
    await queue.loadReferralQueue()
    caseElsewhere(Number(queue.row('Ida Norrell').notification_id), 'IN_PROGRESS', 'DISPOSITIONED')
    await openReferralCase(queue.row('Ida Norrell'))
    expect([opened, told]).toEqual([[], [expect.stringMatching(/^This case was already dispositioned/)]])
  })

  it('closes the referral of a case that was finished here, also before the case has been sent', async () => {
    const { queue, opened, told, openReferralCase } = await withReferral()
    const row = queue.row('Ada Merrow')
    const held = ownCase(row.notification_uuid, { case_status: 'DISPOSITIONED', sync_status: 'UNSYNCED' })
    await dbPut('secondary_screenings', held)
    await queue.refreshShown()
    expect(await stored(row)).toMatchObject({ status: 'CLOSED' })
    // The server has not heard of the end: its word calls no traveller back.
    letMinutesPass(1)
    caseElsewhere(Number(row.notification_id), 'IN_PROGRESS')
    await queue.pullNow()
    expect(await stored(row)).toMatchObject({ status: 'CLOSED' })
    await openReferralCase(row)
    expect([opened, told]).toEqual([[], ['This case is already dispositioned. Referral closed.']])
  })

  it.each([
    ['is taken', {}, 'Referral cancelled. Primary record preserved.', false],
    ['is refused', { status: 409, body: { message: 'Too late' } }, 'Too late', true],
    ['is refused politely', { body: { success: false } }, 'Could not cancel referral.', true],
    ['meets a hot spot', { body: '<h1>Log in</h1>' }, 'Network error — referral not cancelled.', true],
    ['is lost', { drop: 'before' as const }, 'Network error — referral not cancelled.', true],
  ])('a cancellation that %s', async (_what, answer, message, isBack) => {
    const { queue, told, cancelReferral } = await withReferral()
    const row = queue.row('Ada Merrow')
    if (Object.keys(answer).length) server.controls!.disturb({ path: '/cancel', ...answer })
    const done = cancelReferral(row)
    expect(queue.names()).toEqual([])
    await done
    expect([told, queue.names()]).toEqual([[message], isBack ? ['Ada Merrow'] : []])
    expect((await stored(row))!.status).toBe(isBack ? 'OPEN' : 'CLOSED')
  })

  it('cancels no stranger whose referral has taken the number on a restored server', async () => {
    const { queue, made, told, cancelReferral } = await withReferral()
    const referrals = referralsOf(server.database)
    server.database.write(referrals.change({ ...made, client_uuid: 'stranger' }))
    await cancelReferral(queue.row('Ada Merrow'))
    expect(referrals.get(made.id)).toMatchObject({ client_uuid: 'stranger', status: 'OPEN' })
    expect(told).toEqual(['Referral not yet synced — no server record to cancel.'])
  })

  it.each(['voided', 'cancelled'])(
    'lets an officer finish the case of a traveller whose referral is %s meanwhile, and tells of it once',
    async (kind) => {
      const { queue, made, opened, openReferralCase } = await withReferral()
      const held = ownCase(made.client_uuid, { opened_by_user_id: officer.id })
      await dbPut('secondary_screenings', held)
      letMinutesPass(1)
      const { database } = server
      if (kind === 'voided')
        voidScreening(database, screeningsOf(database).get(made.screening_id)!, 'Entered twice')
      else database.write(...referralChange(database, made, 'CLOSED'))
      const heard = () => caseNoticesFor(officer.id)
      await queue.pullNow()
      await vi.waitFor(() => expect(heard()).toMatchObject([{ kind, caseUuid: held.client_uuid }]))
      forgetNotice(heard()[0]!)
      await queue.loadReferralQueue()
      await workEnds()
      expect(heard()).toEqual([])
      const row = queue.row('Ada Merrow')
      expect(row).toMatchObject({ notification_status: 'IN_PROGRESS', is_voided_primary: kind === 'voided' })
      await openReferralCase(row)
      expect(opened).toHaveLength(1)
      await dbPut('secondary_screenings', { ...held, case_status: 'DISPOSITIONED', record_version: 9 })
      await queue.pullNow()
      expect(queue.row('Ada Merrow').notification_status).toBe('CLOSED')
    },
  )

  it('sends no refused case again with every list that tells of its closed referral', async () => {
    const { queue, made } = await withReferral()
    await dbPut('secondary_screenings', ownCase(made.client_uuid, { sync_status: 'UNSYNCED' }))
    letMinutesPass(1)
    server.database.write(...referralChange(server.database, made, 'CLOSED'))
    const refusal = { status: 422, body: { success: false, message: 'The referral is closed' } }
    server.controls!.disturb({ path: '/secondary-screenings', method: 'POST', ...refusal, times: 9 })
    for (let poll = 0; poll < 3; poll += 1) {
      await queue.pullNow()
      await workEnds()
    }
    expect(server.controls!.requests('/secondary-screenings', 'POST')).toHaveLength(1)
  })

  it('closes a referral whose case a colleague has finished, also when the first look at it gets lost', async () => {
    const { queue, made } = await withReferral()
    const { id, client_uuid } = caseElsewhere(made.id, 'IN_PROGRESS')
    await dbPut('secondary_screenings', ownCase(made.client_uuid, { id, client_uuid }))
    letMinutesPass(1)
    updateCase(server.database, casesOf(server.database).get(id)!, { case_status: 'DISPOSITIONED' })
    server.controls!.disturb({ path: '/screening-records/', drop: 'before' })
    await queue.pullNow()
    await workEnds()
    expect(queue.row('Ada Merrow').notification_status).toBe('IN_PROGRESS')
    letMinutesPass(1)
    await queue.pullNow()
    await vi.waitFor(() => expect(queue.row('Ada Merrow').notification_status).toBe('CLOSED'))
    expect(caseNoticesFor(officer.id)).not.toContainEqual(expect.objectContaining({ kind: 'cancelled' }))
  })

  it('closes a cancelled referral once a colleague has finished the case', async () => {
    const { queue, made } = await withReferral()
    const { id, client_uuid } = caseElsewhere(made.id, 'IN_PROGRESS')
    const worked = ownCase(made.client_uuid, { id, client_uuid, saved_by_user_ids: [officer.id] })
    await dbPut('secondary_screenings', worked)
    letMinutesPass(1)
    server.database.write(...referralChange(server.database, made, 'CLOSED'))
    await queue.pullNow()
    await workEnds()
    expect(caseNoticesFor(officer.id)).toMatchObject([{ kind: 'cancelled' }])
    updateCase(server.database, casesOf(server.database).get(id)!, { case_status: 'DISPOSITIONED' })
    await queue.manualRefresh()
    await vi.waitFor(() => expect(queue.row('Ada Merrow').notification_status).toBe('CLOSED'))
  })

  it('only hides a referral that is cancelled offline', async () => {
    const { queue, cancelReferral } = await withReferral()
    online = false
    const row = queue.row('Ada Merrow')
    await cancelReferral(row)
    expect(queue.names()).toEqual([])
    online = true
    await queue.loadReferralQueue()
    expect(queue.names()).toEqual(['Ada Merrow'])
  })
})

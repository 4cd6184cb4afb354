import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import { accountsOf, findAccount } from '@server/accounts'
import { startServer, type RunningServer } from '@server/app'
import { alertsOf } from '@server/domain/alerts'
import { casesOf } from '@server/domain/cases'
import { referralsOf, screeningsOf } from '@server/domain/screenings'
import { caseItem } from '@server/resources/screeningRecords'
import { beginTransaction } from '@/db/connection'
import { makeRecordEnvelope } from '@/db/envelope'
import { dbDelete, dbGet, dbGetAll, dbPut } from '@/db/operations'
import type {
  CaseAlert,
  CaseExposure,
  CaseSymptom,
  PrimaryScreening,
  SecondaryCase,
  TracedContact,
} from '@/db/recordTypes'
import { STORE_NAMES, STORE_KEY_PATHS } from '@/db/schema'
import { storeCaseItems, type ServerCaseCopy } from '@/records/caseCopy'
import { rebaseCase } from '@/records/caseMerge'
import { saveCase } from '@/records/caseSave'
import { captureScreening, voidScreening, type Capture } from '@/records/primaryScreening'
import { transmitCase } from './caseTransmission'
import { flushAll, getPendingCounts, kick, resetStaleRecords } from './engine'
import { refreshCase } from './sharedCase'
import { onSyncEvent } from './events'
import { requeueLeftBehind } from './leftBehind'
import { rearmAll } from './rearm'
import { transmitScreening } from './screeningTransmission'

const officer = { id: 6, role_key: 'POE_SECONDARY', country_code: 'QL', poe_code: 'QL-ORVANECI-001' }
let signedIn: object = officer
const dataDir = mkdtempSync(join(tmpdir(), 'engine-'))
let server: RunningServer
const controls = () => server.controls!

beforeAll(async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  server = await startServer({ dataDir, testControls: true })
  vi.stubGlobal('SERVER_URL', `${server.address}/api`)
  vi.stubGlobal('sessionStorage', { getItem: () => JSON.stringify(signedIn) })
  vi.stubGlobal('__SYNC_VERBOSE__', false)
})
afterAll(async () => {
  vi.useRealTimers()
  await server.close()
  rmSync(dataDir, { recursive: true })
})
beforeEach(async () => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  signedIn = officer
  controls().reset()
  for (const store of STORE_NAMES)
    for (const record of await dbGetAll(store))
      await dbDelete(store, (record as Record<string, IDBValidKey>)[STORE_KEY_PATHS[store]]!)
})

const capture = (symptomsPresent = true): Promise<Capture> =>
  captureScreening(officer, {
    direction: 'ENTRY',
    gender: 'FEMALE',
    temperature: '38.7',
    symptomsPresent,
    name: 'Jane Doe',
    signs: [],
  })

async function openCase({ screening, referral }: Capture, fields: Partial<SecondaryCase> = {}) {
  const record = makeRecordEnvelope(officer, {
    primary_screening_id: screening.client_uuid,
    notification_id: referral!.client_uuid,
    opened_by_user_id: officer.id,
    case_status: 'IN_PROGRESS',
    traveler_gender: 'FEMALE',
    opened_at: '2026-03-01 10:00:00',
    ...fields,
  }) as SecondaryCase
  await dbPut('secondary_screenings', record)
  const symptom = { client_uuid: `s-${record.client_uuid}`, symptom_code: 'fever', is_present: 1 }
  await dbPut('secondary_symptoms', {
    ...symptom,
    secondary_screening_id: record.client_uuid,
  } as CaseSymptom)
  return record
}

const caseNow = async (uuid: string) => (await dbGet('secondary_screenings', uuid))!
const letMinutesPass = (minutes: number) => vi.setSystemTime(Date.now() + minutes * 60_000)
const pendingNow = async () =>
  Object.fromEntries((await getPendingCounts()).map(({ key, pending }) => [key, pending]))

it('carries a case that was finished offline to the server, with everything that belongs to it', async () => {
  const captured = await capture()
  const record = await openCase(captured, {
    case_status: 'DISPOSITIONED',
    final_disposition: 'REFERRED_DRRT',
    syndrome_classification: 'ACUTE_HAEMORRHAGIC_FEVER',
    triage_category: 'NON_URGENT',
  })
  await dbPut(
    'alerts',
    makeRecordEnvelope(officer, {
      secondary_screening_id: record.client_uuid,
      alert_code: 'VHF',
    }) as CaseAlert,
  )
  await dbPut('traced_contacts', {
    client_uuid: 'contact',
    created_by_user_id: officer.id,
    secondary_screening_id: record.client_uuid,
    surname: 'Roe',
    sync_status: 'UNSYNCED',
    record_version: 1,
  } as TracedContact)

  expect(await flushAll()).toMatchObject({
    secondaryP1: { pushed: 1 },
    alerts: { pushed: 1 },
    tracedContacts: { pushed: 1 },
  })
  const { id } = await caseNow(record.client_uuid)
  const held = casesOf(server.database).get(Number(id))!
  expect(held).toMatchObject({
    case_status: 'DISPOSITIONED',
    final_disposition: 'REFERRED_DRRT',
    syndrome_classification: 'ACUTE_HAEMORRHAGIC_FEVER',
    triage_category: 'NON_URGENT',
    symptoms: [{ symptom_code: 'fever', is_present: 1 }],
  })
  expect(referralsOf(server.database).get(held.referral_id)?.status).toBe('CLOSED')
  for (const path of ['/alerts', '/traced-contacts'])
    expect(controls().requests(path)[0]?.body).toMatchObject({ secondary_screening_id: id })
  expect(Object.values(await pendingNow())).toEqual([0, 0, 0, 0, 0])
})

describe('a look at the server may only help', () => {
  const LOOKS = { path: '/', method: 'GET', times: 999 }
  const raiseAlert = (record: SecondaryCase, alert_code = 'VHF') =>
    dbPut(
      'alerts',
      makeRecordEnvelope(officer, { secondary_screening_id: record.client_uuid, alert_code }) as CaseAlert,
    )
  const there = ({ client_uuid }: SecondaryCase) => {
    const [held] = casesOf(server.database).where('client_uuid', client_uuid)
    return { held: held!, alerts: alertsOf(server.database).where('case_id', held!.id) }
  }
  const ENDING = { case_status: 'DISPOSITIONED', dispositioned_at: '2026-03-01 11:00:00' } as const
  /** Longer than the engine waits for any look. */
  async function flushForMinutes() {
    for (let pass = 0; pass < 6; pass += 1) {
      await flushAll()
      letMinutesPass(1)
    }
  }

  it.each([200, 400, 403, 404, 405, 409, 422, 500])(
    'a case, its changes and its alerts arrive where every question is answered %i',
    async (status) => {
      controls().disturb({ ...LOOKS, status })
      const record = await openCase(await capture())
      await flushForMinutes()
      await saveCase({ held: await caseNow(record.client_uuid), fields: { officer_notes: 'Late' } })
      await raiseAlert(record)
      await flushForMinutes()
      const { held, alerts } = there(record)
      expect(held).toMatchObject({ officer_notes: 'Late', symptoms: [{ symptom_code: 'fever' }] })
      expect(alerts).toHaveLength(1)
      expect(Object.values(await pendingNow())).toEqual([0, 0, 0, 0, 0])
    },
  )

  it.each([
    ['ends here where nothing else is seen of it', 422, 'CLOSED'],
    ['goes on where it is seen in progress', undefined, 'IN_PROGRESS'],
  ])('a case of which the server says "closed" %s', async (_, status, case_status) => {
    const record = await openCase(await capture())
    await flushAll()
    await saveCase({ held: await caseNow(record.client_uuid), fields: { officer_notes: 'Late' } })
    if (status) controls().disturb({ ...LOOKS, status })
    const body = { success: false, message: 'The referral is CLOSED' }
    controls().disturb({ path: '/sync', method: 'POST', status: 409, body, times: 99 })
    await flushAll()
    const { id } = there(record).held
    expect(await caseNow(record.client_uuid)).toMatchObject({ id, case_status, officer_notes: 'Late' })
  })

  it('an alert that was refused once goes out, also when its finished case seemed lost for a moment', async () => {
    const record = await openCase(await capture(), ENDING)
    await flushAll()
    await raiseAlert(record)
    const refusal = { success: false, message: 'No' }
    controls().disturb({ path: '/alerts', method: 'POST', status: 422, body: refusal })
    controls().disturb({ path: '/screening-records', status: 404 })
    await flushForMinutes()
    expect(there(record).alerts).toHaveLength(1)
  })

  it('an ending whose answer was lost stays, also when a restored server lists the case as it was before', async () => {
    const record = await openCase(await capture())
    await flushAll()
    const save = async (fields: Partial<SecondaryCase>) => {
      await saveCase({ held: await caseNow(record.client_uuid), fields })
      controls().disturb({ path: '/sync', method: 'POST', drop: 'after' })
      await flushAll()
    }
    await save({ officer_notes: 'Late' })
    const before = caseItem(server.database, there(record).held)
    await save(ENDING)
    await flushForMinutes()
    await storeCaseItems([before])
    expect(await caseNow(record.client_uuid)).toMatchObject({ case_status: 'DISPOSITIONED' })
  })

  it('a restored server gets the case that it has lost, whole, and the alert that asks for it', async () => {
    const record = await openCase(await capture(), { phone_number: '+1' })
    await flushAll()
    const { held } = there(record)
    server.database.write(
      casesOf(server.database).change({ ...held, client_uuid: 'a stranger', referral_id: 0 }),
    )
    letMinutesPass(1)
    const lost = { ...(await caseNow(record.client_uuid)), id: 9999, server_id: 9999 }
    await dbPut('secondary_screenings', lost)
    await saveCase({ held: lost, fields: { officer_notes: 'Late' } })
    await raiseAlert(record)
    // The answer to its new opening gets lost, and then it gets through at the second try only.
    controls().disturb({ path: '/9999/sync', status: 404 })
    controls().disturb({ path: '/secondary-screenings', method: 'POST', drop: 'after' })
    controls().disturb({ path: '/sync', method: 'POST' })
    controls().disturb({ path: '/sync', method: 'POST', drop: 'before' })
    await flushForMinutes()
    expect(there(record).held).toMatchObject({
      phone_number: '+1',
      officer_notes: 'Late',
      symptoms: [{ symptom_code: 'fever' }],
    })
    expect(there(record).alerts).toHaveLength(1)
  })
})

it('hears what a colleague did to a case also from a server that counts versions on its own', async () => {
  const record = await openCase(await capture())
  for (const officer_notes of ['It', 'is', 'late'])
    await saveCase({ held: await caseNow(record.client_uuid), fields: { officer_notes } })
  const told = { success: true, data: { record_version: 1 } }
  controls().disturb({ path: '/sync', method: 'POST', body: told })
  await flushAll()
  const cases = casesOf(server.database)
  const news = { phone_number: '+1', record_version: 2 }
  server.database.write(cases.change({ ...cases.where('client_uuid', record.client_uuid)[0]!, ...news }))
  await refreshCase(record.client_uuid)
  expect(await caseNow(record.client_uuid)).toMatchObject({ phone_number: '+1', server_version: 2 })
})

it('takes no server for a restored one that has told no version of a case', async () => {
  const record = await openCase(await capture())
  await saveCase({ held: await caseNow(record.client_uuid), fields: { phone_number: '+1' } })
  await flushAll()
  await dbPut('secondary_screenings', { ...(await caseNow(record.client_uuid)), told_version: undefined })
  const cases = casesOf(server.database)
  const news = { phone_number: null, record_version: 1 }
  server.database.write(cases.change({ ...cases.where('client_uuid', record.client_uuid)[0]!, ...news }))
  await refreshCase(record.client_uuid)
  expect(await caseNow(record.client_uuid)).toMatchObject({ sync_status: 'SYNCED' })
})

it('sends a screening that was late before its case', async () => {
  const record = await openCase(await capture())
  controls().disturb({ path: '/primary-screenings', drop: 'before' })
  await flushAll()
  expect((await caseNow(record.client_uuid)).sync_status).toBe('SYNCED')
})

describe('a full case', () => {
  const FULL_CASE = { path: '/sync', method: 'POST' }

  it.each([
    {
      answer: { status: 409, body: { success: false, message: 'Invalid status transition' } },
      again: 'at once',
    },
    { answer: { status: 200, body: { success: true, meta: { stale_write: '1' } } }, again: 'at once' },
    {
      answer: { status: 404, body: { success: false, message: 'There is no such case.' } },
      again: 'at once',
    },
    { answer: { status: 503 }, again: 'soon' },
    { answer: { status: 429, body: { success: false, message: 'Too many' } }, again: 'soon' },
    { answer: { status: 409, body: '<title>The proxy is confused</title>' }, again: 'soon' },
    { answer: { status: 422, body: { success: false, message: 'No' } }, again: 'after three minutes' },
  ])('that is answered $answer.status is read and sent again $again', async ({ answer, again }) => {
    const record = await openCase(await capture(), { case_status: 'DISPOSITIONED' })
    // The first request moves the server's case out of OPEN.
    controls().disturb(FULL_CASE)
    controls().disturb({ ...FULL_CASE, ...answer })
    const isSentAfter = async (minutes: number) => {
      letMinutesPass(minutes)
      await flushAll()
      return (await caseNow(record.client_uuid)).sync_status === 'SYNCED'
    }
    expect(await isSentAfter(0)).toBe(again === 'at once')
    expect(await isSentAfter(2)).toBe(again !== 'after three minutes')
    expect(await isSentAfter(2)).toBe(true)
    const { id } = await caseNow(record.client_uuid)
    expect(casesOf(server.database).get(Number(id))?.case_status).toBe('DISPOSITIONED')
  })

  it('goes above the version that the server holds, also where its reader is told the state alone', async () => {
    const record = await openCase(await capture())
    await flushAll()
    const { id } = await caseNow(record.client_uuid)
    const [held] = casesOf(server.database).where('client_uuid', record.client_uuid)
    server.database.write(casesOf(server.database).change({ ...held!, record_version: 90 }))
    await saveCase({ held: record, fields: { traveler_full_name: 'Jane Doe' } })
    controls().disturb({ path: '/screening-records', status: 403, times: 9 })
    const state = { success: true, data: { id, case_status: 'IN_PROGRESS' } }
    controls().disturb({ path: `/secondary-screenings/${id}`, method: 'GET', body: state, times: 9 })
    await flushAll()
    expect(casesOf(server.database).get(Number(id))).toMatchObject({
      traveler_full_name: 'Jane Doe',
      symptoms: [{ symptom_code: 'fever' }],
    })
  })

  it('that the server goes on refusing waits, however often it is wanted', async () => {
    const record = await openCase(await capture(), { case_status: 'DISPOSITIONED' })
    controls().disturb(FULL_CASE)
    controls().disturb({ ...FULL_CASE, status: 409, body: { success: false, message: 'No' }, times: 99 })
    await flushAll()
    const { last_sync_error, last_sync_attempt_at } = await caseNow(record.client_uuid)
    expect(last_sync_error).toBe('No')
    letMinutesPass(1)
    await transmitCase(record.client_uuid, { userId: officer.id!, codes: 'stored' })
    expect((await caseNow(record.client_uuid)).last_sync_attempt_at).toBe(last_sync_attempt_at)
  })

  it('is not sent when one of its lists cannot be read', async () => {
    vi.spyOn(console, 'warn').mockImplementation(() => {})
    const record = await openCase(await capture())
    const read = vi.spyOn(IDBIndex.prototype, 'getAll').mockImplementation(() => {
      throw new DOMException('The disk is broken', 'DataError')
    })
    await flushAll()
    read.mockRestore()
    expect(controls().requests('/sync')).toEqual([])
    expect((await caseNow(record.client_uuid)).sync_status).toBe('UNSYNCED')
  })

  it('is sent again when one of its lists was saved while it was under way', async () => {
    const record = await openCase(await capture())
    controls().disturb({ ...FULL_CASE, delayMs: 600 })
    const pass = flushAll()
    await vi.waitFor(() => expect(controls().requests('/sync')).toHaveLength(1))
    const exposure = { client_uuid: 'e', exposure_code: 'sick_contact', response: 'YES' } as CaseExposure
    await saveCase({ held: record, fields: {}, lists: { exposures: [exposure] } })
    await pass
    letMinutesPass(1)
    await flushAll()
    const { id, sync_status } = await caseNow(record.client_uuid)
    expect(sync_status).toBe('SYNCED')
    expect(casesOf(server.database).get(Number(id))?.exposures).toMatchObject([
      { exposure_code: 'sick_contact' },
    ])
  })

  it('writes over nothing that its reader may not see there', async () => {
    const record = await openCase(await capture())
    await flushAll()
    const [held] = casesOf(server.database).where('client_uuid', record.client_uuid)
    const exposures = [{ id: 1, client_uuid: 'e', exposure_code: 'sick_contact', response: 'YES' }]
    server.database.write(casesOf(server.database).change({ ...held!, exposures, phone_number: '+1' }))
    await saveCase({ held: record, fields: { officer_notes: 'Seen' } })
    controls().disturb({ path: '/screening-records', status: 404 })
    await flushAll()
    expect(casesOf(server.database).get(held!.id)).toMatchObject({
      officer_notes: 'Seen',
      phone_number: '+1',
      exposures,
      symptoms: [{ symptom_code: 'fever' }],
    })
  })

  it.each([
    ['stored without saying which version it is', {}],
    ['of a record that the server had refused before', { last_synced_record_version: 5, _4xx_streak: 1 }],
  ])("never goes out from a truncated copy of another device's case, %s", async (_, fields) => {
    const record = await openCase(await capture(), {
      id: 77,
      case_status: 'CLOSED',
      sync_status: 'SYNCED',
      device_id: 'another',
      record_version: 5,
      ...fields,
    })
    await requeueLeftBehind()
    await resetStaleRecords()
    await flushAll()
    expect(controls().requests('/secondary-screenings')).toEqual([])
    expect(await caseNow(record.client_uuid)).toMatchObject({ sync_status: 'SYNCED', record_version: 5 })
  })
})

it('leaves everything as it is while nobody of that country is signed in', async () => {
  const { screening } = await capture()
  for (const user of [{}, { id: 9, country_code: 'QT' }]) {
    signedIn = user
    expect(await flushAll()).toMatchObject({ primary: { pushed: 0, deferred: 1, errored: 0 } })
  }
  expect(controls().requests()).toEqual([])
  expect(await dbGet('primary_screenings', screening.client_uuid)).toEqual(screening)
})

it('asks the server once more for a referral whose number got lost on the way', async () => {
  const { screening, referral } = await capture()
  await flushAll()
  const answered = (await dbGet('notifications', referral!.client_uuid))!
  await dbPut('notifications', { ...referral!, record_version: 9 })
  for (let pass = 0; pass < 4; pass += 1) {
    await flushAll()
    letMinutesPass(5)
  }
  expect(await dbGet('notifications', referral!.client_uuid)).toMatchObject({
    id: answered.id,
    sync_status: 'SYNCED',
  })
  expect(controls().requests('/primary-screenings')).toHaveLength(2)
  expect(screeningsOf(server.database).where('client_uuid', screening.client_uuid)).toHaveLength(1)
})

const contactOf = (record: SecondaryCase) =>
  ({
    client_uuid: `contact-${record.client_uuid}`,
    created_by_user_id: officer.id,
    secondary_screening_id: record.client_uuid,
    surname: 'Roe',
    sync_status: 'UNSYNCED',
    record_version: 1,
  }) as TracedContact

it('sends a contact again that was faster than its case', async () => {
  const record = await openCase(await capture())
  const contact = contactOf(record)
  await dbPut('traced_contacts', contact)
  controls().disturb({ path: '/secondary-screenings', status: 503 })
  await flushAll()
  const caseIds = () =>
    controls()
      .requests('/traced-contacts')
      .map(({ body }) => (body as TracedContact).secondary_screening_id)
  expect(caseIds()).toEqual([null])
  // While the case is away the contact waits, and costs nothing.
  const waiting = await dbGet('traced_contacts', contact.client_uuid)
  await flushAll()
  expect(await dbGet('traced_contacts', contact.client_uuid)).toEqual(waiting)
  letMinutesPass(5)
  await flushAll()
  await flushAll()
  expect(caseIds()).toEqual([null, (await caseNow(record.client_uuid)).id])
  expect((await dbGet('traced_contacts', contact.client_uuid))?.sync_status).toBe('SYNCED')
})

it('writes over no stranger whose case has taken the number of one that the server lost', async () => {
  const record = await openCase(await capture())
  const sentBefore = makeRecordEnvelope(officer, {
    alert_code: 'SENT_BEFORE',
    secondary_screening_id: record.client_uuid,
  }) as CaseAlert
  await dbPut('alerts', sentBefore)
  await flushAll()
  controls().reset()
  const cases = casesOf(server.database)
  const [held] = cases.where('client_uuid', record.client_uuid)
  await capture()
  await flushAll()
  const { id: referral_id, screening_id } = [...referralsOf(server.database).all()].at(-1)!
  const stranger = { ...held!, client_uuid: `stranger-${held!.id}`, referral_id, screening_id }
  server.database.write(cases.change(stranger))
  letMinutesPass(60)
  await dbPut('secondary_screenings', {
    ...(await caseNow(record.client_uuid)),
    case_status: 'DISPOSITIONED',
    sync_status: 'UNSYNCED',
    record_version: 50,
  })
  await dbPut('alerts', {
    ...makeRecordEnvelope(officer, { alert_code: 'VHF', secondary_screening_id: record.client_uuid }),
  } as CaseAlert)
  await flushAll()
  expect(cases.get(held!.id)).toEqual(stranger)
  const [anew] = cases.where('client_uuid', record.client_uuid)
  expect(anew).toMatchObject({ case_status: 'DISPOSITIONED' })
  // What hung on the lost case is lost too, and goes there again.
  const alerts = controls()
    .requests('/alerts')
    .filter(({ method }) => method === 'POST')
  expect(alerts.map(({ body }) => (body as CaseAlert).alert_code).sort()).toEqual(['SENT_BEFORE', 'VHF'])
  for (const { body } of alerts) expect(body).toMatchObject({ secondary_screening_id: anew!.id })
})

const raiseAlert = async (record: SecondaryCase, alert_code: string, risk_level: CaseAlert['risk_level']) => {
  const fields = { alert_code, risk_level, secondary_screening_id: record.client_uuid }
  await dbPut('alerts', makeRecordEnvelope(officer, fields) as CaseAlert)
}

it('brings the gravest alert there first, before lesser ones and a long queue of travellers', async () => {
  for (let traveller = 0; traveller < 60; traveller += 1) await capture(traveller % 2 === 0)
  for (const at of [1, 2, 3])
    await raiseAlert(await openCase(await capture(), { client_uuid: `${at}` }), `${at}`, 'HIGH')
  await raiseAlert(await openCase(await capture(), { client_uuid: 'zzz' }), 'VHF', 'CRITICAL')
  const told = await flushAll()
  expect(told).toMatchObject({ primary: { pushed: 60 }, alerts: { pushed: 4 } })
  expect(Object.keys(told)[0]).toBe('primary')
  const sent = controls().requests('', 'POST')
  expect(sent.findIndex(({ path }) => path.endsWith('/alerts'))).toBeLessThan(5)
  expect(controls().requests('/alerts', 'POST')[0]?.body).toMatchObject({ alert_code: 'VHF' })
  expect(controls().requests('/primary-screenings')).toHaveLength(64)
})

it('soon leaves a server alone that answers nothing, and goes on where it was once it does', async () => {
  for (let traveller = 0; traveller < 60; traveller += 1) await capture(traveller % 2 === 0)
  await raiseAlert(await openCase(await capture()), 'VHF', 'CRITICAL')
  controls().disturb({ path: '', status: 503, times: Infinity })
  await flushAll()
  await flushAll()
  expect(controls().requests().length).toBeLessThan(15)
  expect(await getPendingCounts()).toMatchObject([{ pending: 61, stuck4xx: 0 }, {}, { stuck4xx: 0 }, {}, {}])
  controls().reset()
  letMinutesPass(1)
  await flushAll()
  expect(Object.values(await pendingNow())).toEqual([0, 0, 0, 0, 0])
  // The referred go before most others all the same.
  const bodies = controls()
    .requests('/primary-screenings', 'POST')
    .map(({ body }) => body as PrimaryScreening)
  expect(bodies.slice(0, 38).filter(({ symptoms_present }) => symptoms_present)).toHaveLength(31)
})

it('asks a silent server about the cases of a few alerts, not of all', async () => {
  const record = await openCase(await capture())
  await flushAll()
  for (let at = 0; at < 20; at += 1) await raiseAlert(record, `${at}`, 'HIGH')
  controls().reset()
  controls().disturb({ path: '', status: 503, times: Infinity })
  await flushAll()
  expect(controls().requests().length).toBeLessThan(10)
  expect(await flushAll()).toMatchObject({ alerts: { deferred: 5 } })
})

it.each([
  ['well', 0],
  ['ill', 12],
  ['well', 7],
])('gives %s travellers a turn behind seven that break the server, %i of all ill', async (_who, ill) => {
  const captured = []
  for (let traveller = 0; traveller < 12; traveller += 1) captured.push(await capture(traveller < ill))
  // In the order in which they go.
  const keyOf = ({ screening, referral }: Capture) => (referral ?? screening).client_uuid
  captured.sort(
    (one, other) => Number(!one.referral) - Number(!other.referral) || keyOf(one).localeCompare(keyOf(other)),
  )
  const broken = captured.slice(0, 7).map(({ screening }) => screening.client_uuid)
  const send = fetch
  vi.stubGlobal('fetch', (address: string, options?: RequestInit) =>
    broken.some((uuid) => String(options?.body).includes(uuid))
      ? Promise.resolve(Response.json({ success: false }, { status: 500 }))
      : send(address, options),
  )
  for (let pass = 0; pass < 3; pass += 1) {
    await flushAll()
    letMinutesPass(10)
  }
  vi.stubGlobal('fetch', send)
  expect(await pendingNow()).toMatchObject({ primary_screenings: 7 })
})

it('brings travellers there past cases that the server has trouble with', async () => {
  for (let opened = 0; opened < 7; opened += 1) {
    await raiseAlert(await openCase(await capture()), 'VHF', 'CRITICAL')
    await capture(false)
  }
  controls().disturb({ path: '/secondary-screenings', status: 500, times: Infinity })
  await flushAll()
  expect(await pendingNow()).toMatchObject({ primary_screenings: 0, secondary_screenings: 7 })
})

it('sends a traveller, the case and its alert from a device whose storage is full, each once', async () => {
  const record = await openCase(await capture(), { case_status: 'DISPOSITIONED' })
  await raiseAlert(record, 'VHF', 'CRITICAL')
  await capture(false)
  controls().disturb({ path: '/primary-screenings', status: 503, times: 1 })
  const { put } = IDBObjectStore.prototype
  const { commit } = IDBTransaction.prototype
  const spoilt = new WeakSet<IDBTransaction>()
  vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(function (this: IDBObjectStore, value) {
    spoilt.add(this.transaction)
    return put.call(this, value)
  })
  vi.spyOn(IDBTransaction.prototype, 'commit').mockImplementation(function (this: IDBTransaction) {
    if (spoilt.has(this))
      (this as unknown as { _abort: (error: string) => void })._abort('QuotaExceededError')
    else commit.call(this)
  })
  await flushAll()
  // What a record waits for is told all the same.
  expect(await caseNow(record.client_uuid)).toMatchObject({ last_sync_error: 'Refused by a test' })
  for (let pass = 0; pass < 3; pass += 1) {
    letMinutesPass(1)
    await flushAll()
  }
  vi.mocked(IDBObjectStore.prototype.put).mockRestore()
  vi.mocked(IDBTransaction.prototype.commit).mockRestore()
  expect(casesOf(server.database).where('client_uuid', record.client_uuid)).toMatchObject([
    { case_status: 'DISPOSITIONED', symptoms: [{ symptom_code: 'fever' }] },
  ])
  expect(controls().requests('/alerts', 'POST')).toHaveLength(1)
  expect(controls().requests('/primary-screenings', 'POST')).toHaveLength(3)
  expect(Object.values(await pendingNow())).toEqual([0, 0, 0, 0, 0])
})

it('of an officer who was moved to another post sends the ending and the alert, and no list that he can not read', async () => {
  const record = await openCase(await capture())
  await flushAll()
  const cases = casesOf(server.database)
  const [held] = cases.where('client_uuid', record.client_uuid)
  const found = [{ ...held!.symptoms[0]!, symptom_code: 'bleeding', client_uuid: 'of a colleague' }]
  server.database.write(
    cases.change({
      ...held!,
      symptoms: [...held!.symptoms, ...found],
      record_version: held!.record_version + 1,
    }),
  )
  const symptoms = ['fever', 'cough'].map((symptom_code) => ({
    client_uuid: symptom_code,
    symptom_code,
    is_present: 1,
  })) as CaseSymptom[]
  const ending = { case_status: 'DISPOSITIONED', final_disposition: 'REFERRED_DRRT', risk_level: 'CRITICAL' }
  await saveCase({
    held: await caseNow(record.client_uuid),
    fields: ending as Partial<SecondaryCase>,
    lists: { symptoms },
  })
  await raiseAlert(record, 'VHF', 'CRITICAL')
  const accounts = accountsOf(server.database)
  const account = accounts.get(officer.id)!
  signedIn = { ...officer, poe_code: 'QL-KESTREL-001' }
  server.database.write(accounts.change({ ...account, poe_code: 'QL-KESTREL-001' }))
  for (let pass = 0; pass < 3; pass += 1) {
    letMinutesPass(1)
    await flushAll()
  }
  server.database.write(accounts.change(account))
  expect(controls().requests('/alerts', 'POST')).toHaveLength(1)
  expect(cases.get(held!.id)).toMatchObject({
    case_status: 'DISPOSITIONED',
    symptoms: [{ symptom_code: 'fever' }, { symptom_code: 'bleeding' }],
  })
})

it('takes no entry back with a look that is older than what an officer of another post has sent in another tab', async () => {
  const record = await openCase(await capture())
  await flushAll()
  const [there] = casesOf(server.database).where('client_uuid', record.client_uuid)
  const symptoms = [{ client_uuid: 'cough', symptom_code: 'cough', is_present: 1 }] as CaseSymptom[]
  const fields = { closest_landmark: 'Old mill' }
  await saveCase({ held: await caseNow(record.client_uuid), fields, lists: { symptoms } })
  const asked = await caseNow(record.client_uuid)
  signedIn = findAccount(server.database, 'screener')!
  letMinutesPass(1)
  await flushAll()
  await rebaseCase(asked, there as ServerCaseCopy)
  expect(await caseNow(record.client_uuid)).toMatchObject(fields)
})

it('finds a case that a tab stored which ended before it could say so', async () => {
  const record = await openCase(await capture())
  await flushAll()
  const stored = {
    ...(await caseNow(record.client_uuid)),
    case_status: 'DISPOSITIONED',
    sync_status: 'UNSYNCED',
  }
  const unannounced = await beginTransaction('secondary_screenings', 'readwrite')
  await unannounced.objectStore('secondary_screenings').put({ ...stored, record_version: 90 })
  letMinutesPass(1)
  await flushAll('focus')
  expect(casesOf(server.database).where('client_uuid', record.client_uuid)).toMatchObject([
    { case_status: 'DISPOSITIONED' },
  ])
})

it('sends what lies behind a damaged record', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const captured = [await capture(false), await capture(false), await capture(false)]
  const [damaged, ...others] = captured.map(({ screening }) => screening.client_uuid).sort()
  const { get } = IDBObjectStore.prototype
  vi.spyOn(IDBObjectStore.prototype, 'get').mockImplementation(function (this: IDBObjectStore, key) {
    if (key === damaged) throw new DOMException('Failed to read large value', 'DataError')
    return get.call(this, key)
  })
  expect(await flushAll()).toMatchObject({ primary: { pushed: 2 } })
  expect(
    controls()
      .requests('/primary-screenings')
      .map(({ body }) => (body as PrimaryScreening).client_uuid),
  ).toEqual(others)
})

it('writes an alert that waits for its case once, not at every pass', async () => {
  const alert = makeRecordEnvelope(officer, { secondary_screening_id: 'later', alert_code: 'VHF' })
  await dbPut('alerts', alert as CaseAlert)
  await flushAll()
  const waiting = await dbGet('alerts', alert.client_uuid)
  expect(waiting?.last_sync_error).toBe('alert deferred — secondary phase 1 not done')
  await flushAll()
  expect(await dbGet('alerts', alert.client_uuid)).toEqual(waiting)
})

it('sends what the server refused only after a long wait, or when asked to', async () => {
  const { screening } = await capture(false)
  controls().disturb({
    path: '/primary-screenings',
    status: 422,
    body: { success: false, message: 'No gender' },
  })
  const events: string[] = []
  const stop = onSyncEvent((event, payload) => events.push(`${event} ${JSON.stringify(payload)}`))
  await flushAll()
  letMinutesPass(2)
  expect(await flushAll()).toMatchObject({ primary: { deferred: 1 } })
  expect((await getPendingCounts())[0]).toMatchObject({ pending: 1, withError: 1, stuck4xx: 1 })
  expect(await resetStaleRecords()).toBe(1)
  expect(await flushAll()).toMatchObject({ primary: { pushed: 1 } })
  stop()
  expect(events.join()).toContain('"message":"No gender"')
  expect(events.join()).not.toContain(screening.traveler_full_name)
})

it('keeps what an officer captured whose account is switched off, until it is on again', async () => {
  const { screening } = await capture(false)
  controls().disturb({ path: '/primary-screenings', status: 401, times: 5 })
  for (let tries = 0; tries < 5; tries += 1)
    await transmitScreening(screening.client_uuid, { refusedAs: 'FAILED' })
  letMinutesPass(4)
  expect(await flushAll()).toMatchObject({ primary: { pushed: 1 } })
})

it('brings a void, with a correction before it, to a server that has lost the record', async () => {
  const { screening } = await capture()
  await flushAll()
  const now = (await dbGet('primary_screenings', screening.client_uuid))!
  const corrected = { ...now, traveler_full_name: 'Jane Roe', record_version: now.record_version + 1 }
  await dbPut('primary_screenings', corrected)
  await voidScreening(screening.client_uuid, 'Entered twice by mistake')
  controls().disturb({ path: '/void', status: 404 })
  for (let pass = 0; pass < 2; pass += 1) {
    letMinutesPass(4)
    await flushAll()
  }
  expect(screeningsOf(server.database).where('client_uuid', screening.client_uuid)).toMatchObject([
    { record_status: 'VOIDED', traveler_full_name: 'Jane Roe' },
  ])
  expect(controls().requests('/primary-screenings')).toHaveLength(3)
})

it.each([
  ['captured here', {}],
  ['captured on another device', { created_by_user_id: undefined }],
])('voids no stranger: a restored server has given the number of one %s anew', async (_name, fields) => {
  const { screening } = await capture(false)
  await flushAll()
  const [held] = screeningsOf(server.database).where('client_uuid', screening.client_uuid)
  const stranger = `stranger-${held!.id}`
  server.database.write(screeningsOf(server.database).change({ ...held!, client_uuid: stranger }))
  await dbPut('primary_screenings', {
    ...(await dbGet('primary_screenings', screening.client_uuid))!,
    ...(fields as Partial<PrimaryScreening>),
  })
  await voidScreening(screening.client_uuid, 'Entered twice by mistake')
  letMinutesPass(4)
  await flushAll()
  const statusOf = (uuid: string) =>
    screeningsOf(server.database)
      .where('client_uuid', uuid)
      .map(({ record_status }) => record_status)
  expect(statusOf(stranger)).toEqual(['COMPLETED'])
  expect(statusOf(screening.client_uuid)).toEqual(['VOIDED'])
})

it('puts back into the queue what other uploaders gave up on', async () => {
  const { screening } = await capture(false)
  await dbPut('primary_screenings', { ...screening, sync_status: 'FAILED', sync_attempt_count: 3 })
  const edited = await openCase(await capture(), {
    id: 5,
    case_status: 'CLOSED',
    sync_status: 'SYNCED',
    record_version: 3,
    last_synced_record_version: 2,
  })
  await rearmAll()
  await requeueLeftBehind()
  const queued = { sync_status: 'UNSYNCED', sync_attempt_count: 0 }
  expect(await dbGet('primary_screenings', screening.client_uuid)).toMatchObject(queued)
  expect(await caseNow(edited.client_uuid)).toMatchObject(queued)
})

it('leaves damaged records alone until their officer has decided', async () => {
  const captured = await capture()
  const damaged = { sync_status: 'FAILED', sync_attempt_count: 4 } as const
  await dbPut('primary_screenings', { ...captured.screening, ...damaged })
  const record = await openCase(await capture(), { id: 1, ...damaged } as Partial<SecondaryCase>)
  await rearmAll()
  await flushAll()
  expect(await dbGet('primary_screenings', captured.screening.client_uuid)).toMatchObject(damaged)
  expect(await caseNow(record.client_uuid)).toMatchObject(damaged)
})

it('reads no synchronised record to know what waits', async () => {
  for (let traveller = 0; traveller < 3; traveller += 1) await capture()
  await flushAll()
  await flushAll()
  expect((await getPendingCounts())[0]).toMatchObject({ pending: 0, synced: 3 })
  const reads = (['get', 'getAll', 'openCursor'] as const).flatMap((name) => [
    vi.spyOn(IDBObjectStore.prototype, name),
    ...(name === 'get' ? [] : [vi.spyOn(IDBIndex.prototype, name)]),
  ])
  const countReads = () => reads.reduce((sum, { mock }) => sum + mock.calls.length, 0)
  await flushAll()
  await getPendingCounts()
  expect(countReads()).toBe(0)

  const { screening } = await capture(false)
  expect((await getPendingCounts())[0]).toMatchObject({ pending: 1, synced: 3 })
  expect(countReads()).toBe(1)
  await dbDelete('primary_screenings', screening.client_uuid)
  expect((await getPendingCounts())[0]).toMatchObject({ pending: 0, synced: 3 })
})

it('makes one pass of a burst of kicks', async () => {
  const passes: unknown[] = []
  const stop = onSyncEvent((event, { reason }) => event === 'flush-start' && passes.push(reason))
  for (const reason of ['first', 'second', 'third']) kick(reason)
  await vi.waitFor(() => expect(passes).toEqual(['first']))
  stop()
})

import { appendFileSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { startServer, type RunningServer } from './app'

let dataDir: string
let server: RunningServer

const start = async () => {
  server = await startServer({ dataDir, siteDir: join(dataDir, 'site'), testControls: true })
}

beforeEach(async () => {
  dataDir = mkdtempSync(join(tmpdir(), 'stand-in-'))
  mkdirSync(join(dataDir, 'site/assets'), { recursive: true })
  writeFileSync(join(dataDir, 'site/index.html'), 'the shell')
  writeFileSync(join(dataDir, 'site/assets/main-1a2b.js'), 'the script')
  await start()
})
afterEach(async () => {
  await server.close()
  rmSync(dataDir, { recursive: true })
})

const PRIMARY = 5
const SECONDARY = 6

async function send(method: string, path: string, body?: object) {
  const answer = await fetch(`${server.address}/api${path}`, {
    method,
    headers: { 'Content-Type': 'application/json' },
    body: body && JSON.stringify(body),
  })
  return { status: answer.status, ...(await answer.json()) }
}
const post = (path: string, body: object) => send('POST', path, body)
const get = (path: string, user = SECONDARY) =>
  send('GET', `${path}${path.includes('?') ? '&' : '?'}user_id=${user}`)

const screening = (client_uuid: string, more: object = {}) => ({
  client_uuid,
  captured_by_user_id: PRIMARY,
  gender: 'FEMALE',
  traveler_full_name: 'Ada Merrow',
  temperature_value: 38.7,
  temperature_unit: 'C',
  symptoms_present: 1,
  captured_at: new Date().toISOString().slice(0, 19).replace('T', ' '),
  quick_symptoms_json: '["cardinal:cough"]',
  record_version: 2,
  country_code: 'QL',
  poe_code: 'QL-ORVANECI-001',
  ...more,
})

async function openCase(notification_id: unknown, primary_screening_id: unknown = 'unknown') {
  const answer = await post('/secondary-screenings', {
    client_uuid: 'case-1',
    notification_id,
    primary_screening_id,
    opened_by_user_id: SECONDARY,
    record_version: 2,
  })
  return answer.data?.id as number
}
const sync = (id: number, body: object) => post(`/secondary-screenings/${id}/sync`, body)

test('a screening sent again is the same screening with the same referral, and keeps what the repeat omits', async () => {
  const first = await post('/primary-screenings', screening('s-1'))
  const { quick_symptoms_json: _left, ...rest } = screening('s-1', { record_version: 4 })
  const again = await post('/primary-screenings', rest)

  expect(again.data).toMatchObject({ id: first.data.id, notification: { id: first.data.notification.id } })
  const { items, total } = (await get('/primary-records')).data
  expect(total).toBe(1)
  expect(items[0]).toMatchObject({ quick_symptoms_json: '["cardinal:cough"]', record_version: 4 })
  const queue = (await get('/referral-queue?status=ALL')).data
  expect(queue.items).toHaveLength(1)
  expect(queue.items[0]).toMatchObject({
    primary_uuid: 's-1',
    priority: 'CRITICAL',
    notification_status: 'OPEN',
  })
})

test('an answer dropped after the record was stored leaves one record behind', async () => {
  server.controls!.disturb({ path: '/primary-screenings', drop: 'after' })
  await expect(post('/primary-screenings', screening('s-1'))).rejects.toThrow()
  server.controls!.disturb({ path: '/primary-screenings', drop: 'before' })
  await expect(post('/primary-screenings', screening('s-2'))).rejects.toThrow()

  expect((await get('/primary-records')).data.items).toMatchObject([{ client_uuid: 's-1' }])
  expect((await post('/primary-screenings', screening('s-1'))).data.id).toBe(1)
  expect(server.controls!.requests('/primary-screenings').map(({ status }) => status)).toEqual([0, 0, 200])
})

test('a restart loses no record, also after a crash in the middle of a write', async () => {
  await post('/primary-screenings', screening('s-1'))
  await openCase('made-on-the-device', 's-1')
  await server.close()
  appendFileSync(join(dataDir, 'records.jsonl'), '[["screenings",{"id":2,"client_uu')
  await start()

  await post('/primary-screenings', screening('s-2'))
  await server.close()
  await start()
  expect((await get('/primary-records')).data.total).toBe(2)
  expect((await get('/secondary-screenings/by-notification/made-on-the-device')).data.client_uuid).toBe(
    'case-1',
  )
})

test('a void reaches the device that captured the traveller, and closes the referral', async () => {
  const { data } = await post('/primary-screenings', screening('s-1'))
  const voidAs = (user_id?: number) =>
    send('PATCH', `/primary-records/${data.id}/void`, { user_id, void_reason: 'Entered twice' })
  const ELSEWHERE = 8
  expect([(await voidAs()).status, (await voidAs(ELSEWHERE)).status]).toEqual([401, 404])
  const voided = await voidAs(PRIMARY)
  expect(voided.data).toMatchObject({
    record_status: 'VOIDED',
    can_void: false,
    notification: { status: 'CLOSED' },
  })
  expect(voided.data.record_version).toBeGreaterThan(data.record_version)
  // A late repeat of the capture does not bring it back.
  await post('/primary-screenings', screening('s-1', { record_version: 9 }))
  expect((await get('/primary-records')).data.items[0].record_status).toBe('VOIDED')
})

test.each([
  ["the server's number", (referral: { id: number }) => [referral.id]],
  ["the server's uuid", (referral: { client_uuid: string }) => [referral.client_uuid]],
  ['a uuid that only the device knows', () => ['made-on-the-device', 's-1']],
])('a case finds its referral by %s', async (_by, references) => {
  const { data } = await post('/primary-screenings', screening('s-1'))
  const id = await openCase(...(references(data.notification) as [unknown]))
  expect((await get(`/secondary-screenings/${id}`)).data).toMatchObject({
    case_status: 'OPEN',
    notification_id: data.notification.id,
    notification: { status: 'IN_PROGRESS' },
  })
})

test('a referral is cancelled once, and not while somebody is on it', async () => {
  const referralIds: number[] = []
  for (const uuid of ['s-1', 's-2'])
    referralIds.push((await post('/primary-screenings', screening(uuid))).data.notification.id)
  await openCase(referralIds[1])
  const before = (await get('/referral-queue')).data.server_time
  const cancel = (id: number) => send('PATCH', `/referral-queue/${id}/cancel`, { user_id: SECONDARY })

  expect(await cancel(referralIds[0]!)).toMatchObject({ success: true, data: { status: 'CLOSED' } })
  expect(await cancel(referralIds[0]!)).toMatchObject({ status: 409, message: expect.any(String) })
  expect(await cancel(referralIds[1]!)).toMatchObject({ status: 409, message: expect.any(String) })
  const changed = (await get(`/referral-queue?updated_after=${before}`)).data.items
  expect(changed).toContainEqual(
    expect.objectContaining({ notification_id: referralIds[0], notification_status: 'CLOSED' }),
  )
})

test('a contact saved again is the same contact, and learns of its case later', async () => {
  const contact = { client_uuid: 'c-1', created_by_user_id: SECONDARY, surname: 'Banda', record_version: 2 }
  const first = await post('/traced-contacts', { ...contact, secondary_screening_id: null })
  const again = await post('/traced-contacts', { ...contact, secondary_screening_id: 5, record_version: 4 })
  expect(again.data).toEqual({ ...first.data, record_version: 4 })
})

test('a case that leads to no referral is refused', async () => {
  expect(await openCase('nowhere')).toBeUndefined()
})

test('a case moves forward only, takes over newer copies only, and replaces its lists as a whole', async () => {
  const { data } = await post('/primary-screenings', screening('s-1'))
  const id = await openCase(data.notification.id)
  const advance = { user_id: SECONDARY, case_status: 'IN_PROGRESS', record_version: 0 }
  const finished = {
    case_status: 'DISPOSITIONED',
    record_version: 5,
    final_disposition: 'ISOLATED',
    symptoms: [
      { symptom_code: 'fever', is_present: 1 },
      { symptom_code: 'cough', is_present: 0 },
    ],
  }

  expect(await sync(id, finished)).toMatchObject({
    status: 409,
    message: expect.stringMatching(/transition/),
  })
  expect(await sync(id, advance)).toMatchObject({ status: 200 })
  expect(await sync(id, finished)).toMatchObject({
    data: { case_status: 'DISPOSITIONED', record_version: 5 },
    meta: { stale_write: false, stored_version: 5, child_tables_sync: { symptoms: 2 } },
  })
  expect(await sync(id, advance)).toMatchObject({ status: 409, message: expect.stringMatching(/transition/) })
  expect(await sync(id, { ...finished, record_version: 4, final_disposition: 'OTHER' })).toMatchObject({
    success: true,
    meta: { stale_write: true, stored_version: 5 },
  })
  const before = (await get(`/secondary-screenings/${id}`)).data
  expect(before).toMatchObject({ final_disposition: 'ISOLATED', notification: { status: 'CLOSED' } })

  await sync(id, { ...finished, symptoms: finished.symptoms.slice(0, 1) })
  const after = (await get(`/secondary-screenings/${id}`)).data
  expect(after.symptoms).toEqual([before.symptoms[0]])

  expect(await sync(id, { case_status: 'CLOSED', record_version: 6 })).toMatchObject({ success: true })
  expect(await sync(id, { record_version: 7 })).toMatchObject({
    status: 409,
    message: 'Case is already closed',
  })
  expect(await sync(99, finished)).toMatchObject({ status: 404 })
})

test('officers see the records of their own area', async () => {
  await post('/primary-screenings', screening('s-1'))
  await post('/primary-screenings', screening('s-2', { poe_code: 'QL-AMBREL-001' }))
  const totals = await Promise.all(
    [PRIMARY, 7, 1].map(async (user) => (await get('/primary-records', user)).data.total),
  )
  expect(totals).toEqual([1, 1, 2])
  expect((await get('/home/summary', PRIMARY)).data).toMatchObject({
    screening_today: { total: 1, symptomatic: 1, fever: 1, referrals: 1 },
    referral_queue: { open: 1, open_critical: 1 },
    operational_status: 'CRITICAL',
  })
  const { events } = (await get('/home/activity?limit=15', PRIMARY)).data
  // Which of the two is the newer depends on the second in which they were made.
  expect(events.map(({ type }: { type: string }) => type).sort()).toEqual(['primary', 'referral'])
  expect(await get('/primary-records', 99)).toMatchObject({ status: 401, success: false })
})

test('a forgotten password is reset with the code that was sent', async () => {
  const login = 'POE_Primary@example.org'
  await post('/auth/password/forgot', { login })
  const code = server.controls!.resetCode('poe_primary')
  const password = 'Long enough 1'
  const reset = { login, code, password, password_confirmation: password }

  expect(await post('/auth/password/verify-code', { login, code: '------' })).toMatchObject({
    success: false,
  })
  expect(await post('/auth/password/reset', { ...reset, password_confirmation: 'x' })).toMatchObject({
    success: false,
  })
  expect(await post('/auth/password/reset', reset)).toMatchObject({ success: true })
  expect(await post('/auth/password/reset', reset)).toMatchObject({ success: false })
  expect(await post('/auth/login', { login, password: 'screening' })).toMatchObject({ success: false })
  expect(await post('/auth/login', { login, password })).toMatchObject({
    data: { is_active: true, role_key: 'POE_PRIMARY' },
  })
  expect(JSON.stringify(server.controls!.requests())).not.toContain(password)
})

test.each([
  ['/primary-screening/records?open=a.b', 200, 'the shell', 'no-cache'],
  ['/assets/main-1a2b.js', 200, 'the script', 'public, max-age=31536000, immutable'],
  ['/assets/main-old.js', 404, '404 Not Found', null],
  ['/apks/latest.apk', 200, expect.stringMatching(/^PK/), null],
])('the application is served at %s', async (path, status, body, caching) => {
  const answer = await fetch(server.address + path)
  expect([answer.status, await answer.text(), answer.headers.get('Cache-Control')]).toEqual([
    status,
    body,
    caching,
  ])
})

test('an unchanged bundle of points of entry is not sent again', async () => {
  const address = `${server.address}/api/poes/bundle`
  const etag = (await fetch(address)).headers.get('ETag')!
  expect((await fetch(address, { headers: { 'If-None-Match': etag } })).status).toBe(304)
})

test('an officer finds the superiors in the directory, and manages none of them', async () => {
  const roles = async (query: string) =>
    (await get(`/users${query}`, PRIMARY)).data.items?.map(({ role_key }: { role_key: string }) => role_key)
  expect(await roles('?per_page=30')).toEqual(
    expect.arrayContaining(['NATIONAL_ADMIN', 'PHEOC_OFFICER', 'DISTRICT_SUPERVISOR', 'POE_ADMIN']),
  )
  expect((await get('/users', PRIMARY)).data).not.toContainEqual(
    expect.objectContaining({ role_key: 'DISTRICT_SUPERVISOR' }),
  )
})

test('an administrator hands out no higher role and no place beyond the own one', async () => {
  const POE_ADMIN = 4
  const { district_code } = (await get('/users', POE_ADMIN)).data[0]
  const place = { country_code: 'QL', district_code, poe_code: 'QL-ORVANECI-001' }
  const account = (role_key: string, assignment: object) => ({
    full_name: 'Ada Ferrow',
    username: 'ada.ferrow',
    password: 'topsecret1',
    is_active: 1,
    user_id: POE_ADMIN,
    role_key,
    assignment,
  })
  for (const refused of [
    account('NATIONAL_ADMIN', place),
    account('SCREENER', { ...place, poe_code: 'X' }),
  ]) {
    expect(await post('/users', refused)).toMatchObject({ status: 403 })
    expect(await send('PATCH', `/users/${POE_ADMIN}`, refused)).toMatchObject({ status: 403 })
  }
  expect(await post('/users', account('SCREENER', place))).toMatchObject({ status: 201 })
})

test('an administrator who switches off the own account is refused, from the row and from the form', async () => {
  const POE_ADMIN = 4
  const own = (await get('/users', POE_ADMIN)).data.find(({ id }: { id: number }) => id === POE_ADMIN)
  const change = (more: object, path = '') =>
    send('PATCH', `/users/${POE_ADMIN}${path}`, { ...own, user_id: POE_ADMIN, ...more })
  expect(await change({ is_active: 0 }, '/status')).toMatchObject({ status: 409 })
  expect(await change({ is_active: 0 })).toMatchObject({ status: 409 })
  expect(await change({ role_key: 'SCREENER' })).toMatchObject({ status: 409 })
  expect(await change({ phone: '+990 1' })).toMatchObject({ status: 200, data: { is_active: true } })
})

test('nobody changes how another is told of alerts', async () => {
  const change = (user: number) =>
    send('PATCH', `/users/${PRIMARY}/notification-prefs?user_id=${user}`, { sms: true })
  expect([(await change(SECONDARY)).status, (await change(PRIMARY)).status]).toEqual([403, 200])
})

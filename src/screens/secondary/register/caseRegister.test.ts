import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { startServer, type RunningServer } from '@server/app'
import { casesOf, openCase, updateCase } from '@server/domain/cases'
import { storeScreening } from '@server/domain/screenings'
import { newUuid } from '@/core/ids'
import { makeRecordEnvelope } from '@/db/envelope'
import { dbDelete, dbGet, dbGetAll, dbGetByIndex, dbPut } from '@/db/operations'
import type { CaseSymptom, SecondaryCase } from '@/db/recordTypes'
import { openRegister } from '@/frames/register/openRegister'
import { isDamaged } from '@/sync/damaged'
import type { StoredCase } from '@/records/caseCopy'
import { buildPrimaryScreeningPayload } from '@/records/primaryPayload'
import { buildScreening } from '@/records/primaryScreening'
import { flushAll } from '@/sync/engine'
import { isUpToDate } from '@/sync/recordState'
import { detailOf, loadDetail, type OpenCase } from './caseDetail'
import { NO_FILTERS, type CaseFilters } from './caseFilters'
import { caseRegister } from './caseRegister'
import type { CaseRegisterRow } from './caseRow'
import { caseSections } from './caseSections'
import { deleteCase, uploadCase } from './caseUploads'

const STORE = 'secondary_screenings'
const officer = { id: 6, role_key: 'POE_SECONDARY', country_code: 'QL', poe_code: 'QL-ORVANECI-001' }

let dataDir: string
let server: RunningServer

beforeEach(async () => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  dataDir = mkdtempSync(join(tmpdir(), 'cases-'))
  server = await startServer({ dataDir, testControls: true })
  const kept = new Map<string, string>()
  vi.stubGlobal('SERVER_URL', `${server.address}/api`)
  vi.stubGlobal('sessionStorage', { getItem: () => JSON.stringify(officer) })
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, text: string) => kept.set(key, text),
  })
  for (const store of [STORE, 'secondary_symptoms', 'notifications'] as const)
    for (const { client_uuid } of await dbGetAll(store)) await dbDelete(store, client_uuid)
})
afterEach(async () => {
  await server.close()
  rmSync(dataDir, { recursive: true })
})

/** A symptomatic traveller whom the server knows, with the referral that it raised. */
function referred() {
  const values = { direction: 'ENTRY', gender: 'MALE', temperature: '38.6', symptomsPresent: true } as const
  const screening = buildScreening(officer, { ...values, name: 'Amina Okoro', signs: [] })
  return storeScreening(server.database, buildPrimaryScreeningPayload(screening)).screening
}

/** A case that another officer works on, as the server has it. */
function onServer(fields: Record<string, unknown> = {}) {
  const { client_uuid: primary_screening_id } = referred()
  const client_uuid = newUuid()
  const opened_at = new Date().toISOString()
  const opened = openCase(server.database, {
    client_uuid,
    primary_screening_id,
    opened_by_user_id: 6,
    opened_at,
  })!
  updateCase(server.database, opened, { case_status: 'IN_PROGRESS', record_version: 0 })
  updateCase(server.database, casesOf(server.database).get(opened.id)!, {
    record_version: 5,
    traveler_full_name: 'Amina Okoro',
    phone_number: '+1005550101',
    risk_level: 'HIGH',
    symptoms: [{ symptom_code: 'fever', is_present: 1 }],
    ...fields,
  })
  return { client_uuid, there: () => casesOf(server.database).get(opened.id)! }
}

/** A case of this device. */
async function onDevice(fields: Partial<StoredCase> = {}): Promise<SecondaryCase> {
  const record = makeRecordEnvelope(officer, {
    case_status: 'IN_PROGRESS',
    traveler_full_name: 'Yusuf Haddad',
    traveler_gender: 'MALE',
    opened_at: '2026-03-10 10:00:00',
    primary_screening_id: referred().client_uuid,
    notification_id: newUuid(),
    ...fields,
  } as Partial<SecondaryCase>) as SecondaryCase
  await dbPut(STORE, record)
  return record
}

const stored = async (uuid: string) => (await dbGet(STORE, uuid)) as StoredCase
const writesOf = () =>
  server.controls!.requests('/secondary-screenings').filter(({ method }) => method !== 'GET')

function register(chosen: Partial<CaseFilters> = {}) {
  const list = openRegister(caseRegister, { ...NO_FILTERS, ...chosen })
  return { ...list, names: () => list.state.rows.map((row) => row.traveler_full_name) }
}

async function opened(uuid: string): Promise<OpenCase> {
  const list = register()
  await list.reload()
  const row = list.state.rows.find(({ client_uuid }) => client_uuid === uuid)!
  let shown = detailOf(row)
  const asked = server.controls!.requests('/screening-records/').length
  await loadDetail(row, (change) => (shown = change(shown)))
  if (row.id) {
    await vi.waitFor(() => expect(server.controls!.requests('/screening-records/')).toHaveLength(asked + 1))
    await vi.waitFor(() => expect(shown.opener_role).toBeTruthy())
    // The copy is stored after it has been shown.
    await new Promise((done) => setTimeout(done, 50))
  }
  return shown
}

describe('the list', () => {
  it('puts the gravest first, the newest among them, and counts the device', async () => {
    await onDevice({ traveler_full_name: 'unrated' })
    await onDevice({ traveler_full_name: 'old', risk_level: 'CRITICAL', opened_at: '2026-03-01 10:00:00' })
    await onDevice({ traveler_full_name: 'low', risk_level: 'LOW', sync_status: 'SYNCED' })
    await onDevice({ traveler_full_name: 'new', risk_level: 'CRITICAL', opened_at: '2026-03-09 10:00:00' })
    await onDevice({ traveler_full_name: 'stuck', sync_status: 'FAILED', sync_attempt_count: 4 })
    await onDevice({ traveler_full_name: 'tried often', risk_level: 'HIGH', sync_attempt_count: 9 })
    await onDevice({ traveler_full_name: 'elsewhere', poe_code: 'QL-AMBREL-001' })
    const list = register()
    await list.reload()
    expect(list.names()).toEqual(['new', 'old', 'tried often', 'low', 'unrated'])
    expect(list.state.damaged).toMatchObject([{ traveler_full_name: 'stuck' }])
    expect(list.figures.value).toMatchObject({ total: 5, critical: 2, high: 1, IN_PROGRESS: 5, CLOSED: 0 })
    expect(list.pending.value).toBe(4)
  })

  it.each<[string, Partial<CaseFilters>, Partial<StoredCase>, passes: boolean]>([
    ['a syndrome by its old code', { syndrome: 'VHF' }, { syndrome_classification: 'VHF' }, true],
    ["by today's", { syndrome: 'VHF' }, { syndrome_classification: 'ACUTE_HAEMORRHAGIC_FEVER' }, true],
    ['one without a pill', { syndrome: 'OTHER' }, { syndrome_classification: 'ACUTE_VECTOR_BORNE' }, true],
    ['another syndrome', { syndrome: 'OTHER' }, { syndrome_classification: 'SARI' }, false],
    ['a release', { disposition: 'RELEASED' }, { final_disposition: 'RELEASED_NO_CONDITION' }, true],
    ['the month of another year', { period: 'custom', month: 2, year: 2025 }, {}, false],
    ['its own year', { period: 'custom', year: 2026 }, {}, true],
    ['days up to its own', { period: 'custom', to: '2026-03-10' }, {}, true],
    ['what waits', { unsynced: true }, { sync_status: 'FAILED' }, true],
    [
      'a part of a code as words',
      { search: 'haemorrhagic fev' },
      { syndrome_classification: 'ACUTE_HAEMORRHAGIC_FEVER' },
      true,
    ],
  ])('finds %s', async (_name, filters, fields, passes) => {
    await onDevice(fields)
    server.controls!.disturb({ path: '/screening-records', status: 503 })
    const list = register(filters)
    await list.reload()
    expect(list.names()).toEqual(passes ? ['Yusuf Haddad'] : [])
  })
})

it.each<[Partial<CaseFilters>, codes: string[]]>([
  [{ syndrome: 'VHF' }, ['ACUTE_HAEMORRHAGIC_FEVER', 'VHF']],
  [{ syndrome: 'OTHER' }, ['ACUTE_FEBRILE_ILLNESS', 'NONE']],
  [{ disposition: 'REFERRED' }, ['REFERRED', 'REFERRED_DRRT', 'REFERRED_HEALTH_FACILITY']],
  [{ disposition: 'DENIED_BOARDING' }, ['DENIED_BOARDING', 'RETURN_TO_ORIGIN']],
])('%o finds what only the server holds, whoever uploaded it', async (filters, codes) => {
  for (const code of ['ACUTE_HAEMORRHAGIC_FEVER', 'VHF', 'ACUTE_FEBRILE_ILLNESS', 'NONE', 'SARI'])
    onServer({ traveler_full_name: code, syndrome_classification: code })
  for (const code of [
    'REFERRED',
    'REFERRED_DRRT',
    'REFERRED_HEALTH_FACILITY',
    'DENIED_BOARDING',
    'RETURN_TO_ORIGIN',
  ])
    onServer({ traveler_full_name: code, final_disposition: code })
  const list = register(filters)
  await list.reload()
  expect(list.names().sort()).toEqual(codes)
  expect(list.state.serverTotal).toBe(codes.length)
})

it('lists what else a filter means where the server refuses one of its codes', async () => {
  for (const code of ['ACUTE_HAEMORRHAGIC_FEVER', 'VHF'])
    onServer({ traveler_full_name: code, syndrome_classification: code })
  server.controls!.disturb({ path: '/screening-records', status: 422, body: { success: false } })
  const list = register({ syndrome: 'VHF' })
  await list.reload()
  expect(list.names()).toHaveLength(1)
})

describe('looking', () => {
  it('brings the cases of others, whole once they are opened, and sends nothing back', async () => {
    const { client_uuid } = onServer()
    const list = register()
    await list.reload()
    expect(list.names()).toEqual(['Amina Okoro'])
    await flushAll()
    expect(await stored(client_uuid)).toMatchObject({ is_partial: true })

    const open = await opened(client_uuid)
    expect(open).toMatchObject({ phone_number: '+1005550101', symptoms: [{ symptom_code: 'fever' }] })
    const copy = await stored(client_uuid)
    expect(copy).toMatchObject({ phone_number: '+1005550101' })
    expect(copy.is_partial).toBe(false)
    expect(isUpToDate(copy)).toBe(true)
    expect(await dbGetByIndex('secondary_symptoms', 'secondary_screening_id', client_uuid)).toHaveLength(1)
    await flushAll()
    expect(writesOf()).toEqual([])
  })

  it('leaves an unsent disposition and its symptoms as the officer made them', async () => {
    const { client_uuid, there } = onServer()
    const edited = await onDevice({
      client_uuid,
      id: there().id,
      case_status: 'DISPOSITIONED',
      risk_level: 'CRITICAL',
      record_version: 3,
    })
    const symptom = {
      client_uuid: 's1',
      secondary_screening_id: client_uuid,
      symptom_code: 'bleeding',
      is_present: 1,
    }
    await dbPut('secondary_symptoms', symptom as CaseSymptom)
    const open = await opened(client_uuid)
    expect(open).toMatchObject({ case_status: 'DISPOSITIONED', risk_level: 'CRITICAL', symptoms: [symptom] })
    expect(await stored(client_uuid)).toEqual(edited)
  })

  it('does not empty a case that it knows in part, when that is worked on without a network', async () => {
    const { client_uuid, there } = onServer()
    await register().reload()
    const partial = await stored(client_uuid)
    await dbPut(STORE, { ...partial, officer_notes: 'Seen', sync_status: 'UNSYNCED', record_version: 6 })
    expect(await uploadCase(client_uuid)).toMatchObject({ failure: null })
    expect(there()).toMatchObject({ officer_notes: 'Seen', phone_number: '+1005550101', symptoms: [{}] })
  })
})

describe('an upload', () => {
  it('opens the case on the server and sends it whole', async () => {
    const { client_uuid } = await onDevice({ case_status: 'DISPOSITIONED', syndrome_classification: 'VHF' })
    const outcome = await uploadCase(client_uuid)
    expect(outcome).toMatchObject({ failure: null, record: { sync_status: 'SYNCED' } })
    const there = casesOf(server.database).where('client_uuid', client_uuid)
    expect(there).toMatchObject([
      { case_status: 'DISPOSITIONED', syndrome_classification: 'ACUTE_HAEMORRHAGIC_FEVER' },
    ])
    expect(writesOf()[0]!.body).toMatchObject({
      idempotency_key: expect.any(String),
      poe_code: officer.poe_code,
    })
  })

  it.each<[string, object, failure: string]>([
    ['a refusal', { status: 422, body: { message: 'No risk level' } }, 'Sync failed: No risk level'],
    ['a lost connection', { drop: 'before' }, 'Sync error: Network error'],
  ])('tells of %s', async (_name, answer, failure) => {
    const { client_uuid } = await onDevice()
    server.controls!.disturb({ path: '/sync', ...answer })
    expect((await uploadCase(client_uuid)).failure).toBe(failure)
  })

  it('tells of a case that was closed there', async () => {
    const { client_uuid, there } = onServer()
    await register().reload()
    server.database.write(casesOf(server.database).change({ ...there(), case_status: 'CLOSED' }))
    await dbPut(STORE, { ...(await stored(client_uuid)), sync_status: 'UNSYNCED', record_version: 6 })
    expect((await uploadCase(client_uuid)).success).toBe('Reconciled — already closed on server.')
  })

  it('sets a case aside that is refused again and again, until it is deleted with its lists', async () => {
    const { client_uuid } = await onDevice({ id: onServer().there().id })
    const symptom = { client_uuid: 's2', secondary_screening_id: client_uuid } as CaseSymptom
    await dbPut('secondary_symptoms', symptom)
    server.controls!.disturb({ path: '/sync', status: 422, times: 4 })
    for (let tries = 0; tries < 4; tries += 1) {
      expect(isDamaged(await stored(client_uuid))).toBe(false)
      await uploadCase(client_uuid)
    }
    expect(isDamaged(await stored(client_uuid))).toBe(true)
    await deleteCase(client_uuid)
    expect([await dbGet(STORE, client_uuid), await dbGet('secondary_symptoms', 's2')]).toEqual([null, null])
  })
})

it.each<[StoredCase['sync_status'], said: string]>([
  ['UNSYNCED', '6'],
  ['FAILED', '6 — QUARANTINED'],
])('of a case that is %s after six attempts its sheet says "%s"', (sync_status, said) => {
  const open = detailOf({ sync_status, sync_attempt_count: 6 } as CaseRegisterRow)
  const facts = caseSections(open, 'overview', undefined).flatMap((section) => section.facts ?? [])
  expect(facts.find(({ label }) => label === 'Attempts')?.value).toBe(said)
})

it('shows what was entered of a case that a colleague had finished', () => {
  const left_out = { symptoms: { 6: 'headache', saved: 'bleeding' }, phone_number: 'as older builds kept it' }
  const open = detailOf({ left_out } as unknown as CaseRegisterRow)
  const [section] = caseSections(open, 'overview', undefined)
  expect(section!.facts).toMatchObject([
    { label: 'Symptoms', value: 'headache, bleeding' },
    { label: 'Phone number', value: 'as older builds kept it' },
  ])
})

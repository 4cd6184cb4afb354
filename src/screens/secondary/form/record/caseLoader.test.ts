import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import { findAccount, type Account } from '@server/accounts'
import { startServer, type RunningServer } from '@server/app'
import { casesOf } from '@server/domain/cases'
import { referralsOf } from '@server/domain/screenings'
import { dbDelete, dbGet, dbGetAll, dbGetByIndex, dbPut } from '@/db/operations'
import type { CaseExposure, CaseSymptom, SecondaryCase } from '@/db/recordTypes'
import { STORE_KEY_PATHS, STORE_NAMES } from '@/db/schema'
import { takeOverQueueChanges } from '@/frames/referrals/queueChanges'
import { saveCase } from '@/records/caseSave'
import { captureScreening, type CardinalSign } from '@/records/primaryScreening'
import { flushAll } from '@/sync/engine'
import { toCaseRow } from '../../register/caseRow'
import { createCaseForm } from '../createCaseForm'

const tab = new Map<string, string>()
const storage = {
  getItem: (key: string) => tab.get(key) ?? null,
  setItem: (key: string, text: string) => tab.set(key, text),
  removeItem: (key: string) => tab.delete(key),
}
const network = { onLine: true }
const dataDir = mkdtempSync(join(tmpdir(), 'case-loader-'))
let server: RunningServer
let officer: Account

async function emptyDevice(): Promise<void> {
  for (const store of STORE_NAMES)
    for (const record of await dbGetAll(store))
      await dbDelete(store, (record as Record<string, IDBValidKey>)[STORE_KEY_PATHS[store]]!)
}

beforeAll(async () => {
  server = await startServer({ dataDir, testControls: true })
  officer = findAccount(server.database, 'poe_secondary')!
  vi.stubGlobal('SERVER_URL', `${server.address}/api`)
  vi.stubGlobal('sessionStorage', storage)
  vi.stubGlobal('localStorage', storage)
  vi.stubGlobal('navigator', network)
  vi.stubGlobal('__SYNC_VERBOSE__', false)
})
afterAll(async () => {
  await server.close()
  rmSync(dataDir, { recursive: true })
})
beforeEach(async () => {
  for (const level of ['log', 'warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {})
  tab.clear()
  tab.set('AUTH_DATA', JSON.stringify(officer))
  network.onLine = true
  server.controls!.reset()
  await emptyDevice()
})

const newForm = () => createCaseForm({ tell: vi.fn(), leaveFor: vi.fn() })
type Form = ReturnType<typeof newForm>

async function open(referral: string): Promise<Form> {
  const form = newForm()
  await form._doInitPage(referral, 'test')
  return form
}
const atRest = (form: Form) => vi.waitFor(() => expect(form.state.caseSyncState.running).toBe(false), 10_000)

const refer = async (signs: CardinalSign[] = ['cough', 'obviously_unwell'], temperature = '36.9') =>
  (await captureScreening(officer, {
    direction: 'ENTRY',
    gender: 'MALE',
    temperature,
    symptomsPresent: true,
    name: 'John Doe',
    signs,
  }))!.referral!

it('opens one case, however often the page asks while it is shown for the first time', async () => {
  const { client_uuid } = await refer()
  const form = newForm()
  await Promise.all(['route', 'mounted', 'entered'].map((trigger) => form._doInitPage(client_uuid, trigger)))
  const { caseUuid } = form.state
  form.state.profile.traveler_full_name = 'Being typed'
  await form._doInitPage(client_uuid, 'entered again')
  expect(form.state).toMatchObject({ caseUuid, profile: { traveler_full_name: 'Being typed' } })
  await Promise.all([open(client_uuid), open(client_uuid)])
  expect(await dbGetAll('secondary_screenings')).toHaveLength(1)
})

it.each([
  ['36.9', { fever: 1, high_fever: 0 }],
  ['39.4', { fever: 0, high_fever: 1 }],
])('takes over a fever that the traveller told of, measured as %s °C', async (temperature, marks) => {
  const { client_uuid } = await refer(['temperature'], temperature)
  // Opened, and opened again by a phone that was switched off before anything was kept.
  for (const { state } of [await open(client_uuid), await open(client_uuid)])
    expect(
      Object.fromEntries(Object.keys(marks).map((code) => [code, state.symptoms[code]?.is_present])),
    ).toEqual(marks)
})

it("knows a colleague's traveller by the referral alone while there is no network", async () => {
  const referral = await refer()
  await emptyDevice()
  await dbPut('notifications', {
    ...referral,
    gender: 'MALE',
    traveler_full_name: 'John Doe',
    temperature_value: 38.7,
    temperature_unit: 'C',
  })
  network.onLine = false
  const { profile, vitals, symptoms } = (await open(referral.client_uuid)).state
  expect(profile).toMatchObject({ traveler_full_name: 'John Doe', traveler_gender: 'MALE' })
  expect([vitals.temperature_value, symptoms.fever!.is_present]).toEqual([38.7, 1])
})

it('shows what the desk saw also when the network has gone since the traveller was referred', async () => {
  const { primary_screening_id } = await refer(['bleeding_bruising'])
  await flushAll()
  await emptyDevice()
  server.controls!.disturb({ path: '/by-uuid', drop: 'before' })
  await takeOverQueueChanges(() => true)
  // The next list asks again, though it has no news, also on a page that has been loaded since.
  vi.resetModules()
  const reloaded = await import('@/frames/referrals/queueChanges')
  await reloaded.takeOverQueueChanges(() => true)
  const [referral] = await dbGetByIndex('notifications', 'primary_screening_id', primary_screening_id)
  const { client_uuid } = referral!
  await vi.waitFor(async () =>
    expect(await dbGet('notifications', client_uuid)).toHaveProperty('quick_symptoms_json'),
  )
  network.onLine = false
  expect((await open(client_uuid)).state.symptoms.bleeding).toMatchObject({ is_present: 1 })
})

it("takes a colleague's case from the server, who has the referral from there too", async () => {
  const { client_uuid } = await refer()
  await flushAll()
  const theirs = await open(client_uuid)
  theirs.tapSymptom('headache')
  await theirs.saveStep2AndNext()
  await atRest(theirs)
  const { caseUuid } = theirs.state

  const { id } = (await dbGet('notifications', client_uuid))!
  const there = referralsOf(server.database).get(Number(id))!.client_uuid
  await emptyDevice()
  const mine = await open(there)
  expect(mine.state).toMatchObject({ caseUuid, symptoms: { headache: { is_present: 1 } } })
  expect(mine.state.profile.traveler_full_name).toBe('John Doe')
  server.controls!.reset()
  await flushAll()
  expect(server.controls!.requests('', 'POST')).toEqual([])
})

describe('a newer copy on the server', () => {
  async function openedOnServer() {
    const { client_uuid } = await refer()
    await flushAll()
    const form = await open(client_uuid)
    await atRest(form)
    const held = casesOf(server.database).where('client_uuid', form.state.caseUuid!)[0]!
    const symptom = { id: 1, client_uuid: 's', symptom_code: 'jaundice', is_present: 1 }
    server.database.write(
      casesOf(server.database).change({
        ...held,
        closest_landmark: 'There',
        symptoms: [symptom],
        record_version: 50,
      }),
    )
    return { client_uuid, record: (await dbGet('secondary_screenings', held.client_uuid))! }
  }

  it('is taken', async () => {
    const { client_uuid } = await openedOnServer()
    expect((await open(client_uuid)).state).toMatchObject({
      profile: { closest_landmark: 'There' },
      symptoms: { jaundice: { is_present: 1 } },
    })
  })

  it('does not replace what has not been sent yet', async () => {
    const { client_uuid, record } = await openedOnServer()
    network.onLine = false
    await saveCase({ held: record, fields: { closest_landmark: 'Here' } })
    network.onLine = true
    expect((await open(client_uuid)).state.profile.closest_landmark).toBe('Here')
  })
})

describe('a stored case', () => {
  async function stored(fields: Partial<SecondaryCase>, symptoms: Partial<CaseSymptom>[] = []) {
    network.onLine = false
    const referral = await refer()
    const { state } = await open(referral.client_uuid)
    const lists = {
      symptoms: symptoms.map((row, at) => ({ client_uuid: `s${at}`, ...row }) as CaseSymptom),
      exposures: [{ client_uuid: 'e', exposure_code: 'FUNERAL', response: 'NO' } as CaseExposure],
      actions: [{ client_uuid: 'a', action_code: 'ALERT_ISSUED', is_done: 1 } as never],
    }
    await saveCase({ held: state.caseRecord!, fields: { ...fields, form_draft: null }, lists })
    return open(referral.client_uuid)
  }

  it('of an older build speaks in the codes of today', async () => {
    const form = await stored(
      {
        final_disposition: 'RELEASED',
        syndrome_classification: 'VHF',
        purpose_of_travel: 'Harvest work',
        airline: 'Night Charter 7',
        traveler_dob: '1990-05-04',
        arrival_datetime: '2026-03-01 14:05:00',
      },
      [
        { symptom_code: 'low_grade_fever', is_present: 1 },
        { symptom_code: 'cough', is_present: 0 },
        { symptom_code: 'other', is_present: 1, details: 'Itching' },
        { symptom_code: 'hearing_loss', is_present: 1 },
      ],
    )
    expect(form.state).toMatchObject({
      currentStep: 1,
      furthestStep: 2,
      otherPurpose: 'Harvest work',
      airlineChoice: '__CHARTER__',
      profile: {
        purpose_of_travel: 'OTHER',
        _birth_year: 1990,
        arrival_datetime_input: '2026-03-01T14:05',
      },
      disposition: { final_disposition: 'RELEASED_NO_CONDITION' },
      actions: [{ action_code: 'IHR_NOTIFICATION_INITIATED' }],
      exposures: { FUNERAL: { response: 'NO' } },
      // Ruled out by an officer: the first screening's mark does not come back.
      symptoms: { fever: { is_present: 1 }, cough: { is_present: 0 } },
    })
    // Renewed as a whole: the suspects belong to the result that is shown.
    const [leading] = form.state.currentResult!.top_diagnoses
    expect(form.state.suspectedDiseases[0]!.disease_code).toBe(leading!.disease_id)

    await form.saveStep2AndNext()
    const codes = (await dbGetAll('secondary_symptoms')).map(({ symptom_code }) => symptom_code)
    expect(codes.sort()).toEqual(['cough', 'fever', 'hearing_loss', 'other'])
  })

  it('that is finished is only shown', async () => {
    const form = await stored({ case_status: 'DISPOSITIONED' })
    expect(form.state).toMatchObject({ viewOnly: true, currentStep: 4, furthestStep: 4 })
    await form.keepDraft()
    expect((await dbGet('secondary_screenings', form.state.caseUuid!))?.form_draft).toBeNull()
  })
})

it('gives what was typed and not saved back to whoever typed it, and to nobody else', async () => {
  const { client_uuid } = await refer()
  const typed = await open(client_uuid)
  typed.state.profile.closest_landmark = 'Behind the mill'
  // Signing out ends the session before the page is left.
  tab.delete('AUTH_DATA')
  await typed.keepDraft()

  const kept = (await dbGet('secondary_screenings', typed.state.caseUuid!))!
  expect([kept.traveler_full_name ?? null, toCaseRow(kept).traveler_full_name]).toEqual([null, 'John Doe'])

  tab.set('AUTH_DATA', JSON.stringify({ ...officer, id: 999 }))
  const colleague = await open(client_uuid)
  expect(colleague.state.profile.closest_landmark).toBe('')
  await colleague.keepDraft()
  tab.set('AUTH_DATA', JSON.stringify(officer))
  expect((await open(client_uuid)).state.profile.closest_landmark).toBe('Behind the mill')
})

it('warns an officer of another point of entry, but not those who oversee several', async () => {
  const { client_uuid } = await refer()
  const elsewhere = { ...officer, poe_code: 'QL-HILL-009' }
  tab.set('AUTH_DATA', JSON.stringify(elsewhere))
  expect((await open(client_uuid)).state).toMatchObject({ poeMismatch: true, notFound: false })
  tab.set('AUTH_DATA', JSON.stringify({ ...elsewhere, role_key: 'DISTRICT_SUPERVISOR' }))
  expect((await open(client_uuid)).state.poeMismatch).toBe(false)
})

it('says that a referral is not to be found, without asking where there is no network', async () => {
  network.onLine = false
  expect((await open('nowhere')).state).toMatchObject({ notFound: true, loading: false })
  expect(server.controls!.requests('', 'GET')).toEqual([])
  network.onLine = true
  expect((await open('nowhere')).state).toMatchObject({ notFound: true, loading: false })
})

it('opens no case on a closed referral until the officer saves the profile', async () => {
  const referral = await refer()
  await dbPut('notifications', { ...referral, status: 'CLOSED' })
  const form = await open(referral.client_uuid)
  expect(form.state).toMatchObject({ caseRecord: null, profile: { traveler_full_name: 'John Doe' } })
  Object.assign(form.state.profile, {
    traveler_age_years: 40,
    traveler_nationality_country_code: 'QT',
    journey_start_country_code: 'QT',
    conveyance_type: 'LAND',
    arrival_datetime_input: '2026-03-01T14:05',
  })
  await form.saveStep1AndNext()
  expect(form.state).toMatchObject({ currentStep: 2, caseRecord: { traveler_age_years: 40 } })
})

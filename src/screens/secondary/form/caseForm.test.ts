import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import { findAccount, type Account } from '@server/accounts'
import { startServer, type RunningServer } from '@server/app'
import type { Disturbance } from '@server/testControls'
import { alertsOf } from '@server/domain/alerts'
import { casesOf } from '@server/domain/cases'
import { referralsOf } from '@server/domain/screenings'
import { HOUR_MS } from '@/core/durations'
import { localDay, localMinute } from '@/core/recordTime'
import { dbDelete, dbGet, dbGetAll } from '@/db/operations'
import { STORE_KEY_PATHS, STORE_NAMES } from '@/db/schema'
import { captureScreening } from '@/records/primaryScreening'
import { BUILTIN_POE_BUNDLE } from '@/services/poe/builtinBundle'
import { flushAll, getPendingCounts } from '@/sync/engine'
import { createCaseForm, type CaseForm } from './createCaseForm'
import { createIntegrityTest } from './integrity/integrityTest'

let officer: Account
let colleague: Account

const tab = new Map<string, string>()
const storage = {
  getItem: (key: string) => tab.get(key) ?? null,
  setItem: (key: string, text: string) => tab.set(key, text),
  removeItem: (key: string) => tab.delete(key),
}
const signIn = (user: object) => tab.set('AUTH_DATA', JSON.stringify(user))
const network = { onLine: true }

const dataDir = mkdtempSync(join(tmpdir(), 'case-form-'))
let server: RunningServer
const controls = () => server.controls!

beforeAll(async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  server = await startServer({ dataDir, testControls: true })
  officer = findAccount(server.database, 'poe_secondary')!
  colleague = findAccount(server.database, 'poe_admin')!
  vi.stubGlobal('SERVER_URL', `${server.address}/api`)
  vi.stubGlobal('POE_MAIN', BUILTIN_POE_BUNDLE)
  vi.stubGlobal('sessionStorage', storage)
  vi.stubGlobal('localStorage', storage)
  vi.stubGlobal('navigator', network)
  vi.stubGlobal('__SYNC_VERBOSE__', false)
})
afterAll(async () => {
  vi.useRealTimers()
  await server.close()
  rmSync(dataDir, { recursive: true })
})
beforeEach(async () => {
  for (const level of ['log', 'warn', 'debug'] as const) vi.spyOn(console, level).mockImplementation(() => {})
  tab.clear()
  signIn(officer)
  network.onLine = true
  controls().reset()
  for (const store of STORE_NAMES)
    for (const record of await dbGetAll(store))
      await dbDelete(store, (record as Record<string, IDBValidKey>)[STORE_KEY_PATHS[store]]!)
})

const letMinutesPass = (minutes: number) => vi.setSystemTime(Date.now() + minutes * 60_000)

async function refer(fields: object = {}): Promise<string> {
  const { referral } = await captureScreening(officer, {
    direction: 'ENTRY',
    gender: 'FEMALE',
    temperature: '38.7',
    symptomsPresent: true,
    name: 'Jane Doe',
    signs: ['temperature', 'cough', 'obviously_unwell'],
    ...fields,
  })
  return referral!.client_uuid
}

const host = { tell: vi.fn(), leaveFor: vi.fn() }

async function openForm(referralUuid: string): Promise<CaseForm> {
  const form = createCaseForm(host)
  await form._doInitPage(referralUuid, 'test')
  return form
}

const fillProfile = ({ state }: CaseForm) =>
  Object.assign(state.profile, {
    traveler_full_name: 'Jane  Mary Doe',
    traveler_age_years: 34,
    traveler_nationality_country_code: 'QT',
    journey_start_country_code: 'QT',
    conveyance_type: 'LAND',
    arrival_datetime_input: '2026-03-01T14:05',
    next_of_kin_phone: '0991 234 567',
  })

function fillOutcome(form: CaseForm): void {
  form.chooseDisposition('ISOLATED_ADMITTED')
  form.state.disposition.officer_notes = 'Bleeding gums since yesterday.'
  form.toggleAction('ISOLATION_PRECAUTIONS')
}

/** From the profile to the analysis of a traveller who may well have a haemorrhagic fever. */
async function fillToAnalysis(form: CaseForm): Promise<void> {
  fillProfile(form)
  await form.saveStep1AndNext()
  form.tapSymptom('bleeding')
  form.tapSymptom('headache')
  await form.saveStep2AndNext()
  const code = 'CONTACT_PERSON_INFECTIOUS'
  form.state.exposures[code] = { exposure_code: code, response: 'YES', details: null }
  await form.saveStep3AndAnalyse()
}

/** The uploads that a save starts are waited for by nobody but a test. */
const uploadsEnd = (form: CaseForm) =>
  vi.waitFor(() => expect(form.state.caseSyncState.running).toBe(false), 10_000)

const caseNow = async (form: CaseForm) => (await dbGet('secondary_screenings', form.state.caseUuid!))!
const casesThere = (form: CaseForm) => casesOf(server.database).where('client_uuid', form.state.caseUuid!)
const alertsThere = (caseId: unknown) => alertsOf(server.database).where('case_id', Number(caseId))

/** As often as the engine would try within an hour. */
async function syncForAnHour(): Promise<void> {
  for (let minutes = 0; minutes < 60; minutes += 5) {
    letMinutesPass(5)
    await flushAll()
  }
}

it('carries a case through a day without a network, closed in the middle, and then to the server once', async () => {
  network.onLine = false
  const referral = await refer()
  const first = await openForm(referral)
  expect(first.state).toMatchObject({ loading: false, notFound: false, currentStep: 1 })
  expect(first.state.profile).toMatchObject({
    traveler_full_name: 'Jane Doe',
    traveler_gender: 'FEMALE',
    destination_district_code: officer.district_code,
  })
  expect(first.state.symptoms).toMatchObject({ fever: { is_present: 1 }, cough: { is_present: 1 } })
  await fillToAnalysis(first)
  expect(first.state).toMatchObject({ currentStep: 4, disposition: { risk_level: 'CRITICAL' } })
  fillOutcome(first)
  first.state.profile.closest_landmark = 'Old mill'
  first.tapSymptom('headache')
  await first.saveStep3AndAnalyse()
  await first.keepDraft()

  const resumed = await openForm(referral)
  expect(resumed.state).toMatchObject({
    caseUuid: first.state.caseUuid,
    currentStep: 1,
    furthestStep: 4,
    profile: JSON.parse(JSON.stringify(first.state.profile)) as object,
    exposures: { CONTACT_PERSON_INFECTIOUS: { response: 'YES' } },
    disposition: { officer_notes: 'Bleeding gums since yesterday.', risk_level: 'CRITICAL' },
  })
  expect(resumed.state.currentResult?.top_diagnoses.length).toBeGreaterThan(0)
  const marks = ({ state }: CaseForm) =>
    Object.fromEntries(Object.values(state.symptoms).map((row) => [row.symptom_code, row.is_present]))
  expect(marks(resumed)).toEqual(marks(first))

  // Said at the door, after the analysis.
  const late = 'CONTACT_DEAD_BODY'
  resumed.state.exposures[late] = { exposure_code: late, response: 'YES', details: null }
  resumed.enterTemperature(39.4)
  await resumed.dispositionCase()
  expect(host.leaveFor).not.toHaveBeenCalled()
  await resumed.keepDraft()
  // What was discarded does not come back by itself, neither whole nor in parts.
  expect((await openForm(referral)).state).toMatchObject({
    currentResult: null,
    suspectedDiseases: [],
    disposition: { risk_level: '', syndrome_classification: '', final_disposition: 'ISOLATED_ADMITTED' },
  })
  await resumed.saveStep3AndAnalyse()
  await resumed.dispositionCase()
  expect(host.leaveFor).toHaveBeenCalledWith('/NotificationsCenter')
  expect(await dbGet('notifications', referral)).toMatchObject({ status: 'CLOSED' })
  expect(controls().requests()).toEqual([])

  network.onLine = true
  await syncForAnHour()
  const [held, ...others] = casesThere(resumed)
  expect(others).toEqual([])
  expect(held).toMatchObject({
    case_status: 'DISPOSITIONED',
    traveler_full_name: 'Jane  Mary Doe',
    surname: 'Doe',
    first_names: 'Jane Mary',
    next_of_kin_phone: '+999991234567',
    closest_landmark: 'Old mill',
    arrival_datetime: '2026-03-01 14:05:00',
    temperature_value: 39.4,
    final_disposition: 'ISOLATED_ADMITTED',
    risk_level: 'CRITICAL',
    followup_required: 1,
    actions: [{ action_code: 'ISOLATION_PRECAUTIONS' }],
  })
  expect(held!.exposures).toHaveLength(2)
  expect(held!.suspected_diseases).toHaveLength(3)
  expect(held!.symptoms.map(({ symptom_code }) => symptom_code)).toEqual(
    expect.arrayContaining(['bleeding', 'cough', 'fever', 'headache', 'high_fever']),
  )
  expect(referralsOf(server.database).get(held!.referral_id)?.status).toBe('CLOSED')
  expect(alertsThere(held!.id)).toMatchObject([{ risk_level: 'CRITICAL', status: 'OPEN' }])
  expect((await getPendingCounts()).map(({ pending }) => pending)).toEqual([0, 0, 0, 0, 0])
  const paths = controls()
    .requests('', 'POST')
    .map(({ path }) => path.replace(/\d+/, '…'))
  expect(paths.filter((path) => path !== '/api/primary-screenings')).toEqual([
    '/api/secondary-screenings',
    '/api/secondary-screenings/…/sync',
    '/api/secondary-screenings/…/sync',
    '/api/alerts',
  ])
})

/** Does everything that the officer does, each step as soon as the one before allows it. */
async function screenTraveller(form: CaseForm): Promise<void> {
  await fillToAnalysis(form)
  fillOutcome(form)
  await form.dispositionCase()
}

const LOG_IN_PAGE = '<title>Airport Wi-Fi: please log in</title>'

describe('on a network', () => {
  it.each<[string, Partial<Disturbance> & { path: string }]>([
    ['without trouble', { path: '/never' }],
    ['that loses the answer to the opening', { path: '/secondary-screenings', drop: 'after' }],
    ['that loses an answer to the case', { path: '/sync', drop: 'after', times: 2 }],
    ['that loses the answer to the alert', { path: '/alerts', drop: 'after' }],
    ['that lets nothing through at first', { path: '/secondary-screenings', drop: 'before', times: 3 }],
    ['that wants a log-in', { path: '/secondary-screenings', status: 200, body: LOG_IN_PAGE, times: 4 }],
    ['whose server is overloaded', { path: '/sync', status: 503, times: 2 }],
  ])('%s, a case and its alert arrive whole and once', async (_name, trouble) => {
    const referral = await refer()
    await flushAll()
    controls().disturb({ method: 'POST', ...trouble })
    const form = await openForm(referral)
    await screenTraveller(form)
    await uploadsEnd(form)
    await syncForAnHour()

    expect(await caseNow(form)).toMatchObject({ sync_status: 'SYNCED', case_status: 'DISPOSITIONED' })
    const [held, ...others] = casesThere(form)
    expect(others).toEqual([])
    expect(held).toMatchObject({ case_status: 'DISPOSITIONED', final_disposition: 'ISOLATED_ADMITTED' })
    expect(held!.suspected_diseases).toHaveLength(3)
    expect(held!.exposures).toHaveLength(1)
    expect(alertsThere(held!.id)).toHaveLength(1)
    expect((await getPendingCounts()).map(({ pending }) => pending)).toEqual([0, 0, 0, 0, 0])
  })

  it('finds every field on the server, and says which one is not there', async () => {
    const referral = await refer()
    await flushAll()
    const form = await openForm(referral)
    await fillToAnalysis(form)
    await uploadsEnd(form)
    await flushAll()
    const { integrityTestState, runIntegrityTest } = createIntegrityTest(form)
    const failed = async () => {
      await runIntegrityTest()
      expect(integrityTestState).toMatchObject({ ran: true, error: null })
      return integrityTestState.checks.filter(({ pass }) => !pass)
    }
    expect(await failed()).toEqual([])
    const [held] = casesThere(form)
    server.database.write(casesOf(server.database).change({ ...held!, surname: 'Roe', symptoms: [] }))
    expect(await failed()).toMatchObject([{ label: 'Child · symptoms count IDB → DB' }])
  })

  it('sends what was saved while an upload was under way, and sends nothing twice', async () => {
    const referral = await refer()
    await flushAll()
    const form = await openForm(referral)
    await uploadsEnd(form)
    controls().reset()
    controls().disturb({ path: '/sync', delayMs: 150 })
    fillProfile(form)
    await form.saveStep1AndNext()
    await vi.waitFor(() => expect(controls().requests('/sync')).toHaveLength(1), 10_000)
    form.tapSymptom('bleeding')
    await Promise.all([form.saveStep2AndNext(), flushAll(), form.syncCaseToServer()])
    await uploadsEnd(form)

    expect(form.state.caseRecord).toMatchObject({ sync_status: 'SYNCED' })
    expect(casesThere(form)[0]!.symptoms).toContainEqual(
      expect.objectContaining({ symptom_code: 'bleeding', is_present: 1 }),
    )
    expect(controls().requests('/sync')).toHaveLength(2)
    await flushAll()
    expect(controls().requests('/secondary-screenings')).toHaveLength(2)
  })

  it("never writes an upload's answer into the case of the next traveller", async () => {
    const [one, other] = [await refer(), await refer({ name: 'Joan Roe' })]
    await flushAll()
    controls().disturb({ path: '/secondary-screenings', method: 'POST', delayMs: 150 })
    const form = await openForm(one)
    const cases = [form.state.caseUuid!]
    await form._doInitPage(other, 'test')
    cases.push(form.state.caseUuid!)
    await uploadsEnd(form)
    expect(form.state).toMatchObject({ caseUuid: cases[1], profile: { traveler_full_name: 'Joan Roe' } })
    for (const uuid of cases)
      expect((await dbGet('secondary_screenings', uuid))?.id).toBe(
        casesOf(server.database).where('client_uuid', uuid)[0]!.id,
      )
  })

  it('follows a case that was finished elsewhere, and does not finish it again', async () => {
    const form = await openForm(await refer())
    await flushAll()
    await uploadsEnd(form)
    const [held] = casesThere(form)
    server.database.write(casesOf(server.database).change({ ...held!, case_status: 'CLOSED' }))
    fillProfile(form)
    await form.saveStep1AndNext()
    await uploadsEnd(form)
    expect(form.state).toMatchObject({ viewOnly: true, notification: { status: 'CLOSED' } })
    host.leaveFor.mockClear()
    fillOutcome(form)
    Object.assign(form.state.disposition, { syndrome_classification: 'ILI', risk_level: 'LOW' })
    await form.dispositionCase()
    expect(host.leaveFor).not.toHaveBeenCalled()
    expect(await caseNow(form)).toMatchObject({ case_status: 'CLOSED', sync_status: 'SYNCED' })
  })
})

it('hands a case over to a colleague on the same phone', async () => {
  network.onLine = false
  const referral = await refer()
  const mine = await openForm(referral)
  await fillToAnalysis(mine)
  signIn(colleague)
  const theirs = await openForm(referral)
  expect(theirs.state.caseUuid).toBe(mine.state.caseUuid)
  fillOutcome(theirs)
  await theirs.dispositionCase()
  // The form that the first officer left open knows nothing of that.
  fillOutcome(mine)
  await mine.dispositionCase()

  network.onLine = true
  await syncForAnHour()
  const [held] = casesThere(theirs)
  expect(held).toMatchObject({ opened_by_user_id: officer.id, case_status: 'DISPOSITIONED' })
  expect(alertsThere(held!.id)).toMatchObject([{ created_by_user_id: colleague.id }])
})

it('ends a case with what a colleague entered on a phone that is two hours ahead', async () => {
  vi.setSystemTime(new Date().setHours(23))
  const form = await openForm(await refer())
  await fillToAnalysis(form)
  const soon = new Date(Date.now() + 2 * HOUR_MS)
  form.state.profile.arrival_datetime_input = localMinute(soon)
  form.state.symptoms.headache!.onset_date = localDay(soon)
  fillOutcome(form)
  await form.dispositionCase()
  expect(await caseNow(form)).toMatchObject({ case_status: 'DISPOSITIONED' })
  await uploadsEnd(form)
  expect(casesThere(form)[0]!.symptoms).toContainEqual(
    expect.objectContaining({ onset_date: localDay(soon) }),
  )
})

it('keeps why an officer disagreed with the verdict that nobody is ill', async () => {
  const form = await openForm(await refer({ temperature: '', signs: [] }))
  fillProfile(form)
  await form.saveStep3AndAnalyse()
  expect(form.state).toMatchObject({
    currentResult: { is_non_case: true },
    disposition: { final_disposition: 'RELEASED_NO_CONDITION', risk_level: 'LOW' },
  })
  Object.assign(form.state.officerOverride, { overrideNonCase: true, overrideNote: 'He can hardly stand.' })
  fillOutcome(form)
  await form.dispositionCase()
  expect((await caseNow(form)).officer_notes).toBe(
    'Bleeding gums since yesterday.\n\nOverride of the non-case verdict: He can hardly stand.',
  )
})

it('lets nobody save whose session has ended', async () => {
  const form = await openForm(await refer())
  fillProfile(form)
  await uploadsEnd(form)
  const before = await caseNow(form)
  tab.delete('AUTH_DATA')
  await form.saveStep1AndNext()
  expect(host.tell).toHaveBeenLastCalledWith('Session expired. Please log in again.')
  expect(await caseNow(form)).toEqual(before)
  expect(form.state).toMatchObject({ currentStep: 1, busy: false })
})

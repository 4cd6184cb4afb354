import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { findAccount, type Account } from '@server/accounts'
import { startServer, type RunningServer } from '@server/app'
import { alertsOf } from '@server/domain/alerts'
import { casesOf } from '@server/domain/cases'
import { referralsOf } from '@server/domain/screenings'
import { chanceFrom, openPage as openClosingPage, troubleBy } from '@/testing/storm'

const TRAVELLERS = 20
const SEED = Number(process.env.STORM_SEED ?? 20_260_301)

vi.mock('@/core/appConfig', async (original) => {
  const { APP_CONFIG } = await original<typeof import('@/core/appConfig')>()
  return { APP_CONFIG: { ...APP_CONFIG, SYNC_TIMEOUT_MS: 40 } }
})

const tab = new Map<string, string>()
const storage = {
  getItem: (key: string) => tab.get(key) ?? null,
  setItem: (key: string, value: string) => tab.set(key, value),
  removeItem: (key: string) => tab.delete(key),
}
const openPage = (mayClose: () => boolean) =>
  openClosingPage(
    async () => ({
      ...(await import('@/records/primaryScreening')),
      ...(await import('@/sync/engine')),
      ...(await import('./createCaseForm')),
    }),
    { mayClose },
  )
type Page = Awaited<ReturnType<typeof openPage>>

const dataDir = mkdtempSync(join(tmpdir(), 'case-storm-'))
let server: RunningServer
let officer: Account

beforeAll(async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  server = await startServer({ dataDir, testControls: true })
  officer = findAccount(server.database, 'poe_secondary')!
  tab.set('AUTH_DATA', JSON.stringify(officer))
  vi.stubGlobal('SERVER_URL', `${server.address}/api`)
  vi.stubGlobal('__SYNC_VERBOSE__', false)
  vi.stubGlobal('sessionStorage', storage)
  vi.stubGlobal('localStorage', storage)
})
afterAll(async () => {
  vi.useRealTimers()
  await server.close()
  rmSync(dataDir, { recursive: true })
})

/** An officer who does whatever the form still asks for. True once the case is finished. */
async function goOnWith(page: Page, referral: string): Promise<boolean> {
  const form = page.createCaseForm({ tell: () => {}, leaveFor: () => {} })
  await form._doInitPage(referral, 'test')
  const { state } = form
  if (state.viewOnly) return true
  Object.assign(state.profile, {
    traveler_age_years: 34,
    traveler_nationality_country_code: 'QT',
    journey_start_country_code: 'QT',
    conveyance_type: 'LAND',
    arrival_datetime_input: '2026-03-01T14:05',
  })
  await form.saveStep1AndNext()
  if (state.symptoms.bleeding!.is_present === null) form.tapSymptom('bleeding')
  await form.saveStep2AndNext()
  const code = 'CONTACT_PERSON_INFECTIOUS'
  state.exposures[code] = { exposure_code: code, response: 'YES', details: null }
  await form.saveStep3AndAnalyse()
  form.chooseDisposition('QUARANTINED')
  state.disposition.officer_notes = `Notes on ${referral}`
  if (!form.isActionDone('ISOLATION_PRECAUTIONS')) form.toggleAction('ISOLATION_PRECAUTIONS')
  await form.dispositionCase()
  return state.caseRecord?.case_status === 'DISPOSITIONED'
}

it(`brings every case and its alert to the server exactly once, whatever happens on the way (seed ${SEED})`, async () => {
  console.info(`storm seed: ${SEED}`)
  for (const level of ['log', 'warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {})
  const chance = chanceFrom(SEED)
  const letTimePass = () => vi.setSystemTime(Date.now() + 200_000)
  const mayClose = () => chance() < 0.01
  const finished = new Set<string>()
  const open: string[] = []

  let page = await openPage(mayClose)
  while (finished.size < TRAVELLERS) {
    server.controls!.reset()
    for (let request = 0; request < 40; request += 1)
      server.controls!.disturb({ path: '/', method: 'POST', ...troubleBy(chance) })
    const flushing = page.whileOpen(page.flushAll())
    if (!open.length) {
      const capture = await page.whileOpen(
        page.captureScreening(officer, {
          direction: 'ENTRY',
          gender: 'FEMALE',
          temperature: '38.7',
          symptomsPresent: true,
          name: `Traveller ${finished.size}`,
          signs: ['cough'],
        }),
      )
      if (capture) open.push(capture.referral!.client_uuid)
    }
    const [referral] = open
    if (referral && (await page.whileOpen(goOnWith(page, referral)))) {
      finished.add(referral)
      open.shift()
    }
    await flushing
    if (page.isClosed()) page = await openPage(mayClose)
    letTimePass()
  }

  server.controls!.reset()
  page = await openPage(() => false)
  const pending = async () => (await page.getPendingCounts()).reduce((sum, store) => sum + store.pending, 0)
  for (let round = 0; round < 5 && (await pending()) > 0; round += 1) {
    await page.flushAll()
    letTimePass()
  }
  expect(await pending()).toBe(0)

  const { dbGetAll } = await import('@/db/operations')
  const onDevice = await dbGetAll('secondary_screenings')
  const onServer = [...casesOf(server.database).all()]
  const uuidsOf = (records: { client_uuid: string }[]) => records.map(({ client_uuid }) => client_uuid).sort()
  expect(onDevice.map(({ notification_id }) => notification_id!).sort()).toEqual([...finished].sort())
  expect(uuidsOf(onServer)).toEqual(uuidsOf(onDevice))
  const wrong = onServer.filter((held) => {
    const here = onDevice.find(({ client_uuid }) => client_uuid === held.client_uuid)!
    return (
      held.case_status !== 'DISPOSITIONED' ||
      held.officer_notes !== `Notes on ${here.notification_id}` ||
      !held.symptoms.some(({ symptom_code }) => symptom_code === 'bleeding') ||
      held.exposures.length !== 1 ||
      held.suspected_diseases.length !== 3 ||
      alertsOf(server.database).where('case_id', held.id).length !== 1 ||
      referralsOf(server.database).get(held.referral_id)?.status !== 'CLOSED'
    )
  })
  expect(wrong).toEqual([])
}, 120_000)

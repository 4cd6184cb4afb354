import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { findAccount } from '@server/accounts'
import { startServer, type RunningServer } from '@server/app'
import { alertsOf } from '@server/domain/alerts'
import { casesOf } from '@server/domain/cases'
import { referralsOf, storeScreening } from '@server/domain/screenings'
import { caseItem } from '@server/resources/screeningRecords'
import { openPhone } from '@/testing/phones'
import type { CaseTravelCountry } from '@/db/recordTypes'
import type { CaseFormHost } from './caseFormHost'
import type { CaseForm } from './createCaseForm'
import type { ProfileForm } from './profile/profileForm'

const load = async () => ({
  ...(await import('@/sync/engine')),
  ...(await import('@/sync/caseNotices')),
  ...(await import('@/sync/serverNumber')),
  ...(await import('@/sync/sharedCase')),
  ...(await import('@/db/operations')),
  ...(await import('@/records/caseCopy')),
  ...(await import('./createCaseForm')),
  ...(await import('@/frames/referrals/referralSources')),
  ...(await import('@/core/pageEvents')),
  ...(await import('@/frames/referrals/queuePull')),
  ...(await import('@/frames/referrals/serverReferrals')),
})
type Phone = Awaited<ReturnType<typeof openPhone<Awaited<ReturnType<typeof load>>>>>

const dataDir = mkdtempSync(join(tmpdir(), 'two-phones-'))
const network = { onLine: true }
let server: RunningServer

beforeAll(async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  server = await startServer({ dataDir, testControls: true })
  vi.stubGlobal('SERVER_URL', `${server.address}/api`)
  vi.stubGlobal('navigator', network)
  vi.stubGlobal('__SYNC_VERBOSE__', false)
})
afterAll(async () => {
  vi.useRealTimers()
  await server.close()
  rmSync(dataDir, { recursive: true })
})
beforeEach(() => {
  for (const level of ['log', 'warn', 'debug'] as const) vi.spyOn(console, level).mockImplementation(() => {})
  network.onLine = true
  server.controls!.reset()
})

const letMinutesPass = (minutes: number) => vi.setSystemTime(Date.now() + minutes * 60_000)

/** A traveller, feverish as a rule, who was referred by somebody else. */
function refer(temperature_value = 39.1): string {
  const { screening } = storeScreening(server.database, {
    client_uuid: crypto.randomUUID(),
    captured_by_user_id: findAccount(server.database, 'poe_primary')!.id,
    captured_at: new Date().toISOString(),
    gender: 'MALE',
    symptoms_present: 1,
    temperature_value,
    temperature_unit: 'C',
    traveler_full_name: 'John Roe',
  })
  return referralsOf(server.database).where('screening_id', screening.id)[0]!.client_uuid
}

const idOf = (username: string) => findAccount(server.database, username)!.id
const phoneOf = (username: string) => openPhone(load, findAccount(server.database, username)!)
const uploadsEnd = ({ state }: CaseForm) =>
  vi.waitFor(() => expect(state.caseSyncState.running).toBe(false), 10_000)

const SOUND_PROFILE = {
  traveler_age_years: 34,
  traveler_nationality_country_code: 'QT',
  journey_start_country_code: 'QT',
  conveyance_type: 'LAND',
  arrival_datetime_input: '2026-03-01T14:05',
}

/** Opens the traveller's case and fills it in, up to its last step. */
const examine = (
  phone: Phone,
  referral: string,
  isBleeding: boolean,
  tell: CaseFormHost['tell'] = () => {},
) =>
  phone(async ({ createCaseForm }) => {
    const form = createCaseForm({ tell, leaveFor: () => {} })
    await form._doInitPage(referral, 'test')
    Object.assign(form.state.profile, SOUND_PROFILE)
    await form.saveStep1AndNext()
    if (isBleeding) for (const code of ['bleeding', 'headache']) form.tapSymptom(code)
    await form.saveStep2AndNext()
    const code = 'CONTACT_PERSON_INFECTIOUS'
    if (isBleeding) form.state.exposures[code] = { exposure_code: code, response: 'YES', details: null }
    await form.saveStep3AndAnalyse()
    await uploadsEnd(form)
    return form
  })

const finish = (phone: Phone, form: CaseForm, disposition: string) =>
  phone(async ({ flushAll }) => {
    form.chooseDisposition(disposition)
    form.state.disposition.officer_notes = `${disposition} it is`
    if (!form.state.actions.some(({ is_done }) => is_done)) form.toggleAction('ISOLATION_PRECAUTIONS')
    await form.dispositionCase()
    await uploadsEnd(form)
    await flushAll()
  })

it.each(['at once', 'without a network, and later'])(
  'lets the first ending of a case stand when a colleague ends it %s',
  async (when) => {
    const referral = refer()
    const [first, second] = [await phoneOf('poe_secondary'), await phoneOf('poe_admin')]
    // The colleague has reached the last step before the bleeding is found.
    const light = await examine(second, referral, false)
    const grave = await examine(first, referral, true)
    expect(light.state.caseUuid).toBe(grave.state.caseUuid)
    await finish(first, grave, 'ISOLATED_ADMITTED')

    network.onLine = when === 'at once'
    await finish(second, light, 'RELEASED_NO_CONDITION')
    network.onLine = true
    letMinutesPass(30)
    await second(({ flushAll }) => flushAll())

    const there = casesOf(server.database).where('client_uuid', grave.state.caseUuid!)
    expect(there).toMatchObject([{ final_disposition: 'ISOLATED_ADMITTED', risk_level: 'CRITICAL' }])
    expect(alertsOf(server.database).where('case_id', there[0]!.id)).toHaveLength(1)
    await second(async ({ dbGet, getPendingCounts, caseNoticesFor }) => {
      const held = await dbGet('secondary_screenings', light.state.caseUuid!)
      expect(held).toMatchObject({ final_disposition: 'ISOLATED_ADMITTED', risk_level: 'CRITICAL' })
      if (when !== 'at once')
        expect(held!.left_out).toMatchObject({ officer_notes: { saved: 'RELEASED_NO_CONDITION it is' } })
      expect((await getPendingCounts()).every(({ pending }) => pending === 0)).toBe(true)
      const colleague = findAccount(server.database, 'poe_admin')!
      expect(caseNoticesFor(colleague.id)).toMatchObject([{ kind: 'overtaken', caseUuid: held!.client_uuid }])
    })
  },
)

it("tells this phone's own ending, whose answer was lost, from a colleague's", async () => {
  const phone = await phoneOf('poe_secondary')
  const form = await examine(phone, refer(), true)
  server.controls!.disturb({ path: '/sync', method: 'POST' })
  server.controls!.disturb({ path: '/sync', method: 'POST', drop: 'after' })
  await finish(phone, form, 'ISOLATED_ADMITTED')
  letMinutesPass(5)
  await phone(async ({ flushAll, dbGet, caseNoticesFor }) => {
    await flushAll()
    expect(await dbGet('secondary_screenings', form.state.caseUuid!)).toMatchObject({ sync_status: 'SYNCED' })
    expect(caseNoticesFor(findAccount(server.database, 'poe_secondary')!.id)).toEqual([])
  })
})

it.each([
  ['his own', 'poe_secondary', 0],
  ["a colleague's", 'poe_admin', 1],
  ["a colleague's on another phone, of which a list has told", 'poe_admin', 1],
])(
  'tells an officer of an ending that his tab has not seen, unless it is his own: %s',
  async (where, who, told) => {
    const referral = refer()
    const phone = await phoneOf('poe_secondary')
    const signIn = (username: string) =>
      phone(async () => {
        const account = JSON.stringify(findAccount(server.database, username)!)
        for (const area of [localStorage, sessionStorage]) area.setItem('AUTH_DATA', account)
      })
    const late = await examine(phone, referral, false)
    if (where.endsWith('told')) {
      const other = await phoneOf(who)
      await finish(other, await examine(other, referral, true), 'ISOLATED_ADMITTED')
      const [there] = casesOf(server.database).where('client_uuid', late.state.caseUuid!)
      await phone(({ storeCaseItems }) => storeCaseItems([caseItem(server.database, there!)]))
    } else {
      await signIn(who)
      await finish(phone, await examine(phone, referral, true), 'ISOLATED_ADMITTED')
      await signIn('poe_secondary')
    }
    await phone(async ({ caseNoticesFor }) => {
      await late.saveStep1AndNext()
      expect(late.state.viewOnly).toBe(true)
      expect(caseNoticesFor(findAccount(server.database, 'poe_secondary')!.id)).toHaveLength(told)
    })
  },
)

it('raises no second alert for an ending that has not got through', async () => {
  const referral = refer()
  const [first, second] = [await phoneOf('poe_secondary'), await phoneOf('poe_admin')]
  const late = await examine(first, referral, true)
  const form = await examine(second, referral, false)
  server.controls!.disturb({ path: '/sync', status: 503 })
  await finish(first, late, 'ISOLATED_ADMITTED')
  letMinutesPass(1)
  await finish(second, form, 'QUARANTINED')
  letMinutesPass(5)
  await first(({ flushAll }) => flushAll())
  const [there] = casesOf(server.database).where('client_uuid', form.state.caseUuid!)
  expect(there).toMatchObject({ final_disposition: 'QUARANTINED' })
  expect(alertsOf(server.database).where('case_id', there!.id)).toMatchObject([
    { alert_details: 'QUARANTINED it is' },
  ])
})

/** What an officer presses, each step by itself. */
const open = (phone: Phone, referral: string) =>
  phone(async ({ createCaseForm }) => {
    const form = createCaseForm({ tell: () => {}, leaveFor: () => {} })
    await form._doInitPage(referral, 'test')
    await uploadsEnd(form)
    return form
  })

it('keeps the findings of both, and lets nobody decide without them', async () => {
  const referral = refer()
  const [first, second] = [await phoneOf('poe_secondary'), await phoneOf('poe_admin')]
  const light = await examine(second, referral, false)
  light.state.profile.phone_number = '0991 234 567'
  await examine(first, referral, true)
  // Whoever has not seen the bleeding can't end the case with "Allow entry".
  await finish(second, light, 'RELEASED_NO_CONDITION')
  expect(light.state).toMatchObject({ viewOnly: false, currentResult: null, suspectedDiseases: [] })
  expect(light.state.symptoms.bleeding).toMatchObject({ is_present: 1 })
  await second(() => light.saveStep3AndAnalyse())
  await finish(second, light, 'ISOLATED_ADMITTED')
  const [there] = casesOf(server.database).where('client_uuid', light.state.caseUuid!)
  expect(there).toMatchObject({
    case_status: 'DISPOSITIONED',
    risk_level: 'CRITICAL',
    phone_number: '+999991234567',
    exposures: [{ exposure_code: 'CONTACT_PERSON_INFECTIOUS', response: 'YES' }],
  })
})

it('tells an officer who ended a case offline of findings that he could not see', async () => {
  const referral = refer()
  const [first, second] = [await phoneOf('poe_secondary'), await phoneOf('poe_admin')]
  const light = await examine(second, referral, false)
  network.onLine = false
  await finish(second, light, 'RELEASED_NO_CONDITION')
  network.onLine = true
  letMinutesPass(1)
  await examine(first, referral, true)
  letMinutesPass(5)
  await second(async ({ flushAll, caseNoticesFor }) => {
    // The upload that finds them fails; the next one finds nothing new.
    server.controls!.disturb({ path: '/sync', status: 503 })
    await flushAll()
    letMinutesPass(5)
    await flushAll()
    expect(caseNoticesFor(findAccount(server.database, 'poe_admin')!.id)).toMatchObject([
      { kind: 'decided-without' },
    ])
  })
  const [there] = casesOf(server.database).where('client_uuid', light.state.caseUuid!)
  expect(there!.symptoms).toContainEqual(expect.objectContaining({ symptom_code: 'bleeding', is_present: 1 }))
  // Nor has whoever made them left the case to him.
  await first(async ({ writeToIdb, pullPages }) => writeToIdb((await pullPages(() => true)).items))
  await vi.waitFor(async () =>
    expect(await heard(first, 'poe_secondary')).toMatchObject([{ kind: 'overtaken' }]),
  )
})

it('tells whoever has the phone by then of findings that an ending offline lacks', async () => {
  const referral = refer()
  const [first, second] = [await phoneOf('poe_secondary'), await phoneOf('poe_admin')]
  const light = await examine(second, referral, false)
  await examine(first, referral, true)
  network.onLine = false
  await finish(second, light, 'RELEASED_NO_CONDITION')
  network.onLine = true
  letMinutesPass(30)
  await second(async ({ flushAll }) => {
    sessionStorage.setItem('AUTH_DATA', JSON.stringify(findAccount(server.database, 'poe_primary')))
    await flushAll()
  })
  for (const username of ['poe_admin', 'poe_primary'])
    expect(await heard(second, username)).toMatchObject([{ kind: 'decided-without' }])
})

it.each<[what: string, look: (form: CaseForm) => void, isFound: boolean]>([
  ['bleeding', (form) => form.tapSymptom('bleeding'), true],
  ['a fever', (form) => form.enterTemperature(39.6), true],
  ['a country', ({ state }) => state.travelCountries.push({ country_code: 'QH' } as CaseTravelCountry), true],
  ['no jaundice', (form) => [1, 2].forEach(() => form.tapSymptom('jaundice')), false],
])(
  'tells whoever has the phone by then of findings alone that came after a colleague had finished the case: %s',
  async (_, look, isFound) => {
    // The form proposes the reading of the first screening.
    const referral = refer()
    const [first, second] = [await phoneOf('poe_secondary'), await phoneOf('poe_admin')]
    const light = await examine(second, referral, false)
    const late = await open(first, referral)
    network.onLine = false
    await first(async () => {
      look(late)
      await late.saveStep2AndNext()
    })
    network.onLine = true
    await second(async () => {
      light.enterTemperature(37.1)
      await light.saveStep3AndAnalyse()
    })
    await finish(second, light, 'RELEASED_NO_CONDITION')
    await first(async ({ flushAll }) => {
      sessionStorage.setItem('AUTH_DATA', JSON.stringify(findAccount(server.database, 'poe_primary')))
      await flushAll()
    })
    expect(await heard(first, 'poe_secondary')).toMatchObject([{ kind: 'overtaken' }])
    expect(await heard(first, 'poe_primary')).toMatchObject(isFound ? [{ kind: 'decided-without' }] : [])
  },
)

it.each(['finished', 'still open'])(
  'gives a traveller one case, opened offline beside one that is %s',
  async (how) => {
    const referral = refer()
    const [first, second] = [await phoneOf('poe_secondary'), await phoneOf('poe_admin')]
    // The queue has told the second phone of the traveller.
    await second(({ findReferral }) => findReferral(referral))
    network.onLine = false
    const late = await open(second, referral)
    await second(async () => {
      late.state.profile.phone_number = '0991 234 567'
      await late.keepDraft()
    })
    network.onLine = true
    const form = await examine(first, referral, true)
    if (how === 'finished') await finish(first, form, 'ISOLATED_ADMITTED')
    letMinutesPass(5)
    await second(async ({ flushAll, dbGetAll }) => {
      await flushAll()
      const held = await dbGetAll('secondary_screenings')
      expect(held).toMatchObject([{ client_uuid: form.state.caseUuid, sync_status: 'SYNCED' }])
      if (how === 'finished')
        expect(held[0]!.left_out).toMatchObject({ phone_number: { [idOf('poe_admin')]: '0991 234 567' } })
    })
    // What was typed goes on in the case that there is.
    const { state } = await open(second, referral)
    expect([state.viewOnly, state.profile.phone_number]).toEqual(
      how === 'finished' ? [true, ''] : [false, '0991 234 567'],
    )
    expect(
      casesOf(server.database).where(
        'referral_id',
        referralsOf(server.database).where('client_uuid', referral)[0]!.id,
      ),
    ).toHaveLength(1)
  },
)

it('shows a finished case to whoever has heard that his own has become part of it', async () => {
  const { referral, first, second, late } = await openUnheard()
  await finish(first, await examine(first, referral, true), 'ISOLATED_ADMITTED')
  network.onLine = false
  await enter(second, late, SOUND_PROFILE)
  network.onLine = true
  letMinutesPass(5)
  await second(async ({ flushAll, caseNoticesFor, forgetNotice }) => {
    await flushAll()
    await late.followEnding()
    expect(late.state.viewOnly).toBe(false)
    caseNoticesFor(findAccount(server.database, 'poe_admin')!.id).forEach(forgetNotice)
    await late.followEnding()
    expect(late.state.viewOnly).toBe(true)
  })
})

it('takes no form from under who types in it, and has not heard that his case is part of a finished one', async () => {
  const { referral, first, second, late } = await openUnheard()
  await finish(first, await examine(first, referral, true), 'ISOLATED_ADMITTED')
  letMinutesPass(5)
  await second(async ({ flushAll }) => {
    late.state.profile.closest_landmark = 'The bridge'
    await flushAll()
    await late.followEnding()
  })
  expect(late.state).toMatchObject({ viewOnly: false, profile: { closest_landmark: 'The bridge' } })
})

it("knows an officer's own ending that has become part of a colleague's case", async () => {
  const referral = refer()
  const [first, second] = [await phoneOf('poe_secondary'), await phoneOf('poe_admin')]
  await second(({ findReferral }) => findReferral(referral))
  network.onLine = false
  const otherTab = await open(second, referral)
  Object.assign(otherTab.state.profile, SOUND_PROFILE)
  await finish(second, await examine(second, referral, false), 'QUARANTINED')
  network.onLine = true
  await examine(first, referral, true)
  letMinutesPass(5)
  await second(({ flushAll }) => flushAll())
  await second(() => otherTab.saveStep1AndNext())
  expect(otherTab.state.viewOnly).toBe(true)
  expect(await heard(second, 'poe_admin')).toMatchObject([{ kind: 'decided-without' }])
})

it.each([
  ['entered something', ['overtaken']],
  ['only looked at it', []],
])("tells of a colleague's ending to an officer who has %s", async (what, heard) => {
  const referral = refer()
  const [first, second] = [await phoneOf('poe_secondary'), await phoneOf('poe_admin')]
  const late = await open(second, referral)
  await second(async () => {
    await uploadsEnd(late)
    if (what === 'entered something') late.state.profile.phone_number = '0991 234 567'
    await late.keepDraft()
  })
  await finish(first, await examine(first, referral, true), 'ISOLATED_ADMITTED')
  await second(async ({ caseNoticesFor }) => {
    await late.syncCaseToServer(true)
    expect(late.state.viewOnly).toBe(true)
    const notices = caseNoticesFor(findAccount(server.database, 'poe_admin')!.id)
    expect(notices.map(({ kind }) => kind)).toEqual(heard)
  })
})

it('leaves what was typed to be read when the next officer on the same phone ends the case', async () => {
  const referral = refer()
  const phone = await phoneOf('poe_secondary')
  const left = await open(phone, referral)
  await phone(async () => {
    left.tapSymptom('bleeding')
    left.state.profile.closest_landmark = 'The bridge'
    await left.keepDraft()
    sessionStorage.setItem('AUTH_DATA', JSON.stringify(findAccount(server.database, 'poe_primary')))
  })
  const other = await open(phone, referral)
  await phone(async () => {
    other.state.profile.closest_landmark = 'The school'
    await other.keepDraft()
    sessionStorage.setItem('AUTH_DATA', JSON.stringify(findAccount(server.database, 'screener')))
  })
  const same = await open(phone, referral)
  await phone(async () => {
    same.chooseDisposition('RELEASED_NO_CONDITION')
    await same.keepDraft()
    sessionStorage.setItem('AUTH_DATA', JSON.stringify(findAccount(server.database, 'poe_admin')))
  })
  const form = await examine(phone, referral, false)
  await finish(phone, form, 'RELEASED_NO_CONDITION')
  const held = await phone(({ dbGet }) => dbGet('secondary_screenings', form.state.caseUuid!))
  expect(held!.left_out).toEqual({
    symptoms: { [idOf('poe_secondary')]: 'bleeding' },
    closest_landmark: { [idOf('poe_secondary')]: 'The bridge', [idOf('poe_primary')]: 'The school' },
  })
  for (const username of ['poe_secondary', 'poe_primary'])
    expect(await heard(phone, username)).toMatchObject([{ kind: 'overtaken' }])
  for (const username of ['screener', 'poe_admin']) expect(await heard(phone, username)).toEqual([])
})

it('tells nobody that a colleague has finished the case that he left to him, and shows it where it is open', async () => {
  const referral = refer()
  const [first, second] = [await phoneOf('poe_secondary'), await phoneOf('poe_admin')]
  const form = await examine(first, referral, true)
  await finish(second, await examine(second, referral, true), 'ISOLATED_ADMITTED')
  await first(async ({ writeToIdb, pullPages, onPageEvent }) => {
    const stop = onPageEvent('case-notice', () => void form.followEnding())
    await writeToIdb((await pullPages(() => true)).items)
    await vi.waitFor(() => expect(form.state.caseRecord).toMatchObject({ case_status: 'DISPOSITIONED' }))
    stop()
  })
  expect(await heard(first, 'poe_secondary')).toEqual([])
})

/** The second phone has opened a case of which the server has yet to hear. */
async function openUnheard() {
  const referral = refer()
  const [first, second] = [await phoneOf('poe_secondary'), await phoneOf('poe_admin')]
  await second(({ findReferral }) => findReferral(referral))
  network.onLine = false
  const late = await open(second, referral)
  network.onLine = true
  return { referral, first, second, late }
}

it('tells of an ending to an officer who first saved while the server was asked for the case', async () => {
  const { referral, first, second, late } = await openUnheard()
  await finish(first, await examine(first, referral, true), 'ISOLATED_ADMITTED')
  letMinutesPass(5)
  server.controls!.reset()
  server.controls!.disturb({ path: '/by-notification', delayMs: 600 })
  await second(async ({ flushAll }) => {
    const upload = flushAll()
    await vi.waitFor(() => expect(server.controls!.requests('/by-notification')).toHaveLength(1))
    Object.assign(late.state.profile, { ...SOUND_PROFILE, closest_landmark: 'The bridge' })
    await late.saveStep1AndNext()
    expect(late.state.currentStep).toBe(2)
    await upload
  })
  expect(await heard(second, 'poe_admin')).toMatchObject([{ kind: 'overtaken' }])
})

it.each(['', ' and a false 404'])('lets nothing cleared come back after a lost answer%s', async (trouble) => {
  const phone = await phoneOf('poe_secondary')
  const form = await examine(phone, refer(), true)
  const { profile } = form.state
  const save = (isAnswered: boolean) =>
    phone(async () => {
      if (!isAnswered) server.controls!.disturb({ path: '/sync', drop: 'after' })
      await form.saveStep1AndNext()
      await uploadsEnd(form)
    })
  const visit = { client_uuid: 'visit', country_code: 'QH', travel_role: 'VISITED' } as CaseTravelCountry
  Object.assign(form.state, { travelCountries: [visit] })
  profile.phone_number = '0991 234 567'
  await save(false)
  Object.assign(form.state, { travelCountries: [] })
  profile.phone_number = ''
  if (trouble) {
    server.controls!.disturb({ path: '/screening-records', status: 404 })
    await phone(({ reopenIfLost }) => reopenIfLost(form.state.caseUuid!))
    server.controls!.disturb({ path: '/by-notification', status: 500 })
    server.controls!.disturb({ path: '/secondary-screenings', method: 'POST', status: 503 })
  }
  await save(true)
  letMinutesPass(5)
  if (trouble) await phone(({ flushAll }) => flushAll())
  const [there] = casesOf(server.database).where('client_uuid', form.state.caseUuid!)
  expect(there).toMatchObject({ phone_number: null, travel_countries: [] })
  expect(form.state).toMatchObject({ profile: { phone_number: '' }, travelCountries: [] })
})

it('shows what was entered offline also in a case that a list has told of since', async () => {
  const referral = refer()
  const [first, second] = [await phoneOf('poe_secondary'), await phoneOf('poe_admin')]
  await second(({ findReferral }) => findReferral(referral))
  network.onLine = false
  await examine(second, referral, true)
  network.onLine = true
  const { state } = await examine(first, referral, false)
  const [there] = casesOf(server.database).where('client_uuid', state.caseUuid!)
  network.onLine = false
  await second(({ storeCaseItems }) => storeCaseItems([caseItem(server.database, there!)]))
  const form = await open(second, referral)
  expect(form.state).toMatchObject({
    caseUuid: state.caseUuid,
    exposures: { CONTACT_PERSON_INFECTIOUS: { response: 'YES' } },
  })
})

it('goes on in the case that the open one has become part of', async () => {
  const referral = refer()
  const [first, second] = [await phoneOf('poe_secondary'), await phoneOf('poe_admin')]
  await second(({ findReferral }) => findReferral(referral))
  network.onLine = false
  const late = await examine(second, referral, true)
  network.onLine = true
  const form = await examine(first, referral, false)
  // The engine joins the two while the form stands open.
  letMinutesPass(5)
  await second(({ flushAll }) => flushAll())
  network.onLine = false
  await second(async () => {
    late.state.profile.closest_landmark = 'The bridge'
    await late.saveStep1AndNext()
  })
  expect(late.state.exposures.CONTACT_PERSON_INFECTIOUS).toMatchObject({ response: 'YES' })
  const held = await second(({ dbGetAll }) => dbGetAll('secondary_screenings'))
  expect(held).toMatchObject([{ client_uuid: form.state.caseUuid, closest_landmark: 'The bridge' }])
})

it.each([
  ['', { delayMs: 600 }],
  [', also where the look at that gets lost', { drop: 'before' as const }],
])(
  'keeps what two phones write at the same moment, neither having seen the other%s',
  async (_also, trouble) => {
    const referral = refer()
    const [first, second] = [await phoneOf('poe_secondary'), await phoneOf('poe_admin')]
    const forms = [await examine(first, referral, true), await examine(second, referral, false)] as const
    const [READ, WRITE] = [{ path: '/screening-records' }, { path: '/sync' }]
    for (const _more of [1, 2, 3]) {
      await second(() => forms[1].saveStep1AndNext())
      await uploadsEnd(forms[1])
    }
    server.controls!.reset()
    server.controls!.disturb({ ...WRITE, delayMs: 300 })
    forms[1].state.profile.closest_landmark = 'The bridge'
    await second(() => forms[1].saveStep1AndNext())
    await vi.waitFor(() => expect(server.controls!.requests(WRITE.path)).toHaveLength(1))
    forms[0].state.profile.vehicle_reg = 'QL 123'
    server.controls!.disturb(READ)
    server.controls!.disturb({ ...READ, ...trouble })
    await first(() => forms[0].saveStep1AndNext())
    for (const form of forms) await uploadsEnd(form)
    letMinutesPass(5)
    await first(({ flushAll }) => flushAll())
    const [there] = casesOf(server.database).where('client_uuid', forms[0].state.caseUuid!)
    expect(there).toMatchObject({ closest_landmark: 'The bridge', vehicle_reg: 'QL 123' })
  },
)

it.each([
  [500, 2],
  [500, 30],
  [403, 30],
])(
  "keeps a colleague's findings where the server answers %i when asked for them, %i times",
  async (status, times) => {
    const referral = refer()
    const [first, second] = [await phoneOf('poe_secondary'), await phoneOf('poe_admin')]
    const forms = [await examine(first, referral, false), await examine(second, referral, false)] as const
    const findSign = (phone: Phone, form: CaseForm, sign: string, fields: object) =>
      phone(async () => {
        form.tapSymptom(sign)
        Object.assign(form.state.profile, fields)
        await form.saveStep1AndNext()
        await form.saveStep2AndNext()
        await form.saveStep3AndAnalyse()
        await uploadsEnd(form)
      })
    const there = () => {
      const [held] = casesOf(server.database).where('client_uuid', forms[0].state.caseUuid!)
      const { closest_landmark, vehicle_reg, symptoms } = held!
      const signs = symptoms.filter(({ is_present }) => is_present).map(({ symptom_code }) => symptom_code)
      return { closest_landmark, vehicle_reg, signs: signs.sort() }
    }
    await findSign(first, forms[0], 'bleeding', { closest_landmark: 'The bridge' })
    for (const path of ['/screening-records', '/by-notification'])
      server.controls!.disturb({ path, method: 'GET', status, times })
    await findSign(second, forms[1], 'headache', { vehicle_reg: 'QL 1' })
    for (let pass = 0; pass < 5; pass += 1) {
      letMinutesPass(4)
      await second(({ flushAll }) => flushAll())
    }
    expect(there()).toMatchObject({ closest_landmark: 'The bridge', vehicle_reg: 'QL 1' })
    expect(there().signs).toContain('bleeding')
    // Once it is shown, everything comes together.
    server.controls!.reset()
    letMinutesPass(10)
    await second(({ flushAll }) => flushAll())
    expect(there().signs).toEqual(expect.arrayContaining(['bleeding', 'headache']))
  },
)

it('brings the findings of a finished case to those of a colleague as soon as these are shown', async () => {
  const referral = refer()
  const [first, second] = [await phoneOf('poe_secondary'), await phoneOf('poe_admin')]
  const form = await examine(second, referral, false)
  await examine(first, referral, true)
  await second(() => form.saveStep3AndAnalyse())
  await uploadsEnd(form)
  for (const path of ['/screening-records', '/by-notification'])
    server.controls!.disturb({ path, method: 'GET', status: 403, times: 99 })
  await second(() => form.saveStep3AndAnalyse())
  await finish(second, form, 'ISOLATED_ADMITTED')
  const there = () => casesOf(server.database).where('client_uuid', form.state.caseUuid!)[0]!
  expect(there()).toMatchObject({ case_status: 'DISPOSITIONED', actions: [] })
  server.controls!.reset()
  letMinutesPass(10)
  await second(({ flushAll }) => flushAll())
  expect(there().actions).toContainEqual(expect.objectContaining({ action_code: 'ISOLATION_PRECAUTIONS' }))
  expect(there().symptoms).toContainEqual(
    expect.objectContaining({ symptom_code: 'bleeding', is_present: 1 }),
  )
})

const enter = (phone: Phone, form: CaseForm, fields: Partial<ProfileForm>) =>
  phone(async () => {
    Object.assign(form.state.profile, fields)
    await form.saveStep1AndNext()
    await uploadsEnd(form)
  })
const heard = (phone: Phone, username: string) =>
  phone(async ({ caseNoticesFor }) => caseNoticesFor(findAccount(server.database, username)!.id))

it('writes over nothing of a colleague in a case that is opened again, since the answer to its opening got lost', async () => {
  const { referral, first, second, late } = await openUnheard()
  server.controls!.disturb({ path: '/secondary-screenings', method: 'POST', drop: 'after' })
  await enter(second, late, SOUND_PROFILE)
  const form = await open(first, referral)
  expect(form.state.caseUuid).toBe(late.state.caseUuid)
  await enter(first, form, { ...SOUND_PROFILE, closest_landmark: 'The bridge' })
  server.controls!.disturb({ path: '/by-notification', status: 409 })
  await enter(second, late, { vehicle_reg: 'QL 123' })
  const [there] = casesOf(server.database).where('client_uuid', late.state.caseUuid!)
  expect(there).toMatchObject({ closest_landmark: 'The bridge', vehicle_reg: 'QL 123' })
})

it('notices that a colleague wrote over an entry also where the server tells version 1 for ever', async () => {
  const send = globalThis.fetch
  let colleagueWrites: (() => void) | undefined
  vi.stubGlobal('fetch', async (address: string, request: RequestInit) => {
    const answer = await send(address, request)
    const text = (await answer.text()).replace(/"record_version":\d+/g, '"record_version":1')
    if (address.endsWith('/sync')) {
      colleagueWrites?.()
      colleagueWrites = undefined
    }
    return new Response(text, { status: answer.status })
  })
  const phone = await phoneOf('poe_secondary')
  const form = await examine(phone, refer(), true)
  const cases = casesOf(server.database)
  const there = () => cases.where('client_uuid', form.state.caseUuid!)[0]!
  letMinutesPass(5)
  // He has read the case before this entry arrives.
  const read = structuredClone(there())
  colleagueWrites = () => {
    const { record_version } = there()
    server.database.write(cases.change({ ...read, next_of_kin_name: 'Ann', record_version }))
  }
  await enter(phone, form, { phone_number: '0991 234 567' })
  letMinutesPass(5)
  await phone(({ flushAll }) => flushAll())
  vi.stubGlobal('fetch', send)
  expect(there()).toMatchObject({ phone_number: '+999991234567', next_of_kin_name: 'Ann' })
})

it('lays no saved entry over what a colleague has made of it since', async () => {
  const referral = refer()
  const [first, second] = [await phoneOf('poe_secondary'), await phoneOf('poe_admin')]
  const early = await examine(first, referral, true)
  await enter(first, early, { phone_number: '0991 234 567' })
  await enter(second, await open(second, referral), { phone_number: '0991 234 999' })
  // The page was closed without a word, and opened again.
  expect((await open(first, referral)).state.profile.phone_number).toBe('+999991234999')
  // Or it stood open all the time.
  await first(async () => {
    await early.saveStep2AndNext()
    await uploadsEnd(early)
  })
  expect(early.state.profile.phone_number).toBe('+999991234999')
})

it('takes no newer reading of a colleague back where the old one is typed again', async () => {
  const referral = refer(39)
  const [first, second] = [await phoneOf('poe_secondary'), await phoneOf('poe_admin')]
  const form = await examine(first, referral, false)
  const late = await open(second, referral)
  await first(async () => form.enterTemperature('39.0'))
  await second(async () => {
    late.enterTemperature('40.1')
    await late.saveStep2AndNext()
    await uploadsEnd(late)
  })
  await enter(first, form, {})
  await first(async () => {
    await form.saveStep2AndNext()
    await uploadsEnd(form)
  })
  expect(casesOf(server.database).where('client_uuid', form.state.caseUuid!)).toMatchObject([
    { temperature_value: 40.1 },
  ])
})

it('takes no reading of a colleague back with the one that the form proposes', async () => {
  const referral = refer(36.6)
  const [first, second] = [await phoneOf('poe_secondary'), await phoneOf('poe_admin')]
  const [form, late] = [await open(first, referral), await open(second, referral)]
  await second(async () => late.enterTemperature('39.4'))
  for (const [phone, each] of [
    [second, late],
    [first, form],
  ] as const) {
    await phone(() => each.saveStep2AndNext())
    await uploadsEnd(each)
  }
  const fever = expect.objectContaining({ symptom_code: 'high_fever', is_present: 1 })
  expect(casesOf(server.database).where('client_uuid', form.state.caseUuid!)).toMatchObject([
    { temperature_value: 39.4, symptoms: expect.arrayContaining([fever]) },
  ])
  expect(form.state).toMatchObject({
    vitals: { temperature_value: 39.4 },
    symptoms: { high_fever: { is_present: 1 } },
  })
})

it("lets no colleague's lower reading take back a fever that was measured again", async () => {
  const referral = refer(39.1)
  const [first, second] = [await phoneOf('poe_secondary'), await phoneOf('poe_admin')]
  const [form, late] = [await open(first, referral), await open(second, referral)]
  for (const [phone, each, reading] of [
    [second, late, '36.8'],
    [first, form, '39.1'],
  ] as const) {
    await phone(async () => {
      each.enterTemperature(reading)
      await each.saveStep2AndNext()
    })
    await uploadsEnd(each)
  }
  expect(form.state).toMatchObject({ symptoms: { high_fever: { is_present: 1 } } })
  expect(await heard(first, 'poe_secondary')).toMatchObject([{ kind: 'contradicted' }])
})

it('leaves a reading that is being typed as it is while the entries of a colleague arrive', async () => {
  const referral = refer()
  const [first, second] = [await phoneOf('poe_secondary'), await phoneOf('poe_admin')]
  const form = await examine(first, referral, false)
  await enter(second, await open(second, referral), { closest_landmark: 'The bridge' })
  await first(async () => form.enterTemperature('38.'))
  await enter(first, form, {})
  expect(form.state).toMatchObject({
    profile: { closest_landmark: 'The bridge' },
    vitals: { temperature_value: '38.' },
  })
})

it('leaves a document its number and a place its village when a colleague has chosen the same', async () => {
  const referral = refer()
  const [first, second] = [await phoneOf('poe_secondary'), await phoneOf('poe_admin')]
  const form = await examine(first, referral, false)
  const late = await open(second, referral)
  const chosen = { travel_document_type: 'PASSPORT', home_district_id: 3 }
  const whole = { ...chosen, travel_document_number: 'P1234567', home_ta_id: 31, home_village_id: 312 }
  await enter(first, form, whole)
  await enter(second, late, chosen)
  expect(casesOf(server.database).where('client_uuid', form.state.caseUuid!)).toMatchObject([whole])
  expect(late.state.profile).toMatchObject(whole)
  expect(await heard(second, 'poe_admin')).toEqual([])
})

it.each([
  ['another number', '0991 234 999', [{ kind: 'contradicted' }]],
  ['the same one', '+999 991 234 567', []],
])('tells whoever had typed a number that a colleague has saved %s since', async (_what, theirs, notices) => {
  const referral = refer()
  const [first, second] = [await phoneOf('poe_secondary'), await phoneOf('poe_admin')]
  const form = await examine(first, referral, false)
  const late = await open(second, referral)
  const phone_number = '0991 234 567'
  await second(async () => {
    Object.assign(late.state.profile, { phone_number })
    await late.keepDraft()
  })
  await enter(first, form, { phone_number: theirs })
  expect((await open(second, referral)).state.profile).toMatchObject({ phone_number })
  expect(await heard(second, 'poe_admin')).toMatchObject(notices)
})

it('takes no officer for his own colleague who has the case open twice', async () => {
  const referral = refer()
  const phone = await phoneOf('poe_secondary')
  const left = await examine(phone, referral, false)
  await phone(async () => {
    left.state.profile.phone_number = '0991 2'
    await left.keepDraft()
  })
  await enter(phone, await open(phone, referral), { phone_number: '0991 234 567' })
  await phone(() => left.syncCaseToServer(true))
  expect(await heard(phone, 'poe_secondary')).toEqual([])
})

it('writes over nothing of a colleague when a case is sent again that nobody has changed here', async () => {
  const referral = refer()
  const [first, second] = [await phoneOf('poe_secondary'), await phoneOf('poe_admin')]
  const early = await examine(first, referral, true)
  const late = await open(second, referral)
  await second(async () => {
    late.state.profile.closest_landmark = 'The bridge'
    late.state.profile.traveler_age_years = 43
    await late.saveStep1AndNext()
    await uploadsEnd(late)
  })
  await first(async ({ dbGet }) => {
    await early.syncCaseToServer(true)
    const colleagues = { closest_landmark: 'The bridge', traveler_age_years: 43 }
    expect(casesOf(server.database).where('client_uuid', early.state.caseUuid!)).toMatchObject([colleagues])
    const held = await dbGet('secondary_screenings', early.state.caseUuid!)
    expect(held).toMatchObject({ ...colleagues, sync_status: 'SYNCED' })
  })
})

const CONTACT = 'CONTACT_DEAD_BODY'
const answersOf = (form: CaseForm) => {
  const [there] = casesOf(server.database).where('client_uuid', form.state.caseUuid!)
  const sign = there!.symptoms.find(({ symptom_code }) => symptom_code === 'bleeding')
  const contact = there!.exposures.find(({ exposure_code }) => exposure_code === CONTACT)
  return [sign?.is_present, contact?.response]
}
const answer = (phone: Phone, form: CaseForm, is_present: 0 | 1) =>
  phone(async () => {
    form.state.symptoms.bleeding!.is_present = is_present
    await form.saveStep2AndNext()
    const response = is_present ? 'YES' : 'NO'
    form.state.exposures[CONTACT] = { exposure_code: CONTACT, response, details: null }
    await form.saveStep3AndAnalyse()
    await uploadsEnd(form)
  })

it.each(['first', 'last'])('lets no "No" delete what a colleague found who is heard %s', async (when) => {
  const referral = refer()
  const officers = ['poe_secondary', 'poe_admin'] as const
  const [finder, other] = [await phoneOf(officers[0]), await phoneOf(officers[1])]
  const forms = [await examine(finder, referral, false), await examine(other, referral, false)] as const
  const enter = [() => answer(finder, forms[0], 1), () => answer(other, forms[1], 0)]
  if (when === 'first') enter.reverse()
  network.onLine = false
  await enter[0]!()
  network.onLine = true
  await enter[1]!()
  letMinutesPass(5)
  for (const phone of [finder, other]) await phone(({ flushAll }) => flushAll())
  expect(answersOf(forms[0])).toEqual([1, 'YES'])

  // Only the one whose answer gave way hears of it, and may take it back.
  const again = await open(other, referral)
  expect(again.state.symptoms.bleeding).toMatchObject({ is_present: 1 })
  const found = (await heard(other, officers[1])).filter(({ kind }) => kind === 'found')
  expect(found).toMatchObject([{ found: ['bleeding', CONTACT] }])
  expect(await heard(finder, officers[0])).not.toContainEqual(expect.objectContaining({ kind: 'found' }))
  await answer(other, again, 0)
  expect(answersOf(forms[0])).toEqual([0, 'NO'])
})

it('tells of a finding that had been ruled out, and that ends the analysis, in one message', async () => {
  const referral = refer()
  const [first, second] = [await phoneOf('poe_secondary'), await phoneOf('poe_admin')]
  const told: unknown[][] = []
  const light = await examine(second, referral, false, (...said) => void told.push(said))
  await answer(second, light, 0)
  await answer(first, await open(first, referral), 1)

  await finish(second, light, 'RELEASED_NO_CONDITION')
  expect(told).toEqual([[expect.stringContaining('analyse again'), expect.stringContaining('bleeding')]])
  const officer = findAccount(server.database, 'poe_admin')!
  await second(async ({ caseNoticesFor }) => expect(caseNoticesFor(officer.id)).toEqual([]))
})

it('lets an officer correct himself while uploads get lost, and a sign that the first screening had proposed', async () => {
  const phone = await phoneOf('poe_secondary')
  const { screening } = storeScreening(server.database, {
    client_uuid: crypto.randomUUID(),
    captured_by_user_id: findAccount(server.database, 'poe_primary')!.id,
    captured_at: new Date().toISOString(),
    gender: 'MALE',
    symptoms_present: 1,
    quick_symptoms_json: '["bleeding"]',
    traveler_full_name: 'John Roe',
  })
  const referral = referralsOf(server.database).where('screening_id', screening.id)[0]!.client_uuid
  const form = await open(phone, referral)
  expect(form.state.symptoms.bleeding).toMatchObject({ is_present: 1 })
  await phone(async () => {
    form.tapSymptom('bleeding')
    await form.keepDraft()
  })
  const again = await open(phone, referral)
  expect(again.state.symptoms.bleeding).toMatchObject({ is_present: 0 })
  await answer(phone, again, 0)
  for (const drop of ['after', 'before', 'after'] as const)
    for (const is_present of [1, 0] as const) {
      server.controls!.disturb({ path: '/sync', drop })
      await answer(phone, again, is_present)
    }
  letMinutesPass(5)
  await phone(async ({ flushAll, caseNoticesFor }) => {
    await flushAll()
    expect(caseNoticesFor(findAccount(server.database, 'poe_secondary')!.id)).toEqual([])
  })
  expect(answersOf(again)).toEqual([0, 'NO'])
})

it('leaves what a colleague finished without on the phone, to be read', async () => {
  const referral = refer()
  const [first, second] = [await phoneOf('poe_secondary'), await phoneOf('poe_admin')]
  const late = await examine(second, referral, false)
  const form = await examine(first, referral, true)
  network.onLine = false
  await answer(second, late, 1)
  const typed = 'RODENT_EXPOSURE'
  await second(async () => {
    late.state.profile.closest_landmark = 'The bridge'
    late.state.exposures = { [typed]: { exposure_code: typed, response: 'YES', details: null } }
    await late.keepDraft()
  })
  network.onLine = true
  await finish(first, form, 'ISOLATED_ADMITTED')
  letMinutesPass(5)
  const held = await second(async ({ flushAll, dbGet }) => {
    await flushAll()
    late.state.profile.closest_landmark = 'The bridges'
    await late.keepDraft()
    return dbGet('secondary_screenings', form.state.caseUuid!)
  })
  // The bleeding stands in the ending too.
  expect(held!.left_out).toEqual({
    exposures: { saved: 'CONTACT DEAD BODY: YES', [idOf('poe_admin')]: 'RODENT EXPOSURE: YES' },
    closest_landmark: { [idOf('poe_admin')]: 'The bridges' },
  })
})

const findSign = (phone: Phone, form: CaseForm, sign: string) =>
  phone(async () => {
    form.tapSymptom(sign)
    await form.saveStep2AndNext()
    await form.saveStep3AndAnalyse()
    await uploadsEnd(form)
  })

it.each([
  ['it fears worse than the one that holds', 39.1, 'bleeding', 'CRITICAL'],
  ['the one that holds has raised none', 36.8, 'severe_dehydration', 'LOW'],
])(
  'sends the alert of an ending that came too late, where %s',
  async (_why, temperature, sign, risk_level) => {
    const referral = refer(temperature)
    const [first, second] = [await phoneOf('poe_secondary'), await phoneOf('poe_admin')]
    const light = await examine(second, referral, false)
    const late = await examine(first, referral, false)
    network.onLine = false
    await findSign(first, late, sign)
    await finish(first, late, 'ISOLATED_ADMITTED')
    network.onLine = true
    letMinutesPass(1)
    await findSign(second, light, 'cough')
    await finish(second, light, 'RELEASED_NO_CONDITION')
    for (const _pass of [1, 2]) {
      letMinutesPass(5)
      await first(({ flushAll }) => flushAll())
    }
    const [there] = casesOf(server.database).where('client_uuid', light.state.caseUuid!)
    expect(there).toMatchObject({ final_disposition: 'RELEASED_NO_CONDITION' })
    expect(alertsOf(server.database).where('case_id', there!.id)).toContainEqual(
      expect.objectContaining({ risk_level, alert_details: 'ISOLATED_ADMITTED it is' }),
    )
  },
)

/** A colleague finishes a case in which somebody else has typed something. */
async function finishOverTyping() {
  const referral = refer()
  const [first, second] = [await phoneOf('poe_secondary'), await phoneOf('poe_admin')]
  const late = await examine(second, referral, false)
  await second(async () => {
    late.tapSymptom('bleeding')
    late.state.profile.closest_landmark = 'The bridge'
    await late.keepDraft()
  })
  const form = await examine(first, referral, true)
  await finish(first, form, 'ISOLATED_ADMITTED')
  const [there] = casesOf(server.database).where('client_uuid', form.state.caseUuid!)
  return { referral, second, late, there: there! }
}

it('tells whoever had typed something of an ending that a list has told first', async () => {
  const { referral, second, late, there } = await finishOverTyping()
  await second(({ storeCaseItems }) => storeCaseItems([caseItem(server.database, there)]))
  expect((await open(second, referral)).state.viewOnly).toBe(true)
  await second(async ({ dbGet, caseNoticesFor, forgetNotice }) => {
    const held = await dbGet('secondary_screenings', there.client_uuid)
    expect(held).toMatchObject({ left_out: { closest_landmark: { [idOf('poe_admin')]: 'The bridge' } } })
    const colleague = findAccount(server.database, 'poe_admin')!
    const notices = caseNoticesFor(colleague.id)
    expect(notices).toMatchObject([{ kind: 'overtaken' }])

    // The form stays as it is under his fingers until he has heard of it, and then says the same.
    await late.followEnding()
    expect(late.state.viewOnly).toBe(false)
    forgetNotice(notices[0]!)
    await late.followEnding()
    expect(late.state.viewOnly).toBe(true)
  })
})

it('leaves to be read what its officer types on until he hears of an ending', async () => {
  const { second, late, there } = await finishOverTyping()
  const held = await second(async ({ storeCaseItems, dbGet }) => {
    await storeCaseItems([caseItem(server.database, there)])
    late.state.profile.vehicle_reg = 'QL 1'
    await late.keepDraft()
    late.state.exposures = { RODENT: { exposure_code: 'RODENT', response: 'YES', details: null } }
    await late.saveStep3AndAnalyse()
    return dbGet('secondary_screenings', there.client_uuid)
  })
  expect(late.state.viewOnly).toBe(true)
  // The bleeding stands in the ending too.
  expect(held!.left_out).toEqual({
    closest_landmark: { [idOf('poe_admin')]: 'The bridge' },
    vehicle_reg: { [idOf('poe_admin')]: 'QL 1' },
    exposures: { [idOf('poe_admin')]: 'RODENT: YES' },
  })
})

it('leaves what was typed to be read also where the queue and the form hear of an ending at once', async () => {
  const { second, there } = await finishOverTyping()
  await second(async ({ takeCaseCopy, dbGet }) => {
    const copy = there as unknown as Parameters<typeof takeCaseCopy>[0]
    await Promise.all([takeCaseCopy(copy), takeCaseCopy(copy)])
    const held = await dbGet('secondary_screenings', there.client_uuid)
    expect(held).toMatchObject({ left_out: { closest_landmark: { [idOf('poe_admin')]: 'The bridge' } } })
  })
})

it.each(['goes on', 'only looks'])(
  'brings back to a restored server what it has lost of a case whose officer %s',
  async (what) => {
    const referral = refer()
    const phone = await phoneOf('poe_secondary')
    const early = await open(phone, referral)
    await enter(phone, early, { ...SOUND_PROFILE, phone_number: '0991 234 567', vehicle_reg: 'QL 1' })
    const cases = casesOf(server.database)
    const thereNow = () => cases.where('client_uuid', early.state.caseUuid!)[0]!
    const backup = structuredClone(thereNow())
    letMinutesPass(5)
    const form = await examine(phone, referral, true)
    await enter(phone, form, { phone_number: '0991 234 999', vehicle_reg: '' })
    letMinutesPass(60)
    server.database.write(cases.change(backup))
    if (what === 'goes on') await enter(phone, form, { closest_landmark: 'The bridge' })
    else await open(phone, referral)
    letMinutesPass(5)
    await phone(({ flushAll }) => flushAll())
    expect(thereNow()).toMatchObject({ phone_number: '+999991234999', vehicle_reg: null })
    expect(thereNow().symptoms).toContainEqual(
      expect.objectContaining({ symptom_code: 'bleeding', is_present: 1 }),
    )
    expect(thereNow().exposures).toHaveLength(1)
    expect((await open(phone, referral)).state.symptoms.bleeding).toMatchObject({ is_present: 1 })
    expect(await heard(phone, 'poe_secondary')).toEqual([])
  },
)

it.each([
  'a late answer has told',
  'the server has been restored',
  'the server has been restored, on a phone that was two hours ahead',
  'the server has shown nothing for a moment',
])('writes over nothing of a colleague in a case of which %s', async (what) => {
  const referral = refer()
  const [first, second] = [await phoneOf('poe_secondary'), await phoneOf('poe_admin')]
  const form = await examine(first, referral, true)
  const caseUuid = form.state.caseUuid!
  const cases = casesOf(server.database)
  const there = () => cases.where('client_uuid', caseUuid)[0]!
  const before = structuredClone(there())
  if (what.endsWith('ahead')) letMinutesPass(120)
  await enter(first, form, { phone_number: '0991 234 567', vehicle_reg: 'QL 1' })
  if (what.startsWith('a late'))
    await first(async ({ takeCaseCopy, dbGet }) => {
      await takeCaseCopy(before as unknown as Parameters<typeof takeCaseCopy>[0])
      expect(await dbGet('secondary_screenings', caseUuid)).toMatchObject({ sync_status: 'SYNCED' })
    })
  letMinutesPass(what.endsWith('ahead') ? -119 : 1)
  if (what.includes('restored')) server.database.write(cases.change({ ...before, record_version: 1 }))
  await enter(second, await open(second, referral), { phone_number: '0991 234 999' })
  if (what.includes('restored')) await open(first, referral)
  if (what.endsWith('moment')) {
    network.onLine = false
    await enter(first, form, { closest_landmark: 'The bridge' })
    network.onLine = true
    server.controls!.disturb({ path: '/screening-records', status: 404 })
    await first(({ reopenIfLost }) => reopenIfLost(caseUuid))
    // Nor does it take the case when it is opened again.
    server.controls!.disturb({ path: '/by-notification', status: 500 })
    server.controls!.disturb({ path: '/secondary-screenings', method: 'POST', status: 503 })
  }
  for (const _upload of [1, 2]) {
    letMinutesPass(5)
    await first(({ flushAll }) => flushAll())
  }
  expect(there()).toMatchObject({ phone_number: '+999991234999', vehicle_reg: 'QL 1' })
})

it('brings what a restored server has lost into the case that a colleague has opened there since', async () => {
  const referral = refer()
  const [first, second] = [await phoneOf('poe_secondary'), await phoneOf('poe_admin')]
  const lost = await examine(first, referral, true)
  await enter(first, lost, { phone_number: '0991 234 567' })
  const cases = casesOf(server.database)
  const [there] = cases.where('client_uuid', lost.state.caseUuid!)
  const [stranger] = referralsOf(server.database).where('client_uuid', refer())
  server.database.write(cases.change({ ...there!, client_uuid: 'a stranger', referral_id: stranger!.id }))
  const form = await examine(second, referral, false)
  await enter(second, form, { phone_number: '0991 234 999' })
  network.onLine = false
  await enter(first, lost, { closest_landmark: 'The bridge' })
  network.onLine = true
  letMinutesPass(5)
  await first(({ flushAll }) => flushAll())
  const [held] = cases.where('client_uuid', form.state.caseUuid!)
  expect(held).toMatchObject({ closest_landmark: 'The bridge', phone_number: '+999991234999' })
  expect(held!.symptoms).toContainEqual(expect.objectContaining({ symptom_code: 'bleeding', is_present: 1 }))
})

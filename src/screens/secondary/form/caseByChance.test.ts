import { it, vi } from 'vitest'
import { casesOf } from '@server/domain/cases'
import { newUuid } from '@/core/ids'
import type { CaseTravelCountry } from '@/db/recordTypes'
import { BUILTIN_POE_BUNDLE } from '@/services/poe/builtinBundle'
import { pause } from '@/testing/badDays'
import { playForm, seeds, type PlayedForm, type Stage } from '@/testing/byChance'
import type { CaseForm } from './createCaseForm'
import { forwardMove } from './frame/forwardMove'
import { afterAge, afterBirthYear } from './profile/travellerAge'

vi.mock('@/services/callNotifier', () => ({ callNotifier: async () => {} }))
vi.stubGlobal('POE_MAIN', BUILTIN_POE_BUNDLE)

const load = async () => ({
  ...(await import('@/access/session')),
  ...(await import('@/core/storage')),
  ...(await import('@/db/operations')),
  ...(await import('@/records/caseFields')),
  ...(await import('@/records/primaryScreening')),
  ...(await import('@/sync/engine')),
  ...(await import('./createCaseForm')),
  ...(await import('./profile/profileFields')),
  ...(await import('./record/formDraft')),
})
type CaseStage = Stage<Awaited<ReturnType<typeof load>>>

const TEXTS = {
  travel_document_number: ['', 'X9'],
  residence_country_code: ['', 'QT'],
  next_of_kin_phone: ['', '+999991234567'],
  closest_landmark: ['', 'Old tree'],
  destination_district_code: ['', 'Ellowen'],
  purpose_of_travel: ['', 'WORK'],
  vax_yellow_fever: ['YES', 'NO'],
}

function entriesOf(form: () => CaseForm, { chance, pick }: CaseStage): PlayedForm['entries'] {
  const year = () => 1930 + Math.floor(chance() * 90)
  const enter = (fields: object) => void Object.assign(form().state.profile, fields)
  return {
    'a name': () => enter({ traveler_full_name: `Jane Doe ${year()}` }),
    ...Object.fromEntries(
      Object.entries(TEXTS).map(([field, values]) => [field, () => enter({ [field]: pick(values) })]),
    ),
    'an age'() {
      enter({ traveler_age_years: 2023 - year() })
      enter(afterAge(form().state.profile).fields)
    },
    'a year of birth'() {
      enter({ _birth_year: pick([null, year()]) })
      enter(afterBirthYear(form().state.profile).fields)
    },
    'a temperature': () => form().enterTemperature(pick(['', '', '36.5', '39.5'])),
    'a sign': () => form().tapSymptom(pick(['cough', 'vomiting'])),
    'an exposure'() {
      const { exposures } = form().state
      const exposure_code = pick(['CONTACT_DEAD_BODY', 'RODENT_EXPOSURE'])
      if (exposures[exposure_code]) delete exposures[exposure_code]
      else exposures[exposure_code] = { exposure_code, response: 'YES', details: null }
    },
    'a country'() {
      const { state } = form()
      const row = { client_uuid: newUuid(), country_code: 'QT', travel_role: 'VISITED' } as CaseTravelCountry
      state.travelCountries = state.travelCountries.length ? [] : [row]
    },
  }
}

interface Rows {
  symptoms: readonly { symptom_code?: unknown; is_present?: unknown }[]
  exposures: readonly { exposure_code?: unknown; response?: unknown }[]
  travel_countries: readonly { country_code?: unknown }[]
}
const listed = ({ symptoms, exposures, travel_countries }: Rows) => ({
  symptoms: symptoms
    .flatMap(({ symptom_code, is_present }) => (is_present === null ? [] : `${symptom_code} ${is_present}`))
    .sort(),
  exposures: exposures.map(({ exposure_code, response }) => `${exposure_code} ${response}`).sort(),
  travel_countries: travel_countries.map(({ country_code }) => country_code),
})

/** By the button at the foot, where it may be pressed. The end of a case is another matter. */
async function goOn(form: CaseForm): Promise<void> {
  const { isReady, go } = forwardMove(form)
  if (isReady && form.state.currentStep < 5) await go()
}

async function begin(stage: CaseStage): Promise<PlayedForm> {
  const { page, network, server, chance, pick } = stage
  const officer = page.readSignedInUser()
  const { referral } = (await page.captureScreening(officer, {
    direction: 'ENTRY',
    gender: 'MALE',
    temperature: pick(['', '39.4']),
    symptomsPresent: true,
    name: 'John Roe',
    signs: pick([[], ['cough', 'temperature']]),
    document: pick([{}, { traveler_dob: '1921-05-05', traveler_age_years: 104 }]),
  }))!
  const { client_uuid: uuid } = referral!
  let form: CaseForm
  async function open(): Promise<void> {
    form = page.createCaseForm({ tell: () => {}, leaveFor: () => {} })
    await form._doInitPage(uuid, 'test')
  }
  await open()
  // Without these no step can be left.
  Object.assign(form!.state.profile, {
    traveler_nationality_country_code: 'QT',
    journey_start_country_code: 'QT',
    conveyance_type: 'LAND',
    arrival_datetime_input: '2026-03-01T14:05',
    ...(!form!.state.profile.traveler_age_years && { traveler_age_years: 34 }),
  })

  /** As the page does a moment after each entry. */
  let keeping: ReturnType<typeof setTimeout> | undefined
  const kept = (enter: () => unknown) => () => {
    enter()
    clearTimeout(keeping)
    keeping = setTimeout(() => void form.keepDraft(), 1000)
  }
  const entries = Object.entries(entriesOf(() => form, stage))
  return {
    shown: () => ({
      ...page.profileToCase(form.state),
      ...page.temperatureToCase(form.state),
      ...listed({
        symptoms: Object.values(form.state.symptoms),
        exposures: Object.values(form.state.exposures),
        travel_countries: form.state.travelCountries,
      }),
    }),
    entries: Object.fromEntries(entries.map(([name, enter]) => [name, kept(enter)])),
    others: {
      async 'comes back'() {
        clearTimeout(keeping)
        await form.keepDraft()
        await open()
      },
      async reloads() {
        clearTimeout(keeping)
        const typed = page.unsavedDraft(form.state)
        if (typed) page.writeJson(`typed.case ${uuid}.${officer.id}`, typed)
        await open()
      },
      'goes on': () => goOn(form),
      'goes to another step': () => {
        form.state.currentStep = pick(([1, 2, 3, 4, 5] as const).slice(0, form.state.furthestStep))
      },
      synchronises: () => void page.flushAll(),
      'has another network': () => void (network.onLine = chance() < 0.6),
    },
    complete() {
      form.tapSymptom('headache')
      form.state.exposures.FUNERAL = { exposure_code: 'FUNERAL', response: 'NO', details: null }
    },
    async save() {
      network.onLine = true
      for (const next of [form.saveStep1AndNext, form.saveStep2AndNext, form.saveStep3AndAnalyse])
        await next()
      await pause(300_000)
      await page.flushAll()
    },
    async stored() {
      const { caseUuid } = form.state
      const rows = async (name: keyof Rows) =>
        page.dbGetByIndex(page.CASE_LISTS[name], 'secondary_screening_id', caseUuid!)
      return {
        ...(await page.dbGet('secondary_screenings', caseUuid!)),
        ...listed({
          symptoms: await rows('symptoms'),
          exposures: await rows('exposures'),
          travel_countries: await rows('travel_countries'),
        } as Rows),
      }
    },
    arrived() {
      const [there] = casesOf(server.database).where('client_uuid', form.state.caseUuid!)
      return there && { ...there, ...listed(there as Rows) }
    },
  }
}

it.each(seeds(30))('keeps what an officer enters or takes back, whatever comes next (seed %i)', (seed) =>
  playForm(seed, { officer: 'poe_secondary', load, begin }),
)

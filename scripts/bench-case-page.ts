/* Runs in the browser: a traveller goes through the case form without its screen, and without a network. */
import { dbPutBatch } from '@/db/operations'
import type { CaseTravelCountry, SecondaryCase } from '@/db/recordTypes'
import { STORES } from '@/db/schema'
import { asServerCopy } from '@/db/serverCopy'
import { newUuid } from '@/core/ids'
import { captureScreening } from '@/records/primaryScreening'
import { createCaseForm, type CaseForm } from '@/screens/secondary/form/createCaseForm'

const STORED = 5000
const ROUNDS = 15
const LONG_LIST = 300

const officer = {
  id: 6,
  is_active: true,
  role_key: 'POE_SECONDARY',
  country_code: 'QL',
  poe_code: 'QL-ORVANECI-001',
}

async function storeCases(count: number): Promise<void> {
  // These cases only make the store large. They carry a handful of fields behind a cast, so code
  // that reads more of a stored case will find undefined here.
  const finished = Array.from({ length: count }, (_, at) =>
    asServerCopy({
      client_uuid: newUuid(),
      notification_id: newUuid(),
      id: at + 1,
      poe_code: officer.poe_code,
      case_status: 'DISPOSITIONED',
      record_version: 6,
    } as SecondaryCase),
  )
  await dbPutBatch(STORES.SECONDARY_SCREENINGS, finished)
}

/**
 * One list for each timed step, filled over all rounds. The names are also the keys of the result,
 * so a new step needs no other change in `measure`.
 */
const figures = {
  open: [] as number[],
  save: [] as number[],
  longSave: [] as number[],
  analyse: [] as number[],
  finish: [] as number[],
}
/**
 * Counts the write transactions of the whole page and is never reset; whoever needs the share of
 * one step takes the difference.
 */
let transactions = 0

async function timed(name: keyof typeof figures, work: () => Promise<unknown>): Promise<void> {
  const begun = performance.now()
  await work()
  // Reached only when the work succeeds, so a failed step leaves no time behind and its error goes
  // on to the caller.
  figures[name].push(performance.now() - begun)
}

function fill({ state }: CaseForm, countries: number): void {
  Object.assign(state.profile, {
    traveler_age_years: 34,
    traveler_nationality_country_code: 'QT',
    journey_start_country_code: 'QT',
    conveyance_type: 'LAND',
    arrival_datetime_input: '2026-03-01T14:05',
  })
  // Every call makes new rows with new identifiers, so each save has a full list to write rather
  // than one that is already stored.
  state.travelCountries = Array.from({ length: countries }, () => ({
    client_uuid: newUuid(),
    country_code: 'QT',
    travel_role: 'VISITED',
  })) as CaseTravelCountry[]
}

async function screenTraveller(): Promise<{ short: number; long: number }> {
  // Stands outside the clock: the capture makes the referral whose identifier opens the case
  // below.
  const { referral } = await captureScreening(officer, {
    direction: 'ENTRY',
    gender: 'FEMALE',
    temperature: '38.7',
    symptomsPresent: true,
    name: 'Jane Doe',
    signs: ['temperature', 'cough'],
  })
  // There is no screen here, so messages go to the error console, which `measure` leaves working,
  // and leaving the form does nothing.
  const form = createCaseForm({ tell: (text) => console.error(text), leaveFor: () => {} })
  await timed('open', () => form._doInitPage(referral!.client_uuid, 'bench'))
  const countSave = async (name: 'save' | 'longSave', countries: number) => {
    fill(form, countries)
    const before = transactions
    // The form's methods are handed over without their object, here and below, so they must not
    // depend on `this`.
    await timed(name, form.saveStep1AndNext)
    // With 12 transactions before and 13 after, the save took 1. The long list is meant to show
    // whether that number grows with the rows.
    return transactions - before
  }
  const short = await countSave('save', 3)
  const long = await countSave('longSave', LONG_LIST)
  // No traveller has been to so many places, and each later step would store them again.
  fill(form, 3)
  await form.saveStep1AndNext()
  for (const sign of ['bleeding', 'headache', 'vomiting']) form.tapSymptom(sign)
  await form.saveStep2AndNext()
  const code = 'CONTACT_PERSON_INFECTIOUS'
  form.state.exposures[code] = { exposure_code: code, response: 'YES', details: null }
  // The clock covers the save and the analysis together, with the three symptoms and the exposure
  // already in the form.
  await timed('analyse', form.saveStep3AndAnalyse)
  form.chooseDisposition('QUARANTINED')
  form.state.disposition.officer_notes = 'Calm.'
  form.toggleAction('ISOLATION_PRECAUTIONS')
  await timed('finish', form.dispositionCase)
  return { short, long }
}

/**
 * Sorts in place; 15 rounds give index 7, the eighth of the sorted times.
 */
const median = (times: number[]): number => times.sort((a, b) => a - b)[times.length >> 1]!

async function measure() {
  sessionStorage.setItem('AUTH_DATA', JSON.stringify(officer))
  // An own property on `navigator` hides the browser's getter, so code that asks finds the device
  // offline and has no reason to try the network.
  Object.defineProperty(navigator, 'onLine', { value: false })
  console.log = () => {}
  await storeCases(STORED)
  const begin = IDBDatabase.prototype.transaction
  // Put in place after the stored cases are written, so they are not counted. It is a plain
  // function because the native method needs the database as `this`. A call without a mode is a
  // read and adds nothing.
  IDBDatabase.prototype.transaction = function transaction(...args) {
    if (args[1] === 'readwrite') transactions += 1
    return begin.apply(this, args)
  }
  let counted = { short: 0, long: 0 }
  // Times of all rounds are kept in `figures`, but the transaction counts are those of the last
  // round.
  for (let round = 0; round < ROUNDS; round += 1) counted = await screenTraveller()
  return {
    stored: STORED,
    longList: LONG_LIST,
    transactions: counted,
    ms: Object.fromEntries(Object.entries(figures).map(([name, times]) => [name, median(times)])) as Record<
      keyof typeof figures,
      number
    >,
  }
}

export type CaseFigures = Awaited<ReturnType<typeof measure>>

// A module's functions are not visible from outside, so the function is hung on the global object
// to be called by name.
Object.assign(globalThis, { measure })

/*
 * Builds the entries that three officers make in a case form, and gives each two ways of being
 * read back. `enter` changes the form, `shown` reads the value from the form's state and `held`
 * reads it from the server's record. Both readings come down to the same plain value, or null for
 * nothing entered, so they can be compared directly. No entry name occurs with two officers, so
 * none of them sets out to change what another entered.
 */
import type { ServerCase } from '@server/domain/cases'
import { newUuid } from '@/core/ids'
import type { CaseTravelCountry } from '@/db/recordTypes'
import type { CaseForm } from '@/screens/secondary/form/createCaseForm'

/* What the officers of a storm enter. */

export type Value = string | number | null

/** Something that one officer alone enters: how he does it, how the form shows it, and how the server holds it. */
export interface Entry {
  name: string
  step: 1 | 2 | 3
  enter: (form: CaseForm, chance: () => number) => void
  shown: (form: CaseForm) => Value
  held: (there: ServerCase) => Value
}

type TextField = 'closest_landmark' | 'next_of_kin_name' | 'vehicle_reg' | 'phone_number'

const text = (name: TextField): Entry => ({
  name,
  step: 1,
  // Draws twice each time, also when the field ends up empty, so later draws do not shift with the
  // outcome.
  enter({ state }, chance) {
    const number = 1000 + Math.floor(chance() * 9000)
    // With 4567 drawn, `0991 23 4567` is shown as `+999991234567`: the leading 0 gives way to
    // +999, then the spaces go.
    const typed = name === 'phone_number' ? `0991 23 ${number}` : `${name} ${number}`
    state.profile[name] = chance() < 0.3 ? '' : typed
  },
  // A number may be shown as it was typed or as it is stored.
  shown: ({ state }) => state.profile[name].replace(/^0(?=\d)/, '+999').replaceAll(' ', '') || null,
  held: (there) => there[name]?.replaceAll(' ', '') || null,
})

const sign = (name: string): Entry => ({
  name,
  step: 2,
  enter: (form) => form.tapSymptom(name),
  // `??` lets a 0 stand as an answer, apart from the null of a sign without one.
  shown: ({ state }) => state.symptoms[name]?.is_present ?? null,
  held: ({ symptoms }) => (symptoms.find((row) => row.symptom_code === name)?.is_present as Value) ?? null,
})

const contact = (name: string): Entry => ({
  name,
  step: 3,
  enter({ state }, chance) {
    const response = chance() < 0.5 ? 'YES' : 'NO'
    state.exposures[name] = { exposure_code: name, response, details: null }
  },
  shown: ({ state }) => state.exposures[name]?.response ?? null,
  held: ({ exposures }) => (exposures.find((row) => row.exposure_code === name)?.response as Value) ?? null,
})

const visit = (name: string): Entry => ({
  name,
  step: 1,
  enter({ state }) {
    const row = { client_uuid: newUuid(), country_code: name, travel_role: 'VISITED' } as CaseTravelCountry
    const others = state.travelCountries.filter(({ country_code }) => country_code !== name)
    // Enters and takes back by turns: a shorter list means the country was there and is now gone,
    // otherwise the new row joins.
    state.travelCountries = others.length < state.travelCountries.length ? others : [...others, row]
  },
  // Counts the rows, so a country entered twice reads 2 and does not pass for 1.
  shown: ({ state }) => state.travelCountries.filter((row) => row.country_code === name).length || null,
  held: ({ travel_countries }) => travel_countries.filter((row) => row.country_code === name).length || null,
})

export interface Officer {
  username: string
  phone: 0 | 1
  entries: readonly Entry[]
}

export const OFFICERS: readonly Officer[] = [
  {
    username: 'poe_secondary',
    phone: 0,
    entries: [
      text('phone_number'),
      sign('bleeding'),
      sign('headache'),
      contact('CONTACT_DEAD_BODY'),
      visit('QT'),
    ],
  },
  {
    username: 'poe_admin',
    phone: 1,
    entries: [
      text('next_of_kin_name'),
      sign('vomiting'),
      sign('jaundice'),
      contact('RODENT_EXPOSURE'),
      visit('QH'),
    ],
  },
  // On the first one's phone, in a tab of his own.
  {
    username: 'poe_data_officer',
    phone: 0,
    entries: [
      text('closest_landmark'),
      text('vehicle_reg'),
      sign('sore_throat'),
      contact('VECTOR_TICK'),
      visit('QB'),
    ],
  },
]

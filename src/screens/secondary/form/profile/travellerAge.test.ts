import { describe, expect, it } from 'vitest'
import { validateIdentity } from './profileChecks'
import { emptyProfile } from './profileForm'
import {
  afterAge,
  afterBirthYear,
  afterMonths,
  ageHint,
  monthsBetween,
  wholeNumber,
  type AgeFields,
} from './travellerAge'

const TODAY = new Date(2026, 2, 20)
const held = (fields: Partial<AgeFields>): AgeFields => ({
  traveler_age_years: null,
  _birth_year: null,
  _age_months: null,
  ...fields,
})

describe('an age in years', () => {
  it.each([
    [34, { _birth_year: 1992, traveler_dob: '1992-01-01', _age_months: null }, false],
    [0, { _birth_year: 2026, traveler_dob: '2026-01-01', _age_months: 0 }, true],
    [125, { traveler_age_years: 125, _birth_year: 1901 }, false],
    [150, { traveler_age_years: 130 }, undefined],
    [-3, { traveler_age_years: 0 }, undefined],
  ])('%s fills the year of birth', (age, fields, isInfant) => {
    const change = afterAge(held({ traveler_age_years: age }), TODAY)
    expect(change.fields).toMatchObject(fields)
    expect(change.isInfant).toBe(isInfant)
  })

  it('leaves the date of birth that a passport gave, when they agree', () => {
    const born = { traveler_dob: '1992-08-14' }
    expect(afterAge(held({ ...born, traveler_age_years: 33 }), TODAY).fields).toMatchObject({
      _birth_year: 1992,
      traveler_dob: '1992-08-14',
    })
    expect(afterAge(held({ ...born, traveler_age_years: 40 }), TODAY).fields.traveler_dob).toBe('1986-01-01')
  })
})

describe('a year of birth', () => {
  it.each([
    [1990, '1985-03-10', { traveler_dob: '1990-01-01', traveler_age_years: 36 }],
    [1985, '1985-03-25', { traveler_dob: '1985-03-25', traveler_age_years: 40 }],
    [2026, null, { traveler_dob: '2026-01-01', traveler_age_years: 0, _age_months: 2 }],
    [2025, '2025-10-20', { traveler_dob: '2025-10-20', traveler_age_years: 0, _age_months: 5 }],
  ])('%s gives the age, beside the date %s', (year, born, fields) => {
    const change = afterBirthYear(held({ _birth_year: year, traveler_dob: born }), TODAY)
    expect(change.fields).toMatchObject(fields)
    expect(change.isInfant).toBe(fields.traveler_age_years === 0)
  })

  it.each([1899, 2027])('%s changes nothing', (year) => {
    expect(afterBirthYear(held({ _birth_year: year }), TODAY)).toEqual({ fields: {} })
  })

  it.each([19, 1899, 9999])('%s does not answer for the age: nothing of it would be stored', (year) => {
    expect(validateIdentity({ ...emptyProfile(), _birth_year: year })).toContain(
      'Age or date of birth is required.',
    )
  })
})

it('keeps the months of an infant as a part of a year', () => {
  expect(afterMonths(6).fields).toEqual({ _age_months: 6, traveler_age_years: 0.5 })
  expect(afterMonths('1').fields.traveler_age_years).toBe(0.08)
  expect(afterMonths(12).fields.traveler_age_years).toBe(1)
  expect(afterMonths(13).fields).toEqual({})
})

it.each([
  [0.08, null, '1 month old'],
  [0.5, 6, '6 months old'],
  // A passport gives whole years, and the months beside them.
  [0, 5, '5 months old'],
  [0, 0, ''],
  [1, null, '1 year old'],
  [1.08, null, '1 year 1 month old'],
  [34, null, '34 years old'],
  [null, null, ''],
  [-1, null, ''],
])('says %s years and %s months as "%s"', (traveler_age_years, _age_months, words) => {
  expect(ageHint(held({ traveler_age_years, _age_months }))).toBe(words)
})

it('counts completed months, whatever the time zone', () => {
  expect(monthsBetween('2026-01-20', TODAY)).toBe(2)
  expect(monthsBetween('2026-01-21', TODAY)).toBe(1)
  expect(monthsBetween('2027-01-01', TODAY)).toBe(0)
  expect(monthsBetween('2026-02-30', TODAY)).toBeNull()
})

it.each([
  ['34', 34],
  ['3.9', 3],
  ['', null],
  ['x', null],
])('reads %j as %s', (typed, number) => {
  expect(wholeNumber(typed)).toBe(number)
})

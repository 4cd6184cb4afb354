import { expect, it } from 'vitest'
import { internationalPhone, isInternationalPhone, isNextOfKinPhone, nextOfKinPhone } from './phoneNumbers'

it.each([
  ['0991 234 567', '+999991234567', true],
  ['00 44 20 7946 0958', '+442079460958', true],
  ['+44 (20) 7946-0958', '+442079460958', true],
  ['12345', '+12345', false],
  ['none', '', false],
])('dials %j as %s from abroad', (typed, number, isValid) => {
  expect(internationalPhone(typed)).toBe(number)
  expect(isInternationalPhone(typed)).toBe(isValid)
})

it.each([
  ['0991 234 567', '+999991234567', true],
  ['00999 991 234 567', '+999991234567', true],
  ['999 991 234 567', '+999991234567', true],
  ['991 234', '+999991234', false],
  ['+44 20 7946 0958', '+442079460958', false],
  ['', '', true],
])("takes %j for the country's own %s", (typed, number, isValid) => {
  expect(nextOfKinPhone(typed)).toBe(number)
  expect(isNextOfKinPhone(typed)).toBe(isValid)
})

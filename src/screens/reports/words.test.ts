import { expect, it } from 'vitest'
import { countActiveFilters, formatNumber, refreshAge, symptomLabel } from './words'

it.each([
  [2_500_000, '2,500,000'],
  [3048.26271, '3,048.263'],
  ['12', '12'],
  ['twelve', '—'],
  [undefined, '—'],
])('writes %j as %s', (value, text) => {
  expect(formatNumber(value)).toBe(text)
})

it.each([
  ['cardinal:skin_rash', 'Skin rash'],
  ['CARDINAL:cough', 'Cough'],
  ['cardinal:joint_pain', 'Joint Pain'],
  ['neck_stiffness', 'Neck Stiffness'],
  ['', '—'],
])('calls %j %s', (code, label) => {
  expect(symptomLabel(code)).toBe(label)
})

it('counts the filters that narrow', () => {
  expect(countActiveFilters({ period: '7d', poe: '', risk: null }, { period: '30d', poe: '' })).toBe(1)
})

it('tells how old the figures are', () => {
  const ages = [12_400, 90_000, 3_540_000].map((age) => refreshAge(0, age))
  expect(ages).toEqual(['12s ago', '2m ago', '59m ago'])
  expect(refreshAge(0, 7_200_000)).toMatch(/^\d\d:(00|30|45):00$/)
})

import { expect, it } from 'vitest'
import { BUILTIN_POE_BUNDLE } from '@/services/poe/builtinBundle'
import { poeGeography } from '@/services/poe/poeGeography'
import { formatCompactCount } from './accountWords'
import { emptyUserForm, validateUserForm, type UserForm } from './userForm'

const PLACE = { province_code: 'P', pheoc_code: 'P', district_code: 'D', poe_code: 'X' }
const NOWHERE = { province_code: '', pheoc_code: '', district_code: '', poe_code: '' }
const fit = { full_name: 'Ada Ferrow', username: 'ada.ferrow', password: 'topsecret', assignment: PLACE }

it.each<[string, Partial<UserForm>, boolean, string[]]>([
  ['a new officer', {}, true, []],
  [
    'an empty form',
    { full_name: ' ', username: '', password: '' },
    true,
    ['full_name', 'username', 'password'],
  ],
  ['a blank in the username', { username: 'ada ferrow' }, true, ['username']],
  ['an edit that keeps the password', { password: '' }, false, []],
  ['an edit with a short password', { password: 'short' }, false, ['password']],
  ['half an address', { email: 'ada@health' }, true, ['email']],
  [
    'an officer without a place',
    { assignment: NOWHERE },
    true,
    ['assignment.province_code', 'assignment.district_code', 'assignment.poe_code'],
  ],
  ['a national administrator without a place', { role_key: 'NATIONAL_ADMIN', assignment: NOWHERE }, true, []],
])('%s', (_, changes, isNew, faults) => {
  expect(Object.keys(validateUserForm({ ...emptyUserForm(), ...fit, ...changes }, isNew))).toEqual(faults)
})

it.each([
  [undefined, '0'],
  [999, '999'],
  [1234, '1.2K'],
  [2000, '2K'],
  [250_000, '250K'],
  [1_000_000, '1M'],
])('writes %j as %s', (count, text) => {
  expect(formatCompactCount(count)).toBe(text)
})

it('finds the place of every point of entry, under its name too', () => {
  const places = poeGeography(BUILTIN_POE_BUNDLE)
  const [poe] = BUILTIN_POE_BUNDLE.poes
  expect(places.normalizePoeCode(poe!.poe_name.toLowerCase())).toBe(poe!.poe_code)
  expect(places.placeOf(poe!.poe_code)).toEqual({ district: poe!.district, province: poe!.admin_level_1 })
  expect(places.provinceOf(poe!.district)).toBe(poe!.admin_level_1)
  expect(places.poesOf(poe!.district)).toContainEqual({ code: poe!.poe_code, name: poe!.poe_name })
})

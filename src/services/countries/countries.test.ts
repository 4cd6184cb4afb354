/*
 * Checks the installed country table, the translation of passport codes and the order of countries
 * in a picker. The table is one module-level list that installation publishes as a global, and its
 * subdivisions are filled in later on the same records. The expected picker order rests on QL
 * being the own country.
 */
import { expect, it } from 'vitest'
import { alpha3ToAlpha2, installCountries, loadSubdivisions } from './countries'
import { buildCountryOptions } from './countryOptions'

it('has every country under unique codes, the deployment and its neighbours included', async () => {
  installCountries()
  const [countries] = globalThis.COUNTRIES
  expect(countries.length).toBe(249 + 4)
  for (const key of ['code2', 'code3'] as const)
    expect(new Set(countries.map((country) => country[key])).size).toBe(countries.length)
  expect(
    countries.every(({ code2, code3, name }) => /^[A-Z]{2}$/.test(code2) && /^[A-Z]{3}$/.test(code3) && name),
  ).toBe(true)

  // Installation starts this load without waiting for it, so the test awaits a load of its own.
  // The records are changed in place, which is why the list fetched above shows the states.
  await loadSubdivisions()
  const canada = countries.find(({ code2 }) => code2 === 'CA')!
  expect(canada.states).toHaveLength(13)
  expect(canada.states).toContainEqual({ code: 'QC', name: 'Quebec', subdivision: null })
  expect(canada.states).toContainEqual({ code: 'YT', name: 'Yukon', subdivision: 'Territory' })
})

// D, GBN and RKS are matched through the list of document codes, after the table itself has no
// such entry.
it.each([
  ['AFG', 'AF'],
  [' qli ', 'QL'],
  ['D', 'DE'],
  ['GBN', 'GB'],
  ['RKS', 'XK'],
  ['XXX', ''],
  ['', ''],
  [null, ''],
])('reads the nationality %j as %j', (code3, code2) => {
  expect(alpha3ToAlpha2(code3)).toBe(code2)
})

it('offers the own country and its neighbours first, then the others by name', () => {
  const names = (...codes: string[]) => {
    installCountries()
    const [countries] = globalThis.COUNTRIES
    // An unknown code becomes a record without a name, which the options leave out.
    const some = codes.map((code) => countries.find(({ code2 }) => code2 === code) ?? { code2: code })
    return buildCountryOptions(some).map(({ name }) => name)
  }
  const line = '─'.repeat(13)
  // Åland sorts by locale beside the other A; plain character order would put it behind Sweden.
  expect(names('SE', 'QT', 'AX', '??', 'QL', 'AF')).toEqual([
    'Quelari',
    'Dornesa',
    line,
    'Afghanistan',
    'Åland Islands',
    'Sweden',
  ])
  // With no near country in the list, the separator is dropped too.
  expect(names('SE', 'AF')).toEqual(['Afghanistan', 'Sweden'])
  expect(buildCountryOptions(undefined)).toEqual([])
})

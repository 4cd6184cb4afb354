import countries from './countries.data.json'

interface Subdivision {
  code: string
  name: string
  /** Its kind, where it differs from the country's others. */
  subdivision: string | null
}

interface CountryRecord {
  code2: string
  code3: string
  name: string
  capital: string
  region: string
  subregion: string
  states: Subdivision[]
}

declare global {
  /** The world's countries, as a list that holds one list. */
  var COUNTRIES: readonly [readonly CountryRecord[]]
}

const table: readonly CountryRecord[] = countries.map((country) => ({ ...country, states: [] }))

/** Nothing on the way to the first screen reads subdivisions, so they follow in a file of their own. */
export async function loadSubdivisions(): Promise<void> {
  const { default: subdivisions } = await import('./subdivisions.data.json')
  const rows = new Map<string, string[][]>(Object.entries(subdivisions))
  for (const country of table)
    country.states = (rows.get(country.code2) ?? []).map(([code = '', name = '', kind = null]) => ({
      code,
      name,
      subdivision: kind,
    }))
}

export function installCountries(): void {
  globalThis.COUNTRIES = [table]
  void loadSubdivisions().catch(() => {})
}

/** What passports write in place of a country's own three letters. */
const OF_DOCUMENTS: Readonly<Record<string, string>> = {
  D: 'DE',
  GBD: 'GB',
  GBN: 'GB',
  GBO: 'GB',
  GBP: 'GB',
  GBS: 'GB',
  RKS: 'XK',
  UNK: 'XK',
}

/** The two-letter code that records carry, from a travel document's three letters; empty when unknown. */
export function alpha3ToAlpha2(code: string | null | undefined): string {
  const code3 = String(code ?? '')
    .trim()
    .toUpperCase()
  return table.find((country) => country.code3 === code3)?.code2 ?? OF_DOCUMENTS[code3] ?? ''
}

/** A country by its two letters; the letters where it is unknown. */
export const countryNamed = (code2: string): string =>
  table.find((country) => country.code2 === code2)?.name ?? code2

import { buildCountryOptions, type CountryOption } from '@/services/countries/countryOptions'

let kept: readonly CountryOption[] | undefined

/** The countries as every picker offers them. A search finds a passport's three letters, too. */
export function countryChoices(): readonly CountryOption[] {
  const countries = globalThis.COUNTRIES?.[0]
  if (!countries) return []
  const codes = new Map(countries.map(({ code2, code3 }) => [code2, code3]))
  kept ??= buildCountryOptions(countries).map((country) => ({
    ...country,
    alias: codes.get(country.code2!) ?? '',
  }))
  return kept
}

import { currentLang } from '@/i18n/displayLanguage'
import { COUNTRY_ALIASES } from '@/services/countries/countryAliases'
import { buildCountryOptions, type CountryOption } from '@/services/countries/countryOptions'

let kept: { lang: string; choices: readonly CountryOption[] } | undefined

/**
 * The countries as every picker offers them. A search also finds a passport's three letters, what people call
 * a country, and its name in the officer's language.
 */
export function countryChoices(): readonly CountryOption[] {
  const countries = globalThis.COUNTRIES?.[0]
  if (!countries) return []
  const lang = currentLang.value
  if (kept?.lang === lang) return kept.choices
  const nameIn = new Intl.DisplayNames([lang], { type: 'region' })
  const codes = new Map(countries.map(({ code2, code3 }) => [code2, code3]))
  const choices = buildCountryOptions(countries).map((country) => {
    const code = country.code2!
    const isCountry = codes.has(code)
    const names = isCountry ? [codes.get(code), COUNTRY_ALIASES[code], nameIn.of(code)] : []
    return { ...country, alias: names.filter(Boolean).join('\n') }
  })
  kept = { lang, choices }
  return choices
}

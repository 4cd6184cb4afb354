// @vitest-environment happy-dom
import { expect, it } from 'vitest'
import { setLang } from '@/i18n/displayLanguage'
import { installCountries } from '@/services/countries/countries'
import { matchingRows, selectRows } from '@/ui/selectOptions'
import { countryChoices } from './countryChoices'

it.each([
  ['UK', 'GB'],
  ['drc', 'CD'],
  ["cote d'ivoire", 'CI'],
  ['GBR', 'GB'],
  ['us', 'US'],
  ['ethiop', 'ET'],
])('a search for %s finds %s first', (search, code) => {
  installCountries()
  const found = matchingRows(selectRows(countryChoices(), 'code2', 'name'), search)
  expect(found[0]?.value).toBe(code)
})

it('finds a country by its name in the officer’s language', () => {
  installCountries()
  setLang('fr')
  const found = matchingRows(selectRows(countryChoices(), 'code2', 'name'), 'allemagne')
  expect(found.map(({ value }) => value)).toEqual(['DE'])
})

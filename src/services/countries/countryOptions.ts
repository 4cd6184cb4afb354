import { resolveOwnCountryCode } from '@/core/deployment'

/** Countries that border one another. An edition for another country completes that country's row. */
const NEIGHBOUR_COUNTRIES: Readonly<Record<string, readonly string[]>> = Object.freeze({
  QL: ['QB', 'QH', 'QT'],
  QB: ['QL'],
  QH: ['QL'],
  QT: ['QL'],
})

/** A country in a picker: its code and its name, under the names that the picker asks for. */
export type CountryOption = Record<string, string>

const SEPARATOR_VALUE = '__sep__'

/** Where most travellers come from: the country itself, then its neighbours. */
function priorityCountryCodes(): readonly string[] {
  const own = resolveOwnCountryCode()
  return [own, ...(NEIGHBOUR_COUNTRIES[own] ?? [])]
}

/** The countries for a picker: the nearest first, a heading, then all others by name. */
export function buildCountryOptions(
  countries: unknown,
  {
    valueKey = 'code2',
    labelKey = 'name',
    separator = true,
    separatorLabel = '─'.repeat(13),
  }: { valueKey?: string; labelKey?: string; separator?: boolean; separatorLabel?: string } = {},
): CountryOption[] {
  const named = (Array.isArray(countries) ? (countries as (CountryOption | null)[]) : []).flatMap(
    (country) => {
      const [code, name] = [country?.[valueKey], country?.[labelKey]]
      return code == null || name == null ? [] : [{ code, name }]
    },
  )
  const priority = priorityCountryCodes()
  const near = priority.flatMap((code) => named.filter((country) => country.code === code))
  const others = named
    .filter(({ code }) => !priority.includes(code))
    .sort((one, other) => one.name.localeCompare(other.name))
  const heading = near.length && separator ? [{ code: SEPARATOR_VALUE, name: separatorLabel }] : []
  return [...near, ...heading, ...others].map(({ code, name }) => ({ [valueKey]: code, [labelKey]: name }))
}

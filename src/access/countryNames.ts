/** A country by its two letters, its three letters or its name: records carry any of them. */
const COUNTRY_NAMES: readonly (readonly string[])[] = [
  ['QL', 'QLI', 'QUELARI'],
  ['QB', 'QBA', 'IBRELIA'],
  ['QH', 'QHB', 'SORVATH'],
  ['QT', 'QTO', 'DORNESA'],
]

export function sameCountry(one: unknown, other: unknown): boolean {
  const [a, b] = [one, other].map((country) =>
    String(country ?? '')
      .trim()
      .toUpperCase(),
  ) as [string, string]
  if (!a || !b) return false
  return a === b || COUNTRY_NAMES.some((names) => names.includes(a) && names.includes(b))
}

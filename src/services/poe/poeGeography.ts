import type { PoeBundle, PoeRecord } from './bundle'

type Bundle = PoeBundle | null | undefined

/** The country that a bundle describes, spelled as its rows spell it. */
export function bundleCountry(bundle: Bundle): string {
  const { countries } = (bundle?.metadata ?? {}) as { countries?: string[] }
  return countries?.[0] || bundle?.administrative_groups[0]?.country || bundle?.poes[0]?.country || 'Quelari'
}

const codeOf = (poe: PoeRecord) => poe.poe_code || poe.poe_name
const alphabetically = (names: Iterable<string>) =>
  [...new Set(names)].sort((one, other) => one.localeCompare(other))

/** Provinces, their districts and points of entry, for fields that narrow each other. */
export function poeGeography(bundle: Bundle) {
  const country = bundleCountry(bundle)
  const groups = (bundle?.administrative_groups ?? []).filter((group) => group.country === country)
  const poes = (bundle?.poes ?? []).filter((poe) => poe.country === country && poe.poe_name)
  const districts = new Map(groups.map((group) => [group.admin_level_1, group.districts]))
  const facts = new Map<string, { district: string; province: string }>()
  const codes = new Map<string, string>()
  for (const poe of poes) {
    const about = { district: poe.district || '', province: poe.admin_level_1 || poe.province || '' }
    for (const name of [poe.poe_code, poe.poe_name]) {
      if (!name) continue
      if (!facts.has(name)) facts.set(name, about)
      codes.set(name.toUpperCase(), codeOf(poe))
    }
  }

  return {
    country,
    provinces: alphabetically(districts.keys()),
    /** Of one province, or all. */
    districtsOf: (province: string): readonly string[] =>
      province ? (districts.get(province) ?? []) : alphabetically([...districts.values()].flat()),
    provinceOf: (district: string): string =>
      groups.find((group) => group.districts.includes(district))?.admin_level_1 ?? '',
    /** Of one district in the bundle's order, or all by name. */
    poesOf(district: string): { code: string; name: string }[] {
      const rows = poes
        .filter((poe) => !district || poe.district === district)
        .map((poe) => ({ code: codeOf(poe), name: poe.poe_name }))
      if (district) return rows
      const byCode = new Map(rows.map((row) => [row.code, row]))
      return [...byCode.values()].sort((one, other) => one.name.localeCompare(other.name))
    },
    placeOf: (poe: string) => facts.get(poe),
    /** The code of a stored point of entry, which may be a name or spelled otherwise; unknown ones stay. */
    normalizePoeCode: (stored: string): string => codes.get(stored.toUpperCase()) ?? stored,
  }
}

import type { PoeBundle } from './bundle'

/** What pickers offer from the bundle. Without one there is nothing to offer. */
type Bundle = PoeBundle | null | undefined

const byName = <Row extends { name: string }>(rows: Row[]) =>
  rows.sort((one, other) => one.name.localeCompare(other.name))

export const districtOptions = (bundle: Bundle): { name: string }[] =>
  byName(
    (bundle?.administrative_groups ?? []).flatMap(({ districts }) => districts.map((name) => ({ name }))),
  )

/** The points of entry of a district, or all. */
export function poeOptions(bundle: Bundle, district?: string): { code: string; name: string }[] {
  const named = (bundle?.poes ?? []).filter((poe) => poe.poe_name && (!district || poe.district === district))
  const byCode = new Map(named.map(({ poe_code, poe_name: name }) => [poe_code || name, name]))
  return byName([...byCode].map(([code, name]) => ({ code, name })))
}

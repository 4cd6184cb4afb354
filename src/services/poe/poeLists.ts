import type { PoeBundle } from './bundle'

/** The districts that a picker offers; without a bundle there are none. */
export const districtOptions = (bundle: PoeBundle | null | undefined): { name: string }[] =>
  (bundle?.administrative_groups ?? [])
    .flatMap(({ districts }) => districts.map((name) => ({ name })))
    .sort((one, other) => one.name.localeCompare(other.name))

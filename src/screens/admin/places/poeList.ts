/*
 * Narrows, counts and groups the points of entry of a bundle, and leaves the arrays it is given as
 * they were. What countryPoes returns fits the later steps: filterPoes narrows it, groupPoes
 * gathers it by region and firstOf cuts the groups to a length. Both groupPoes and neighboursOf
 * take the region from regionOf, so a change there moves both.
 */
import type { PoeBundle, PoeRecord } from '@/services/poe/bundle'
import { bundleCountry } from '@/services/poe/poeGeography'

export interface PoeFilter {
  search: string
  mode: string
  flag: 'ALL' | 'major' | 'osbp' | 'national'
}

export const NO_FILTER: PoeFilter = { search: '', mode: 'ALL', flag: 'ALL' }

/**
 * Has no entry for 'ALL', so filterPoes must rule that value out before it looks a flag up here.
 */
const FLAGS = {
  major: 'is_major_entry',
  osbp: 'is_recommended_osbp',
  national: 'is_national_level',
} as const

const SEARCHED = [
  'poe_name',
  'district',
  'province',
  'poe_code',
  'admin_level_1',
  'border_country',
  'regional_cluster_or_rpheoc',
] as const

/** The points of entry of the bundle's own country, in its order. */
export function countryPoes(bundle: PoeBundle | undefined): PoeRecord[] {
  const country = bundleCountry(bundle)
  return (bundle?.poes ?? []).filter((poe) => poe.country === country)
}

/**
 * Mode, flag and search must all agree, but one matching field is enough for the search. " Lake "
 * is sought as "lake"; blanks alone exclude nothing, and an absent field doesn't match.
 */
export function filterPoes(poes: readonly PoeRecord[], { search, mode, flag }: PoeFilter): PoeRecord[] {
  const sought = search.trim().toLowerCase()
  return poes.filter(
    (poe) =>
      (mode === 'ALL' || poe.transport_mode === mode) &&
      (flag === 'ALL' || poe[FLAGS[flag]]) &&
      (!sought || SEARCHED.some((field) => poe[field]?.toLowerCase().includes(sought))),
  )
}

export const isFiltered = ({ search, mode, flag }: PoeFilter): boolean =>
  mode !== 'ALL' || flag !== 'ALL' || search.trim() !== ''

export function countPoes(poes: readonly PoeRecord[]) {
  const count = (test: (poe: PoeRecord) => boolean) => poes.filter(test).length
  return {
    total: poes.length,
    land: count((poe) => poe.transport_mode === 'land'),
    air: count((poe) => poe.transport_mode === 'air'),
    water: count((poe) => poe.transport_mode === 'water'),
    major: count((poe) => poe.is_major_entry),
    osbp: count((poe) => poe.is_recommended_osbp),
    national: count((poe) => poe.is_national_level),
  }
}

export const regionOf = (poe: PoeRecord): string => poe.admin_level_1 || poe.province

export interface PoeGroup {
  name: string
  isPheoc: boolean
  poes: PoeRecord[]
}

/** By region, in the order of their names. */
export function groupPoes(poes: readonly PoeRecord[]): PoeGroup[] {
  const groups = new Map<string, PoeGroup>()
  for (const poe of poes) {
    const name = regionOf(poe) || 'Unknown'
    // The first point met in a region settles isPheoc for the whole group.
    const group = groups.get(name) ?? { name, isPheoc: poe.admin_level_1_type === 'PHEOC', poes: [] }
    group.poes.push(poe)
    groups.set(name, group)
  }
  return [...groups.values()].sort((one, other) => one.name.localeCompare(other.name))
}

/** As many of the groups as hold the first so many points of entry. */
export function firstOf(groups: readonly PoeGroup[], count: number): (PoeGroup & { total: number })[] {
  // With groups of 3, 4 and 2 points and a count of 5, the first keeps 3, the second 2 with a
  // total of 4, and the third is dropped.
  let left = count
  return groups.flatMap((group) => {
    const poes = group.poes.slice(0, Math.max(0, left))
    left -= poes.length
    return poes.length ? [{ ...group, poes, total: group.poes.length }] : []
  })
}

/** Where one stands among the others. */
export function neighboursOf(poe: PoeRecord, poes: readonly PoeRecord[]) {
  // Compared by id, so the point itself is left out even when it is another object.
  const others = poes.filter(({ id }) => id !== poe.id)
  return {
    inRegion: others.filter((other) => regionOf(other) === regionOf(poe)),
    inDistrict: others.filter((other) => other.district === poe.district),
  }
}

/**
 * Notes refer to a point by its name, not its id; the first that matches wins.
 */
export const routeTip = (bundle: PoeBundle | undefined, poe: PoeRecord): string =>
  Object.values(bundle?.traveler_notes ?? {}).find((note) => note?.recommended_poe === poe.poe_name)?.note ??
  ''

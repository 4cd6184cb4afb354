/*
 * Keeps a country's provinces, districts and points of entry as related rows and turns them back
 * into the bundle format that devices read. prepareGeography fills the tables from the built-in
 * bundle while there are no provinces yet, so it has to run before the two readers have anything
 * to find. findPoe answers one point of entry by its code and poeBundle answers the whole set.
 * Both pass through isInUse and poeRecord, so they leave out the same rows and give the same
 * shape.
 */
import { BUILTIN_POE_BUNDLE } from '@/services/poe/builtinBundle'
import type { PoeBundle, PoeRecord } from '@/services/poe/bundle'
import type { Database } from '../store/database'
import type { Row } from '../store/table'

interface Place extends Row {
  country_code: string
  name: string
  is_active: boolean
}

export interface Province extends Place {
  admin_level_1_type: string
}

export interface District extends Place {
  /**
   * poeBundle gathers the districts of a group by this link, not by name.
   */
  province_id: number
}

export interface Hospital extends Place {
  hospital_type: string
  province_id: number
  district_id: number | null
  phone: string | null
  address: string | null
  is_national_level: boolean
}

export interface PointOfEntry extends Row {
  country_code: string
  /** Its name in the bundle, which stays when everything else changes. */
  external_id: string
  poe_name: string
  poe_code: string
  poe_type: string
  /**
   * Must name an existing province: poeRecord reads the province's name without a check and throws
   * when the row is not there.
   */
  province_id: number
  /**
   * Null when the bundle's district name matches no known district; readers then get an empty
   * text.
   */
  district_id: number | null
  border_country: string | null
  payload: { critical_details: string | null; source_url: string | null }
  is_major_entry: boolean
  is_recommended_osbp: boolean
  is_national_level: boolean
  is_active: boolean
  deleted_at: string | null
}

/**
 * Ties the table names to their row types; the functions below take their tables from here.
 */
export const geographyOf = (database: Database) => ({
  provinces: database.table<Province>('geo_provinces'),
  districts: database.table<District>('geo_districts'),
  hospitals: database.table<Hospital>('geo_hospitals'),
  poes: database.table<PointOfEntry>('geo_poes'),
})

/**
 * The keys are also the list of accepted types, since isPoeType tests against them. A type stored
 * without an entry here would reach devices with an undefined transport_mode.
 */
const TRANSPORT_MODES: Readonly<Record<string, string>> = {
  land_border: 'land',
  rail: 'land',
  other: 'land',
  airport: 'air',
  airstrip: 'air',
  port: 'water',
  island_entry: 'water',
}

/**
 * Looks at own keys only, so an inherited name such as 'toString' is no type, which the `in`
 * operator would let through.
 */
export const isPoeType = (type: unknown): type is string => Object.hasOwn(TRANSPORT_MODES, String(type))

/** A point of entry as every device reads it. */
function poeRecord(database: Database, poe: PointOfEntry): PoeRecord {
  const { provinces, districts } = geographyOf(database)
  const province = provinces.get(poe.province_id)!
  // A missing district is looked up as id 0, which must therefore belong to no row; the name then
  // falls back to an empty text.
  const district = districts.get(poe.district_id ?? 0)?.name ?? ''
  return {
    id: poe.external_id,
    country: poe.country_code,
    province: province.name,
    admin_level_1: province.name,
    admin_level_1_type: province.admin_level_1_type,
    district,
    district_raw: district,
    poe_name: poe.poe_name,
    poe_code: poe.poe_code,
    poe_type: poe.poe_type,
    transport_mode: TRANSPORT_MODES[poe.poe_type]!,
    border_country: poe.border_country,
    is_major_entry: poe.is_major_entry,
    is_recommended_osbp: poe.is_recommended_osbp,
    is_national_level: poe.is_national_level,
    regional_cluster_or_rpheoc: province.name,
    critical_details: poe.payload.critical_details ?? '',
    source_province_group: province.name,
    source_url: poe.payload.source_url ?? '',
    source_origin: 'Quelari',
  }
}

/**
 * Either sign is enough to take a point out of use: is_active turned off, or a deletion time.
 */
const isInUse = (poe: PointOfEntry) => poe.is_active && !poe.deleted_at

export function findPoe(database: Database, code: string | null): PoeRecord | undefined {
  // Several rows may carry one code. Taking the first in use keeps a deleted row from hiding the
  // one that replaced it.
  const poe = geographyOf(database).poes.where('poe_code', code).find(isInUse)
  return poe && poeRecord(database, poe)
}

export function poeBundle(database: Database): PoeBundle {
  const { provinces, districts, poes } = geographyOf(database)
  const inUse = [...poes.all()].filter(isInUse)
  // The built-in bundle comes first so that the keys below replace its own; whatever they do not
  // name is passed on unchanged.
  return {
    ...BUILTIN_POE_BUNDLE,
    // The dataset's provenance, which the application's own copy does not carry.
    metadata: {
      countries: [...new Set([...provinces.all()].map(({ country_code }) => country_code))],
      dataset_name: 'Demonstration points of entry',
      schema_version: '1',
    },
    administrative_groups: [...provinces.all()].map((province) => ({
      country: province.country_code,
      admin_level_1: province.name,
      admin_level_1_type: province.admin_level_1_type,
      districts: districts
        .where('province_id', province.id)
        .filter(({ is_active }) => is_active)
        .map(({ name }) => name)
        .sort(),
    })),
    poes: inUse.map((poe) => poeRecord(database, poe)),
  }
}

/** The geography that a country starts with. */
export function prepareGeography(database: Database): void {
  const { provinces, districts, poes } = geographyOf(database)
  // Provinces alone decide whether the tables are filled, so a later start leaves stored changes
  // as they are.
  if (provinces.size) return
  const { administrative_groups: groups, poes: points } = BUILTIN_POE_BUNDLE
  // Ids are drawn here, before any row is written, because districts and points need them; newId
  // must therefore give a different id on each call.
  const regions = groups.map(({ country, admin_level_1, admin_level_1_type }) => ({
    id: provinces.newId(),
    country_code: country,
    name: admin_level_1,
    admin_level_1_type,
    is_active: true,
  }))
  // `regions` has the order of `groups`, so the same index finds the province of a group:
  // districts of groups[2] get the id of regions[2].
  const areas = groups.flatMap((group, at) =>
    group.districts.map((name) => ({
      id: districts.newId(),
      country_code: group.country,
      name,
      province_id: regions[at]!.id,
      is_active: true,
    })),
  )
  // Points name their province and district by text, which is matched to the new rows. An unknown
  // province throws here, before anything is written, while an unknown district becomes null.
  const places = points.map((poe) => ({
    id: poes.newId(),
    country_code: poe.country,
    external_id: String(poe.id),
    poe_name: poe.poe_name,
    poe_code: poe.poe_code,
    poe_type: poe.poe_type,
    province_id: regions.find(({ name }) => name === poe.admin_level_1)!.id,
    district_id: areas.find(({ name }) => name === poe.district)?.id ?? null,
    border_country: poe.border_country,
    payload: { critical_details: poe.critical_details || null, source_url: poe.source_url },
    is_major_entry: poe.is_major_entry,
    is_recommended_osbp: poe.is_recommended_osbp,
    is_national_level: poe.is_national_level,
    is_active: true,
    deleted_at: null,
  }))
  // The `change` functions are handed to map without their tables, so they must work without
  // `this`.
  database.write(...regions.map(provinces.change), ...areas.map(districts.change), ...places.map(poes.change))
}

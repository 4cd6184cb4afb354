import { isFlagSet } from '@/core/text'

export type GeoEntity = 'poe' | 'district' | 'hospital'

export interface GeoProvince {
  id: number
  name: string
}

export interface GeoDistrict extends GeoProvince {
  province_id: number
}

/** A point of entry as the server keeps it. */
export interface ServerPoeRow {
  id: number
  external_id?: string | number | null
  poe_name?: string | null
  poe_code?: string | null
  poe_type?: string | null
  province_id?: number | null
  district_id?: number | null
  border_country?: string | null
  payload?: { critical_details?: string | null; source_url?: string | null } | null
  gazette_source?: string | null
  is_major_entry?: unknown
  is_recommended_osbp?: unknown
  is_national_level?: unknown
  is_active?: unknown
}

export const geoEntityLabel: Readonly<Record<GeoEntity, string>> = {
  poe: 'POE',
  district: 'District',
  hospital: 'Hospital',
}

const options = (labels: Record<string, string>) =>
  Object.entries(labels).map(([value, label]) => ({ value, label }))

export const POE_TYPE_OPTIONS = options({
  land_border: 'Land Border Post',
  airport: 'International Airport',
  airstrip: 'Airstrip',
  port: 'Lake / River Port',
  island_entry: 'Island Entry Point',
  rail: 'Rail Border',
  other: 'Other',
})

export const HOSPITAL_TYPE_OPTIONS = options({
  TEACHING: 'Teaching Hospital',
  GENERAL: 'General Hospital',
  DISTRICT: 'District Hospital',
  RURAL: 'Rural Health Centre',
  CLINIC: 'Clinic',
  PRIVATE: 'Private Facility',
  MILITARY: 'Military Medical Facility',
  OTHER: 'Other',
})

/** What the three forms hold together; each shows and sends its own part. */
export const blankGeoForm = () => ({
  name: '',
  poe_code: '',
  poe_type: 'land_border',
  hospital_type: 'GENERAL',
  province_id: '' as number | '',
  district_id: '' as number | '',
  border_country: '',
  critical_details: '',
  source_url: '',
  phone: '',
  address: '',
  is_major_entry: false,
  is_recommended_osbp: false,
  is_national_level: false,
  is_active: true,
})
export type GeoForm = ReturnType<typeof blankGeoForm>

export const poeFormOf = (row: ServerPoeRow): Partial<GeoForm> => ({
  name: row.poe_name ?? '',
  poe_code: row.poe_code ?? '',
  poe_type: row.poe_type || 'land_border',
  province_id: row.province_id ?? '',
  district_id: row.district_id ?? '',
  border_country: row.border_country ?? '',
  critical_details: row.payload?.critical_details ?? '',
  source_url: row.payload?.source_url || row.gazette_source || '',
  is_major_entry: isFlagSet(row.is_major_entry),
  is_recommended_osbp: isFlagSet(row.is_recommended_osbp),
  is_national_level: isFlagSet(row.is_national_level),
  is_active: isFlagSet(row.is_active),
})

const sameText = (one: string | null | undefined, other: string) =>
  (one ?? '').trim().toLowerCase() === other.trim().toLowerCase()

/** The one among them that a new point of entry would repeat. */
export const repeatedPoe = (
  { name, district_id }: GeoForm,
  rows: readonly ServerPoeRow[],
): ServerPoeRow | undefined =>
  rows.find((row) => sameText(row.poe_name, name) && Number(row.district_id) === Number(district_id))

const isId = (value: unknown) => Number.isFinite(Number(value)) && Number(value) > 0
const idOrNull = (value: unknown) => (isId(value) ? Number(value) : null)
const textOrNull = (text: string) => text.trim() || null

const SHORTEST_NAME: Readonly<Record<GeoEntity, number>> = { poe: 2, district: 2, hospital: 3 }

export function validateGeoForm(
  entity: GeoEntity,
  { name, province_id, district_id }: GeoForm,
  districts: readonly GeoDistrict[],
): Partial<Record<keyof GeoForm, string>> {
  const faults: Partial<Record<keyof GeoForm, string>> = {}
  const shortest = SHORTEST_NAME[entity]
  if (!name.trim()) faults.name = 'Required'
  else if (name.trim().length < shortest) faults.name = `At least ${shortest} characters`
  if (!isId(province_id)) faults.province_id = 'Required'
  if (entity === 'poe' && !isId(district_id)) faults.district_id = 'Required'
  if (entity !== 'district' && isId(province_id) && isId(district_id)) {
    const district = districts.find(({ id }) => Number(id) === Number(district_id))
    if (district && Number(district.province_id) !== Number(province_id))
      faults.district_id = 'District does not belong to the selected PHEOC.'
  }
  return faults
}

export function buildGeoPayload(entity: GeoEntity, form: GeoForm): Record<string, unknown> {
  const { is_major_entry, is_recommended_osbp, is_national_level, is_active } = form
  const name = form.name.trim()
  const province_id = idOrNull(form.province_id)
  const district_id = idOrNull(form.district_id)
  if (entity === 'district') return { name, province_id, is_active }
  if (entity === 'hospital')
    return {
      name,
      hospital_type: form.hospital_type || 'GENERAL',
      province_id,
      district_id,
      phone: textOrNull(form.phone),
      address: textOrNull(form.address),
      is_national_level,
      is_active,
    }
  const poe_code = form.poe_code.trim()
  return {
    poe_name: name,
    // Without one the server makes it.
    ...(poe_code && { poe_code }),
    poe_type: form.poe_type,
    province_id,
    district_id,
    border_country: textOrNull(form.border_country),
    critical_details: textOrNull(form.critical_details),
    source_url: textOrNull(form.source_url),
    is_major_entry,
    is_recommended_osbp,
    is_national_level,
    is_active,
  }
}

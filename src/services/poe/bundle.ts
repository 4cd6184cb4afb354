/** A point of entry. The texts of its country, region, district and code are the system's geographic codes. */
export interface PoeRecord {
  id: string | number
  country: string
  province: string
  admin_level_1: string
  admin_level_1_type: string
  district: string
  district_raw: string
  poe_name: string
  poe_code: string
  poe_type: string
  transport_mode: string
  border_country: string | null
  is_major_entry: boolean
  is_recommended_osbp: boolean
  /** Reports to the national operations centre instead of its province's. */
  is_national_level: boolean
  regional_cluster_or_rpheoc: string
  critical_details: string
  source_province_group: string
  source_url: string
  source_origin: string
}

interface AdministrativeGroup {
  country: string
  admin_level_1: string
  admin_level_1_type: string
  districts: string[]
}

interface PoeBundleMetadata {
  countries?: string[]
  dataset_name?: string
  schema_version?: string
  created_from_user_supplied_text_on?: string
  country_entry_counts?: Record<string, number>
  data_quality_notes?: string[]
}

interface TravelerNote {
  recommended_poe?: string
  note?: string
}

export interface PoeBundle {
  /** An empty list stands for "no fields". */
  metadata: PoeBundleMetadata
  traveler_notes: Record<string, TravelerNote>
  administrative_groups: AdministrativeGroup[]
  poes: PoeRecord[]
}

/** Whether a stored or received value can serve as the bundle. Its entries are not examined. */
export function isUsableBundle(value: unknown): value is PoeBundle {
  if (value === null || typeof value !== 'object') return false
  const bundle = value as Partial<PoeBundle>
  return (
    Array.isArray(bundle.poes) &&
    bundle.poes.length > 0 &&
    Boolean(bundle.metadata) &&
    Boolean(bundle.traveler_notes) &&
    Array.isArray(bundle.administrative_groups)
  )
}

/** The codes of a case on the wire. Each uploader has its own way with a value that the server may not know. */

const CASE_STATUSES = ['OPEN', 'IN_PROGRESS', 'DISPOSITIONED', 'CLOSED'] as const
const RISK_LEVELS = ['LOW', 'MEDIUM', 'HIGH', 'CRITICAL'] as const

interface Mapping<Code extends string> {
  known: readonly Code[]
  aliases?: Readonly<Record<string, Code>>
  otherwise: Code | null
  /** For a case that has no value at all. */
  missing?: Code | null
}

/** Brings what a case holds, older and free-hand values too, to the nearest known code. */
const mapped =
  <Code extends string>({ known, aliases = {}, otherwise, missing = null }: Mapping<Code>) =>
  (value: unknown): Code | null => {
    if (!value) return missing
    const code = String(value).toUpperCase().replace(/[\s-]/g, '_')
    if ((known as readonly string[]).includes(code)) return code as Code
    return Object.hasOwn(aliases, code) ? aliases[code]! : otherwise
  }

export const normaliseCaseStatus = mapped({
  known: CASE_STATUSES,
  otherwise: 'IN_PROGRESS',
  missing: 'IN_PROGRESS',
})

export const normaliseTriageCategory = mapped({
  known: ['ROUTINE', 'NON_URGENT', 'URGENT', 'EMERGENCY'],
  otherwise: null,
})

export const normaliseRiskLevel = mapped({ known: RISK_LEVELS, otherwise: 'MEDIUM' })

export const normaliseSyndrome = mapped<string>({
  known: [
    'ILI',
    'SARI',
    'AWD',
    'BLOODY_DIARRHEA',
    'VHF',
    'RASH_FEVER',
    'JAUNDICE',
    'NEUROLOGICAL',
    'MENINGITIS',
    'OTHER',
    'NONE',
    // The case form's syndromes that have no short code. OTHER is read back as an acute febrile illness.
    'ACUTE_RESPIRATORY_SYNDROME',
    'ACUTE_FLACCID_PARALYSIS',
    'ACUTE_VECTOR_BORNE',
    'FOODBORNE_ILLNESS',
    'ZOONOTIC_EXPOSURE_ILLNESS',
    'UNEXPLAINED_DEATH',
    'CUTANEOUS_LESION_SYNDROME',
    'HELMINTHIC_INFESTATION',
    'CLUSTER_OUTBREAK_SIGNAL',
    'PUBLIC_HEALTH_EVENT_UNUSUAL',
  ],
  aliases: {
    ACUTE_HAEMORRHAGIC_FEVER: 'VHF',
    ACUTE_WATERY_DIARRHOEA: 'AWD',
    ACUTE_BLOODY_DIARRHOEA: 'BLOODY_DIARRHEA',
    ACUTE_JAUNDICE_SYNDROME: 'JAUNDICE',
    ACUTE_NEUROLOGICAL_SYNDROME: 'NEUROLOGICAL',
    MENINGITIS_ENCEPHALITIS: 'MENINGITIS',
    RASH_ILLNESS_FEVER: 'RASH_FEVER',
    RESPIRATORY_ILLNESS_NON_SEVERE: 'ILI',
    SEVERE_ACUTE_RESPIRATORY_INFECTION: 'SARI',
    DIARRHOEAL_DISEASE: 'AWD',
    DIARRHEAL_DISEASE: 'AWD',
    DIARRHEA: 'AWD',
    DIARRHOEA: 'AWD',
    INFLUENZA_LIKE_ILLNESS: 'ILI',
    VIRAL_HAEMORRHAGIC_FEVER: 'VHF',
    HAEMORRHAGIC_FEVER: 'VHF',
    RASH_AND_FEVER: 'RASH_FEVER',
    NEUROLOGICAL_SYNDROME: 'NEUROLOGICAL',
  },
  otherwise: 'OTHER',
})

export const normaliseDisposition = mapped<string>({
  known: [
    'RELEASED_NO_CONDITION',
    'RELEASED_UNDER_FOLLOWUP',
    'REFERRED_HEALTH_FACILITY',
    'REFERRED_DRRT',
    'ISOLATED_ADMITTED',
    'RETURN_TO_ORIGIN',
    'DECEASED_AT_POE',
    'CLEARED',
    'ISOLATED',
    'REFERRED_HOSPITAL',
    'QUARANTINED',
    'OBSERVATION',
    'OTHER',
  ],
  aliases: {
    RELEASED: 'RELEASED_NO_CONDITION',
    DELAYED: 'RELEASED_UNDER_FOLLOWUP',
    REFERRED: 'REFERRED_HEALTH_FACILITY',
    TRANSFERRED: 'REFERRED_HEALTH_FACILITY',
    DENIED_BOARDING: 'RETURN_TO_ORIGIN',
    REPATRIATED: 'RETURN_TO_ORIGIN',
    REFUSED_ENTRY: 'RETURN_TO_ORIGIN',
  },
  otherwise: 'OTHER',
})

/** What the case form lets through. */
export const CASE_SYNC_ENUMS = Object.freeze({
  case_status: CASE_STATUSES,
  traveler_gender: ['MALE', 'FEMALE', 'OTHER', 'UNKNOWN'],
  risk_level: RISK_LEVELS,
  triage_category: ['NON_URGENT', 'URGENT', 'EMERGENCY'],
  general_appearance: ['WELL', 'UNWELL', 'SEVERELY_ILL'],
  conveyance_type: ['AIR', 'LAND', 'SEA', 'OTHER'],
  temperature_unit: ['C', 'F'],
  followup_assigned_level: ['POE', 'DISTRICT', 'PHEOC', 'NATIONAL'],
  final_disposition: [
    'RELEASED',
    'DELAYED',
    'QUARANTINED',
    'ISOLATED',
    'REFERRED',
    'TRANSFERRED',
    'DENIED_BOARDING',
    'OTHER',
    'RELEASED_NO_CONDITION',
    'RELEASED_UNDER_FOLLOWUP',
    'REFERRED_HEALTH_FACILITY',
    'ISOLATED_ADMITTED',
    'DECEASED_AT_POE',
    'RETURN_TO_ORIGIN',
    'REFERRED_DRRT',
  ],
} as const)

export type CheckedField = keyof typeof CASE_SYNC_ENUMS

/** The code as the list writes it; `otherwise` for one that is not in the list. Empty text stays as it is. */
export function checkedCode<T>(field: CheckedField, value: unknown, otherwise: T): string | T {
  if (value === undefined || value === null) return otherwise
  const code = String(value).trim().toUpperCase()
  const list: readonly string[] = CASE_SYNC_ENUMS[field]
  if (value === '' || list.includes(code)) return code
  console.warn('syncCaseToServer: enum out of range — stripping', { field, list })
  return otherwise
}

/** The codes of a case on the wire. Each uploader has its own way with a value that the server may not know. */

import { FINAL_DISPOSITIONS, LEGACY_DISPOSITION_MAP } from './caseOutcome'
import { CASE_SYNDROMES, LEGACY_SYNDROME_MAP } from './caseSyndromes'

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

/** Whoever uploads a case, it says the same of it: today's codes, in place of older ones and of free words. */
export const normaliseSyndrome = mapped<string>({
  known: CASE_SYNDROMES.map(({ code }) => code),
  aliases: {
    ...LEGACY_SYNDROME_MAP,
    DIARRHOEAL_DISEASE: 'ACUTE_WATERY_DIARRHOEA',
    DIARRHEAL_DISEASE: 'ACUTE_WATERY_DIARRHOEA',
    DIARRHEA: 'ACUTE_WATERY_DIARRHOEA',
    DIARRHOEA: 'ACUTE_WATERY_DIARRHOEA',
    INFLUENZA_LIKE_ILLNESS: 'RESPIRATORY_ILLNESS_NON_SEVERE',
    VIRAL_HAEMORRHAGIC_FEVER: 'ACUTE_HAEMORRHAGIC_FEVER',
    HAEMORRHAGIC_FEVER: 'ACUTE_HAEMORRHAGIC_FEVER',
    RASH_AND_FEVER: 'RASH_ILLNESS_FEVER',
    NEUROLOGICAL_SYNDROME: 'ACUTE_NEUROLOGICAL_SYNDROME',
  },
  otherwise: 'OTHER',
})

export const normaliseDisposition = mapped<string>({
  known: FINAL_DISPOSITIONS.map(({ value }) => value),
  aliases: LEGACY_DISPOSITION_MAP,
  otherwise: 'OTHER',
})

/** What the case form lets through. */
const CASE_SYNC_ENUMS = Object.freeze({
  case_status: CASE_STATUSES,
  traveler_gender: ['MALE', 'FEMALE', 'OTHER', 'UNKNOWN'],
  risk_level: RISK_LEVELS,
  triage_category: ['NON_URGENT', 'URGENT', 'EMERGENCY'],
  general_appearance: ['WELL', 'UNWELL', 'SEVERELY_ILL'],
  conveyance_type: ['AIR', 'LAND', 'SEA', 'OTHER'],
  temperature_unit: ['C', 'F'],
  followup_assigned_level: ['POE', 'DISTRICT', 'PHEOC', 'NATIONAL'],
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

/*
 * Answers two questions about a disease record: which case definition applies to it, and what kind
 * of threshold a text states. A definition taken from the national list describes only the
 * suspected case, so the probable and confirmed parts come back as null.
 */
import type { AnyDisease, CaseDefinitionAnswer, ThresholdAnswer } from './engineTypes'

/** The stored case definition of a disease, else the one of the national list. */
export function caseDefinitionOf(record: AnyDisease | null): CaseDefinitionAnswer | null {
  if (!record) return null
  if (record.who_case_definition) return record.who_case_definition
  if (!('case_definition' in record)) return null
  const { suspected }: { suspected: string } = record.case_definition
  return {
    suspected,
    probable: null,
    confirmed: null,
    ihr_category: record.idsr_category ?? null,
    source: record.idsr_source_ref ? `Dornesa IDSR Annex 1A (${record.idsr_source_ref})` : null,
  }
}

const THRESHOLD_KINDS: readonly [kind: ThresholdAnswer['kind'], pattern: RegExp][] = [
  ['single_case', /^1\s+(suspected|confirmed)\s+case/i],
  [
    'aggregate_per_facility',
    /\d+\s+confirmed\s+cases?\s*\/\s*(district hospital|dh|hf)\s*\/\s*(month|week)/i,
  ],
  ['population_attack_rate', /attack rate of\s*[\d.,]+\s*cases?\s*per\s*100\s*(000|00)/i],
  ['seasonal_baseline', /reported cases exceeding expected number/i],
  ['narrative', /./],
]

export function classifyThreshold(threshold: string | undefined): ThresholdAnswer {
  const text = (threshold ?? '').trim()
  // The first matching kind wins, so the catch-all 'narrative' has to stay last; only blank or
  // missing text gets past it to 'unknown'. For example, '3 confirmed cases/ District hospital/
  // month' is 'aggregate_per_facility' and therefore not measurable.
  const kind = THRESHOLD_KINDS.find(([, pattern]) => pattern.test(text))?.[0] ?? 'unknown'
  return { measurable: kind === 'single_case', kind, text }
}

import { FEVER_C, toCelsius } from './temperature'

/** What the disease engine is asked with, collected alike from an open form and from stored rows. */

export interface SymptomMark {
  symptom_code: string
  /** Null while nobody has assessed it. */
  is_present: 0 | 1 | null
}

export interface EngineInputSources {
  symptoms: readonly SymptomMark[]
  exposures: readonly { exposure_code?: string | null; response?: string | null }[]
  countries: readonly { country_code?: string | null; travel_role?: string | null }[]
  /** The form's readings or the stored case; an empty field and 0 count as not measured. */
  vitals: {
    temperature_value?: unknown
    temperature_unit?: unknown
    oxygen_saturation?: unknown
    pulse_rate?: unknown
    respiratory_rate?: unknown
    bp_systolic?: unknown
  }
  /** Left out for a case that is only resumed. */
  clinicalContext?: {
    cluster_deaths_in_community: boolean
    cluster_similar_illness: boolean
    unusual_event_flag: boolean
  }
}

export interface EngineInputs {
  present: string[]
  absent: string[]
  /** Answered questions, to be turned into engine codes by the exposure catalogue. */
  exposures: { exposure_code: string; response: string }[]
  visited: { country_code: string; travel_role: string }[]
  vitals: {
    temperature_c: number | null
    oxygen_saturation?: number
    pulse_rate?: number
    respiratory_rate?: number
    bp_systolic?: number
    clinical_context?: EngineInputSources['clinicalContext']
  }
}

const HIGH_FEVER_SIGN_C = 39

/** The fever marks that a temperature stands for. From 39 °C on `high_fever` alone carries it. */
export function feverMarks(celsius: number | null): Record<'fever' | 'high_fever', 0 | 1 | null> {
  if (celsius === null) return { fever: null, high_fever: null }
  const high = celsius >= HIGH_FEVER_SIGN_C
  return { fever: celsius >= FEVER_C && !high ? 1 : 0, high_fever: high ? 1 : 0 }
}

/** Empty fields and 0 stand for "not measured". */
const measured = (value: unknown): number | undefined => Number(value) || undefined

/**
 * The marks as the engine reads them. A reading taken over from the first screening has set no fever
 * mark yet, and a high fever is a fever too: its rules ask for exactly that id.
 */
function assessedSymptoms(symptoms: readonly SymptomMark[], celsius: number | null): Map<string, 0 | 1> {
  const marks = new Map<string, 0 | 1>()
  for (const { symptom_code: code, is_present: mark } of symptoms) if (mark !== null) marks.set(code, mark)
  if (!marks.has('fever'))
    for (const [code, mark] of Object.entries(feverMarks(celsius)))
      if (mark !== null && !marks.has(code)) marks.set(code, mark)
  if (marks.get('high_fever') === 1) marks.set('fever', 1)
  return marks
}

export function collectEngineInputs(sources: EngineInputSources): EngineInputs {
  const { vitals } = sources
  const celsius = toCelsius(measured(vitals.temperature_value), vitals.temperature_unit)
  const marks = [...assessedSymptoms(sources.symptoms, celsius)]
  return {
    present: marks.filter(([, mark]) => mark === 1).map(([code]) => code),
    absent: marks.filter(([, mark]) => mark === 0).map(([code]) => code),
    exposures: sources.exposures.flatMap(({ exposure_code, response }) =>
      exposure_code && response ? [{ exposure_code, response }] : [],
    ),
    visited: sources.countries.flatMap(({ country_code, travel_role }) =>
      country_code ? [{ country_code, travel_role: travel_role || 'VISITED' }] : [],
    ),
    vitals: {
      temperature_c: celsius,
      oxygen_saturation: measured(vitals.oxygen_saturation),
      pulse_rate: measured(vitals.pulse_rate),
      respiratory_rate: measured(vitals.respiratory_rate),
      bp_systolic: measured(vitals.bp_systolic),
      clinical_context: sources.clinicalContext,
    },
  }
}

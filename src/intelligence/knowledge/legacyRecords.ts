/*
 * Builds the records of retired diseases by joining a table of names with a file of definition
 * texts, id by id, once at load.
 */
import legacyDefinitions from './texts/legacy-texts.data.json'
import type { LegacyDiseaseRecord } from './knowledgeTypes'

const RETIRED_DISEASES = {
  mpox: 'Mpox (Monkeypox)',
  nipah_virus: 'Nipah Virus Disease',
  hantavirus: 'Hantavirus (HPS / HFRS)',
  mers: 'MERS-CoV (Middle East Respiratory Syndrome)',
  hepatitis_a: 'Hepatitis A',
  hepatitis_e: 'Hepatitis E',
  tularemia: 'Tularaemia (Rabbit fever)',
  rickettsia_scrub_typhus: 'Rickettsiosis / Scrub typhus / Spotted fever',
  leptospirosis: 'Leptospirosis',
  japanese_encephalitis: 'Japanese Encephalitis (JE)',
  west_nile_fever: 'West Nile fever',
} as const

type RetiredId = keyof typeof RETIRED_DISEASES

/**
 * The cast is needed because `Object.keys` returns plain strings. A new entry needs a text under
 * the same id, and it changes the 11 and 67 that the knowledge base test expects.
 */
export const legacyRecords: readonly LegacyDiseaseRecord[] = (
  Object.keys(RETIRED_DISEASES) as RetiredId[]
).map((id) => ({
  id,
  name: `${RETIRED_DISEASES[id]} (legacy — historical records only)`,
  deprecated_since: '2026-05-08',
  deprecation_reason: 'Not in Dornesa IDSR Table 1',
  idsr_source_ref: null,
  who_case_definition: legacyDefinitions[id],
}))

/*
 * Describes the knowledge base in plain values: its identity and versions, its sources, the input
 * the engine accepts and the meaning of the priority tiers. Nothing here is computed, so figures
 * such as disease_count don't follow the records and must be updated by hand. The descriptions
 * validate nothing either; they are text typed against the KnowledgeBase interface, which lets the
 * compiler check their shape but not whether they are true.
 */
import type { KnowledgeBase } from './knowledgeTypes'

/** What the data set is, where it comes from and what the engine takes in: documentation for people. */

export const metadata: KnowledgeBase['metadata'] = {
  dataset_name: 'ror_ura_unified_matcher_v3',
  version: '3.1.0',
  schema_version: '3.0.0',
  calibration_version: '3.1.0',
  created_utc: '2026-04-17T00:00:00Z',
  updated_utc: '2026-04-23T00:00:00Z',
  disease_count: 42,
  purpose:
    'A weighted, auditable disease-scoring engine aligned with WHO and IHR guidance, for syndromic triage at points of entry.',
  design_note:
    'This is an explainable rule engine, not a statistically calibrated diagnostic model. Symptom weights were set as likelihood ratios after a standard infectious-disease textbook and the WHO AFRO IDSR 2021 guidelines. Syndrome and outbreak bonuses are added by the intelligence layer.',
  scope_note:
    'Covers every disease that IHR Annex 2 makes always notifiable, every WHO AFRO IDSR priority-1 disease, and the travel-medicine differentials most relevant to point-of-entry screening in East and Central Africa.',
}

/**
 * Each source is identified by its id and carries either a web address or a note on what it was
 * used for. The two with notes served the calibration of weights and prevalence.
 */
export const sources: KnowledgeBase['sources'] = [
  {
    id: 'WHO_IHR_2005_ANNEX2',
    title: 'International Health Regulations (2005), third edition, Annex 2',
    url: 'https://www.who.int/publications/i/item/9789241580496',
  },
  {
    id: 'WHO_AFRO_IDSR_2021',
    title:
      'WHO AFRO: Technical Guidelines for Integrated Disease Surveillance and Response, third edition, 2021',
    url: 'https://www.afro.who.int/publications/technical-guidelines-integrated-disease-surveillance-and-response-african-region-third',
  },
  {
    id: 'WHO_DISEASE_FACT_SHEETS',
    title: 'WHO disease fact sheets, 2024',
    url: 'https://www.who.int/news-room/fact-sheets',
  },
  {
    id: 'CDC_YELLOW_BOOK_2024',
    title: 'CDC Yellow Book 2024: Health Information for International Travel',
    url: 'https://wwwnc.cdc.gov/travel/page/yellowbook-home',
  },
  {
    id: 'MANDELL_INFECTIOUS_DISEASES_9',
    title: "Mandell, Douglas, and Bennett's Principles and Practice of Infectious Diseases, ninth edition",
    notes: 'Source of the likelihood-ratio calibration of the symptom weights.',
  },
  {
    id: 'GEOSENTINEL_SURVEILLANCE',
    title: 'GeoSentinel surveillance network database of travel-related illness',
    notes: 'Prevalence calibration among symptomatic returning travellers.',
  },
]

/**
 * Shared by the vaccines for which the schema knows no expired or invalid document. Yellow fever
 * spells out its own list because it has that fourth state.
 */
const WITHOUT_EXPIRY = 'unknown | documented_valid | not_vaccinated'

/**
 * The values explain each field to a reader; they are not defaults or types to check against. An
 * allowed value added to the engine must be written here by hand. Fields that may be left out say
 * "Optional" at the start. An absent symptom is listed only if the officer confirmed it, since not
 * having asked is no reason for a penalty.
 */
export const inputSchema: KnowledgeBase['input_schema'] = {
  selected_symptoms: 'Symptom ids of the symptom catalogue.',
  explicit_absent_symptoms:
    'Optional. Symptom ids that the officer confirmed absent; they trigger the absent-hallmark penalties.',
  selected_exposures: 'Optional. Exposure codes of the exposure catalogue.',
  outbreak_context:
    "Optional. Ids of the diseases active at the traveller's source, destination or transit corridor.",
  vaccination_history: {
    yellow_fever: 'unknown | documented_valid | documented_invalid_or_expired | not_vaccinated',
    measles: WITHOUT_EXPIRY,
    rubella: WITHOUT_EXPIRY,
    polio: WITHOUT_EXPIRY,
    covid_19: WITHOUT_EXPIRY,
    rabies: WITHOUT_EXPIRY,
  },
  clinical_context: {
    days_since_onset: 'Optional whole number.',
    temperature_c: 'Optional number, degrees Celsius.',
    age_group: 'Optional: child | adolescent | adult | older_adult',
    pregnant: 'Optional true or false.',
  },
}

/**
 * The keys are used as identifiers elsewhere: NOTIFIABLE_TIERS and the rule
 * override_ihr_annex2_any_match both name the first two. Renaming a key here without changing it
 * there would cut that link, whereas the texts can be reworded freely.
 */
export const priorityTiers: KnowledgeBase['priority_tiers'] = {
  tier_1_ihr_critical:
    'IHR Tier 1 — always notifiable: a potential public health emergency of international concern, whatever the score',
  tier_2_ihr_annex2:
    'IHR Tier 2 — epidemic-prone: goes through the Annex 2 four-question decision instrument',
  tier_2_ihr_equivalent: 'WHO AFRO priority 1 — treated as equivalent to IHR Tier 2',
  tier_3_who_notifiable: 'WHO-notifiable — national reporting required',
  tier_4_syndromic: 'Important travel-medicine or syndromic differential',
}

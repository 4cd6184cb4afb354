/**
 * Lists of signs and diseases, each named after the one rule that reads it. Many look alike and are
 * not: what counts as bleeding differs from rule to rule on purpose.
 */

const set = (...ids: string[]): ReadonlySet<string> => new Set(ids)

/** Haemorrhagic fevers that no rule lets stand without a bleeding sign. */
export const BLEED_GATED_DISEASES = set(
  'ebola_virus_disease',
  'marburg_virus_disease',
  'lassa_fever',
  'cchf',
  'rift_valley_fever',
  'dengue_severe',
)

/** Acute haemorrhagic fevers: one entry in the final list, and a national matter. */
export const AHF_DISEASES: readonly string[] = [
  'ebola_virus_disease',
  'marburg_virus_disease',
  'lassa_fever',
  'cchf',
]

/** Base matcher: open its haemorrhagic-fever gate together with a fever. */
export const MATCHER_BLEEDING_SIGNS = [
  'bleeding',
  'bleeding_gums_or_nose',
  'bloody_sputum',
  'bloody_diarrhea',
  'blood_in_vomit',
  'petechial_or_purpuric_rash',
  'bruising_or_ecchymosis',
]
export const MATCHER_FEVER_SIGNS = ['fever', 'high_fever', 'very_high_fever', 'sudden_onset_fever']

/** Calibration: when only non-specific ones of these are present, haemorrhagic fevers lose points. */
export const DERATE_BLEEDING_SIGNS = [
  'bleeding',
  'bleeding_gums_or_nose',
  'bloody_sputum',
  'petechial_or_purpuric_rash',
  'bruising_or_ecchymosis',
  'hematuria',
  'blood_in_vomit',
]

/** Guard rails: without one of these the haemorrhagic fevers leave the final list. */
export const GUARD_BLEEDING_SIGNS = [
  'bleeding',
  'bleeding_gums_or_nose',
  'bloody_sputum',
  'haematemesis',
  'haematochezia',
  'haematuria',
  'haemorrhagic_skin_rash',
  'petechial_or_purpuric_rash',
  'bruising_or_ecchymosis',
  'melena',
]

/** Officer's declaration: one of these must be recorded before a haemorrhagic fever can be declared. */
export const DECLARATION_BLEEDING_SIGNS = [...GUARD_BLEEDING_SIGNS, 'bloody_diarrhea', 'blood_in_vomit']

/** Guard rails: one of these without bleeding narrows the list to `SKIN_POOL`. */
export const SKIN_SIGNS = [
  'rash_maculopapular',
  'rash_vesicular_pustular',
  'rash_petechial',
  'pustular_rash',
  'skin_ulcer',
  'skin_lesion',
  'skin_eschar',
]
export const SKIN_POOL = set(
  'mpox',
  'measles',
  'rubella',
  'smallpox',
  'anthrax_cutaneous',
  'yaws',
  'leprosy',
  'onchocerciasis',
  'chikungunya',
  'zika',
)

/** Without any symptom and with all of these ruled out, even a raised temperature makes no case. */
export const KEY_ABSENT_SIGNS = [
  'fever',
  'high_fever',
  'cough',
  'rash_maculopapular',
  'diarrhea',
  'watery_diarrhea',
  'bleeding',
  'stiff_neck',
  'altered_consciousness',
]

export const PREGNANCY_RISK_DISEASES = set(
  'zika',
  'rift_valley_fever',
  'rubella',
  'malaria_severe',
  'malaria_uncomplicated',
)

/** Respiratory diseases for which low oxygen is an emergency of national concern. */
export const HYPOXIA_ALERT_DISEASES = set('sari', 'influenza_new_subtype_zoonotic', 'sars', 'covid_19')

/** Tiers whose listed candidates are notified to the public-health authorities. */
export const NOTIFIABLE_TIERS = set('tier_1_ihr_critical', 'tier_2_ihr_annex2')

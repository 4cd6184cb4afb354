/*
 * Turns a disease id into the words shown for it and into its syndrome. The syndrome table is
 * written by syndrome and flipped once into a map by id for lookup. A display name comes from the
 * family table when the id is in it, otherwise from the knowledge base, and failing that from the
 * id itself, so even an id without a record gets a readable name.
 */
import { DISEASES } from './diseases'

/** What officers call a disease, and the syndrome under which it is classified. */

const DISEASES_OF_SYNDROME = {
  ACUTE_HAEMORRHAGIC_FEVER: [
    'ebola_virus_disease',
    'marburg_virus_disease',
    'lassa_fever',
    'cchf',
    'rift_valley_fever',
    'hantavirus',
    'dengue_severe',
  ],
  ACUTE_VECTOR_BORNE: ['dengue', 'malaria_uncomplicated', 'malaria_severe', 'chikungunya', 'zika'],
  ACUTE_JAUNDICE_SYNDROME: ['yellow_fever', 'hepatitis_a', 'hepatitis_b', 'hepatitis_c', 'hepatitis_e'],
  SEVERE_ACUTE_RESPIRATORY_INFECTION: [
    'influenza_new_subtype_zoonotic',
    'sars',
    'mers',
    'pneumonic_plague',
    'anthrax_pulmonary',
    'sari',
    'severe_pneumonia_under5',
  ],
  ACUTE_RESPIRATORY_SYNDROME: ['influenza_seasonal', 'covid_19', 'tuberculosis'],
  ACUTE_WATERY_DIARRHOEA: ['cholera', 'awd_non_cholera'],
  ACUTE_BLOODY_DIARRHOEA: ['shigellosis_dysentery', 'schistosomiasis_intestinal', 'trichuriasis'],
  ACUTE_FEBRILE_ILLNESS: ['typhoid_fever', 'epidemic_typhus'],
  MENINGITIS_ENCEPHALITIS: [
    'meningococcal_meningitis',
    'nipah_virus',
    'japanese_encephalitis',
    'west_nile_fever',
  ],
  ACUTE_FLACCID_PARALYSIS: ['polio'],
  ACUTE_NEUROLOGICAL_SYNDROME: ['rabies', 'neonatal_tetanus', 'trypanosomiasis'],
  RASH_ILLNESS_FEVER: ['measles', 'rubella', 'mpox', 'smallpox', 'chickenpox'],
  ZOONOTIC_EXPOSURE_ILLNESS: [
    'brucellosis',
    'anthrax_cutaneous',
    'leptospirosis',
    'bubonic_plague',
    'rickettsia_scrub_typhus',
    'tularemia',
    'dog_bite_rabies_exposure',
  ],
  CUTANEOUS_LESION_SYNDROME: ['dracunculiasis', 'leprosy', 'onchocerciasis', 'yaws', 'trachoma'],
  HELMINTHIC_INFESTATION: [
    'lymphatic_filariasis',
    'schistosomiasis_urinary',
    'ascariasis',
    'ancylostomiasis',
    'strongyloidiasis',
  ],
  FOODBORNE_ILLNESS: ['foodborne_illness'],
  UNEXPLAINED_DEATH: ['maternal_death', 'perinatal_death', 'under_five_death', 'cluster_of_deaths'],
  CLUSTER_OUTBREAK_SIGNAL: ['cluster_similar_symptoms'],
  PUBLIC_HEALTH_EVENT_UNUSUAL: ['public_health_event_unknown'],
} as const

/** The syndrome of a case by its leading disease. */
const DISEASE_SYNDROME_MAP: Readonly<Record<string, string>> = Object.freeze(
  Object.fromEntries(
    Object.entries(DISEASES_OF_SYNDROME).flatMap(([syndrome, ids]) => ids.map((id) => [id, syndrome])),
  ),
)

/**
 * Undefined for an empty, null or unlisted id. The own-property test keeps an id such as
 * `constructor` from finding something inherited by the map.
 */
export const diseaseSyndrome = (id: string | null | undefined): string | undefined =>
  id && Object.hasOwn(DISEASE_SYNDROME_MAP, id) ? DISEASE_SYNDROME_MAP[id] : undefined

/**
 * Four ids below carry this text unchanged, so their display names cannot be told apart; keep the
 * id wherever the disease matters.
 */
const HAEMORRHAGIC_FEVER = 'Viral Haemorrhagic Fever (VHF)'

/** The haemorrhagic fevers as officers see them. The engine has a narrower list of its own. */
const VHF_FAMILY_NAMES: Readonly<Record<string, string>> = {
  ebola_virus_disease: HAEMORRHAGIC_FEVER,
  marburg_virus_disease: HAEMORRHAGIC_FEVER,
  lassa_fever: HAEMORRHAGIC_FEVER,
  cchf: HAEMORRHAGIC_FEVER,
  hantavirus: `${HAEMORRHAGIC_FEVER} — Hantavirus type`,
  rift_valley_fever: `${HAEMORRHAGIC_FEVER} — Rift Valley Fever`,
  dengue_severe: 'Severe Dengue / VHF-family',
  yellow_fever: 'Yellow Fever (VHF-family)',
}

/**
 * Membership in the name table decides, not the syndrome: yellow_fever is in the family although
 * its syndrome above is ACUTE_JAUNDICE_SYNDROME.
 */
export const isVhfFamily = (id: string | null | undefined): boolean =>
  Boolean(id) && Object.hasOwn(VHF_FAMILY_NAMES, id!)

export function lookupDiseaseName(id: string | null | undefined): string {
  if (!id) return '—'
  // When there is no record, or one with an empty name, the id is reshaped: `west_nile_fever`
  // becomes `West Nile Fever`, each letter at the start or after a space being raised.
  return (
    DISEASES.getDiseaseById(id, { includeLegacy: true })?.name ||
    id.replaceAll('_', ' ').replace(/(^|\s)\S/g, (letter) => letter.toUpperCase())
  )
}

/** Several haemorrhagic fevers share a name: which one it is only a laboratory can tell. */
export const displayDiseaseName = (id: string | null | undefined): string =>
  isVhfFamily(id) ? VHF_FAMILY_NAMES[id!]! : lookupDiseaseName(id)

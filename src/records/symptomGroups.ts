/** The signs that a secondary officer asks about, in the order of the form. */

export interface Symptom {
  /** The disease engine knows it by the same id. */
  readonly code: string
  readonly label: string
  /** Whether the day on which it began is asked for. */
  readonly requiresOnset: boolean
}

export interface SymptomGroup {
  readonly key: string
  readonly label: string
  readonly symptoms: readonly Symptom[]
}

export const SYMPTOM_GROUPS: readonly SymptomGroup[] = [
  {
    key: 'fever_systemic',
    label: 'Fever & Systemic',
    symptoms: [
      { code: 'fever', label: 'Fever', requiresOnset: true },
      { code: 'chills', label: 'Chills / Rigors', requiresOnset: false },
      { code: 'fatigue', label: 'Fatigue', requiresOnset: false },
      { code: 'weakness', label: 'Weakness / Malaise', requiresOnset: false },
    ],
  },
  {
    key: 'respiratory',
    label: 'Respiratory',
    symptoms: [
      { code: 'cough', label: 'Cough', requiresOnset: true },
      { code: 'difficulty_breathing', label: 'Difficulty Breathing', requiresOnset: false },
      { code: 'sore_throat', label: 'Sore Throat', requiresOnset: false },
      { code: 'coryza', label: 'Runny Nose / Coryza', requiresOnset: false },
    ],
  },
  {
    key: 'gastrointestinal',
    label: 'Gastrointestinal',
    symptoms: [
      { code: 'nausea', label: 'Nausea', requiresOnset: false },
      { code: 'vomiting', label: 'Vomiting', requiresOnset: true },
      { code: 'diarrhea', label: 'Diarrhoea', requiresOnset: true },
      { code: 'abdominal_pain', label: 'Abdominal Pain', requiresOnset: false },
      { code: 'severe_dehydration', label: 'Severe Dehydration', requiresOnset: false },
    ],
  },
  {
    key: 'jaundice_hepatic',
    label: 'Jaundice & Hepatic',
    symptoms: [
      { code: 'jaundice', label: 'Jaundice (Yellow Eyes/Skin)', requiresOnset: false },
      { code: 'dark_urine', label: 'Dark / Tea-coloured Urine', requiresOnset: false },
      { code: 'anorexia', label: 'Loss of Appetite', requiresOnset: false },
    ],
  },
  {
    key: 'rash_skin',
    label: 'Rash & Skin',
    symptoms: [{ code: 'rash_maculopapular', label: 'Skin Rash', requiresOnset: false }],
  },
  {
    key: 'hemorrhagic',
    label: 'Haemorrhagic Signs',
    symptoms: [{ code: 'bleeding', label: 'Bleeding', requiresOnset: false }],
  },
  {
    key: 'neurological',
    label: 'Neurological',
    symptoms: [
      { code: 'headache', label: 'Headache', requiresOnset: false },
      { code: 'stiff_neck', label: 'Stiff Neck', requiresOnset: false },
      { code: 'altered_consciousness', label: 'Altered Consciousness', requiresOnset: false },
      { code: 'paralysis_acute_flaccid', label: 'Sudden Paralysis (AFP)', requiresOnset: false },
      { code: 'seizures', label: 'Seizures', requiresOnset: false },
      { code: 'hydrophobia', label: 'Hydrophobia (fear of water)', requiresOnset: false },
      { code: 'photophobia', label: 'Photophobia (fear of light)', requiresOnset: false },
      { code: 'weakness', label: 'Weakness / Malaise', requiresOnset: false },
    ],
  },
  {
    key: 'other',
    label: 'Other Signs',
    symptoms: [
      { code: 'muscle_pain', label: 'Muscle / Body Pain', requiresOnset: false },
      { code: 'joint_pain', label: 'Joint Pain', requiresOnset: false },
      { code: 'swollen_lymph_nodes', label: 'Swollen Lymph Nodes', requiresOnset: false },
      { code: 'retroauricular_lymph_nodes', label: 'Swollen Neck/Ear Nodes', requiresOnset: false },
      { code: 'conjunctivitis', label: 'Red Eyes / Conjunctivitis', requiresOnset: false },
      { code: 'loss_of_taste_smell', label: 'Loss of Taste / Smell', requiresOnset: false },
    ],
  },
]

/** A sign that stands in two groups is one sign. */
export const SYMPTOM_CODES: readonly string[] = [
  ...new Set(SYMPTOM_GROUPS.flatMap(({ symptoms }) => symptoms.map(({ code }) => code))),
]

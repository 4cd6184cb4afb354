/** The symptoms under surveillance, for reading: nothing here is ticked. */
export const SURVEILLANCE_SYMPTOMS: readonly { group: string; items: readonly string[] }[] = Object.freeze([
  {
    group: 'Respiratory (ILI/SARI)',
    items: ['Fever ≥38°C', 'Cough', 'Difficulty breathing', 'Sore throat', 'Runny nose'],
  },
  {
    group: 'Gastrointestinal (AWD)',
    items: ['Vomiting', 'Watery diarrhoea', 'Bloody diarrhoea', 'Abdominal pain', 'Dehydration signs'],
  },
  {
    group: 'Haemorrhagic (VHF)',
    items: ['Unexplained bleeding', 'Bloody stool', 'Bleeding gums', 'Blood in vomit', 'Bruising/petechiae'],
  },
  {
    group: 'Neurological',
    items: ['Altered consciousness', 'Seizures', 'Neck stiffness', 'Paralysis/weakness', 'Severe headache'],
  },
  {
    group: 'Skin / Mucosal',
    items: [
      'Rash',
      'Jaundice (yellow eyes)',
      'Skin lesions/vesicles',
      'Swollen lymph nodes',
      'Conjunctivitis (red eyes)',
    ],
  },
  {
    group: 'Systemic / General',
    items: [
      'Severe fatigue/prostration',
      'Night sweats',
      'Muscle/joint pain',
      'Significant weight loss',
      'Swelling (face/limbs)',
    ],
  },
])

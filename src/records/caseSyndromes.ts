import { codeText } from '@/core/text'

/** The syndromes by which a case is classified. */

interface CaseSyndrome {
  readonly code: string
  readonly name: string
  readonly danger: boolean
  readonly description: string
}

export const CASE_SYNDROMES: readonly CaseSyndrome[] = [
  {
    code: 'ACUTE_FEBRILE_ILLNESS',
    name: 'Acute febrile illness',
    danger: false,
    description: 'Fever ≥ 38°C with no immediately obvious localising signs; onset < 2 weeks.',
  },
  {
    code: 'ACUTE_HAEMORRHAGIC_FEVER',
    name: 'Acute haemorrhagic fever syndrome',
    danger: true,
    description: 'Fever + unexplained haemorrhage from any site; meets IDSR Annex 1A AHF case definition.',
  },
  {
    code: 'ACUTE_RESPIRATORY_SYNDROME',
    name: 'Acute respiratory syndrome',
    danger: false,
    description: 'Fever + cough or breathing difficulty; includes COVID-19 and influenza-like presentations.',
  },
  {
    code: 'SEVERE_ACUTE_RESPIRATORY_INFECTION',
    name: 'Severe acute respiratory infection (SARI)',
    danger: true,
    description: 'Acute respiratory infection with fever requiring hospitalisation.',
  },
  {
    code: 'ACUTE_WATERY_DIARRHOEA',
    name: 'Acute watery diarrhoea',
    danger: false,
    description: '≥ 3 loose/watery stools in 24 hours; includes cholera-like presentations and AWD <5y.',
  },
  {
    code: 'ACUTE_BLOODY_DIARRHOEA',
    name: 'Acute bloody diarrhoea',
    danger: false,
    description: 'Diarrhoea with visible blood; includes Shigellosis-compatible presentations.',
  },
  {
    code: 'ACUTE_JAUNDICE_SYNDROME',
    name: 'Acute jaundice syndrome',
    danger: false,
    description:
      'Yellow discolouration of skin or sclera with fever; includes Yellow Fever and viral hepatitis.',
  },
  {
    code: 'ACUTE_NEUROLOGICAL_SYNDROME',
    name: 'Acute neurological syndrome',
    danger: true,
    description: 'Fever with altered consciousness, seizures, meningismus, or focal neurological signs.',
  },
  {
    code: 'ACUTE_FLACCID_PARALYSIS',
    name: 'Acute flaccid paralysis',
    danger: true,
    description: 'Sudden onset of limb weakness or paralysis; includes polio-compatible presentations.',
  },
  {
    code: 'RASH_ILLNESS_FEVER',
    name: 'Rash illness with fever',
    danger: false,
    description: 'Fever + generalised rash; includes measles, rubella, smallpox.',
  },
  {
    code: 'RESPIRATORY_ILLNESS_NON_SEVERE',
    name: 'Non-severe respiratory illness (ILI)',
    danger: false,
    description: 'Influenza-like illness; cough, coryza, sore throat with mild fever.',
  },
  {
    code: 'ACUTE_VECTOR_BORNE',
    name: 'Acute vector-borne febrile illness',
    danger: false,
    description:
      'Fever with history of mosquito/tick/sandfly bite; includes malaria, dengue, chikungunya, Rift Valley Fever, Zika.',
  },
  {
    code: 'FOODBORNE_ILLNESS',
    name: 'Acute foodborne illness',
    danger: false,
    description:
      'Nausea, vomiting, diarrhoea, abdominal cramps within 72 hours of suspect food/water; includes typhoid-compatible.',
  },
  {
    code: 'ZOONOTIC_EXPOSURE_ILLNESS',
    name: 'Illness following zoonotic exposure',
    danger: false,
    description:
      'Fever or wound after direct animal contact, bite, slaughter; includes brucellosis, plague, anthrax, rabies exposure.',
  },
  {
    code: 'MENINGITIS_ENCEPHALITIS',
    name: 'Meningitis / encephalitis',
    danger: true,
    description:
      'Fever + severe headache + neck stiffness and/or altered consciousness; includes bacterial meningitis.',
  },
  {
    code: 'UNEXPLAINED_DEATH',
    name: 'Unexplained death — public-health concern',
    danger: true,
    description:
      'Death of unknown cause meeting IHR reporting threshold; includes maternal, perinatal, and under-five deaths under surveillance.',
  },
  {
    code: 'CUTANEOUS_LESION_SYNDROME',
    name: 'Cutaneous / mucosal lesion syndrome',
    danger: false,
    description:
      'Skin or eye lesion under surveillance — anthrax cutaneous, leprosy, yaws, onchocerciasis nodule, trachoma, dracunculiasis worm emergence.',
  },
  {
    code: 'HELMINTHIC_INFESTATION',
    name: 'Helminthic infestation',
    danger: false,
    description:
      'Parasitic-worm presentation under surveillance — schistosomiasis, soil-transmitted helminths, lymphatic filariasis.',
  },
  {
    code: 'CLUSTER_OUTBREAK_SIGNAL',
    name: 'Cluster / outbreak signal',
    danger: true,
    description:
      'A cluster of similar illness in the community, school, or workplace — early outbreak detection trigger.',
  },
  {
    code: 'PUBLIC_HEALTH_EVENT_UNUSUAL',
    name: 'Public health event of national/international concern',
    danger: true,
    description:
      'IHR-notifiable unusual event — infectious, zoonotic, foodborne, chemical, radio-nuclear, or unknown aetiology.',
  },
]

/** The disease engine's codes, and those of older cases. */
export const LEGACY_SYNDROME_MAP: Readonly<Record<string, string>> = {
  ILI: 'RESPIRATORY_ILLNESS_NON_SEVERE',
  SARI: 'SEVERE_ACUTE_RESPIRATORY_INFECTION',
  AWD: 'ACUTE_WATERY_DIARRHOEA',
  BLOODY_DIARRHEA: 'ACUTE_BLOODY_DIARRHOEA',
  VHF: 'ACUTE_HAEMORRHAGIC_FEVER',
  RASH_FEVER: 'RASH_ILLNESS_FEVER',
  JAUNDICE: 'ACUTE_JAUNDICE_SYNDROME',
  NEUROLOGICAL: 'ACUTE_NEUROLOGICAL_SYNDROME',
  MENINGITIS: 'MENINGITIS_ENCEPHALITIS',
  NO_SYNDROME: 'ACUTE_FEBRILE_ILLNESS',
  OTHER: 'ACUTE_FEBRILE_ILLNESS',
  NONE: 'ACUTE_FEBRILE_ILLNESS',
}

export function normaliseSyndromeCode(code: string | null | undefined): string {
  if (!code) return ''
  return Object.hasOwn(LEGACY_SYNDROME_MAP, code) ? LEGACY_SYNDROME_MAP[code]! : code
}

export function syndromeDisplayName(code: string | null | undefined): string {
  if (!code) return '—'
  const current = normaliseSyndromeCode(code)
  return CASE_SYNDROMES.find((syndrome) => syndrome.code === current)?.name ?? codeText(code)
}

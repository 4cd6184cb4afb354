/** What officers look up: written for reading. How alerts are classified has tables of its own. */

export interface TierDisease {
  code: string
  /** In the disease knowledge base. */
  disease_id: string
  name: string
  /** Why it matters beyond the border. */
  basis: string
}

export const ALWAYS_NOTIFIABLE: readonly TierDisease[] = [
  {
    code: 'SMALLPOX',
    disease_id: 'smallpox',
    name: 'Smallpox (Variola)',
    basis: 'Variola virus, eradicated in 1980: one case anywhere is an emergency.',
  },
  {
    code: 'WILD_POLIO',
    disease_id: 'polio',
    name: 'Poliomyelitis (wild poliovirus)',
    basis: 'Close to eradication; most infections show no signs and travel unseen.',
  },
  {
    code: 'NOVEL_FLU',
    disease_id: 'influenza_new_subtype_zoonotic',
    name: 'Novel influenza A subtype',
    basis: 'Nobody is immune to a new subtype: it may start a pandemic.',
  },
  {
    code: 'SARS',
    disease_id: 'sars',
    name: 'Severe Acute Respiratory Syndrome',
    basis: 'SARS coronavirus of 2003; spreads between people and in hospitals.',
  },
]

export const ANNEX_2_DISEASES: readonly TierDisease[] = [
  {
    code: 'CHOLERA',
    disease_id: 'cholera',
    name: 'Cholera',
    basis: 'Vibrio cholerae O1 or O139; spreads fast through water and crosses borders with travellers.',
  },
  {
    code: 'PNEUMONIC_PLAG',
    disease_id: 'pneumonic_plague',
    name: 'Pneumonic plague',
    basis: 'Yersinia pestis in the lungs; passes from person to person and kills within days.',
  },
  {
    code: 'YELLOW_FEVER',
    disease_id: 'yellow_fever',
    name: 'Yellow fever',
    basis: 'One infected traveller can bring it to a place where mosquitoes carry it on.',
  },
  {
    code: 'VHF_EBOLA',
    disease_id: 'ebola_virus_disease',
    name: 'Ebola (VHF)',
    basis: 'Filovirus, spread by body fluids; many die, health workers among them.',
  },
  {
    code: 'VHF_MARBURG',
    disease_id: 'marburg_virus_disease',
    name: 'Marburg (VHF)',
    basis: 'Filovirus related to Ebola; as deadly, and without a licensed vaccine.',
  },
  {
    code: 'VHF_LASSA',
    disease_id: 'lassa_fever',
    name: 'Lassa (VHF)',
    basis: 'Arenavirus from rodents; travellers have carried it to other continents.',
  },
  {
    code: 'VHF_CCHF',
    disease_id: 'cchf',
    name: 'Crimean-Congo HF',
    basis: 'Nairovirus from ticks and livestock; spreads in hospitals.',
  },
  {
    code: 'WEST_NILE',
    disease_id: 'west_nile_fever',
    name: 'West Nile fever',
    basis: 'Flavivirus carried by birds and mosquitoes; it settles in new regions.',
  },
  {
    code: 'MENINGOCOCC',
    disease_id: 'meningococcal_meningitis',
    name: 'Meningococcal disease',
    basis: 'Neisseria meningitidis; epidemics follow crowds such as pilgrimages.',
  },
  {
    code: 'MERS_COV',
    disease_id: 'mers',
    name: 'MERS-CoV',
    basis: 'Coronavirus from camels; travellers have started outbreaks in distant hospitals.',
  },
  {
    code: 'SARS_COV_2',
    disease_id: 'covid_19',
    name: 'SARS-CoV-2 / COVID',
    basis: 'Pandemic coronavirus; new variants spread along travel routes.',
  },
  {
    code: 'MPOX_CLADE_I',
    disease_id: 'mpox',
    name: 'Mpox (clade I)',
    basis: 'The more severe clade of the monkeypox virus; spreads by close contact across borders.',
  },
  {
    code: 'RVF',
    disease_id: 'rift_valley_fever',
    name: 'Rift Valley fever',
    basis: 'Phlebovirus of livestock; outbreaks stop the trade in animals.',
  },
  {
    code: 'DENGUE',
    disease_id: 'dengue_severe',
    name: 'Dengue (severe)',
    basis: 'Severe form of the mosquito-borne virus; a cluster points to a wider outbreak.',
  },
]

export const ANNEX_2_CRITERIA = [
  {
    key: 'serious',
    label: 'Serious public health impact?',
    desc: 'Yes when many fall ill or die, or when help for them is out of reach.',
    example: 'three deaths from fever with bleeding in one village within a week.',
  },
  {
    key: 'unusual',
    label: 'Unusual or unexpected?',
    desc: 'Yes when the agent is unknown, or a known one appears in a new place, season or form.',
    example: 'yellow fever in a district that has never reported it.',
  },
  {
    key: 'spread',
    label: 'Significant risk of international spread?',
    desc: 'Yes when cases are linked to a border, a port, an airport or a traveller.',
    example: 'a passenger with suspected Ebola who arrived on an international flight.',
  },
  {
    key: 'trade',
    label: 'Significant risk of international travel or trade restrictions?',
    desc: 'Yes when similar events led other countries to restrict travel or goods.',
    example: 'cholera in a port that exports food.',
  },
] as const

export const TARGET_PHASES = [
  {
    figure: '7',
    label: 'days to detect',
    desc: 'From the emergence of an outbreak until the public-health system identifies it.',
  },
  {
    figure: '1',
    label: 'day to notify',
    desc: 'From detection until the public-health authorities know of it and the investigation has started.',
  },
  {
    figure: '7',
    label: 'days to respond',
    desc: 'From notification until the 14 early response actions are completed.',
  },
] as const

export const EARLY_RESPONSE_ACTIONS = [
  'Case investigation started',
  'Index case isolated / treatment initiated',
  'Close contacts identified and listed',
  'Contact tracing and follow-up operational',
  'Laboratory specimens collected and transported',
  'Laboratory confirmation obtained',
  'Epidemiological line list maintained',
  'Risk communication to the public initiated',
  'Infection prevention & control (IPC) in health facilities',
  'Vector control measures (if applicable)',
  'Cross-border / POE surveillance strengthened',
  'Coordination structure activated (EOC / PHEOC)',
  'Response resources mobilised (people, funding, logistics)',
  'WHO and partners notified per IHR Article 6',
] as const

export const NOTIFICATION_LADDER = [
  {
    from: 'POE / Health facility',
    to: 'District Surveillance',
    target: '≤ 2 hours',
    detail: 'Notifiable diseases: by telephone first, then in writing within 24 hours.',
    cite: 'WHO-AFRO IDSR Technical Guidelines §2',
  },
  {
    from: 'District',
    to: 'National PHEOC',
    target: '≤ 24 hours',
    detail: 'With the weekly IDSR line list; priority events at once.',
    cite: 'WHO AFRO IDSR 2019',
  },
  {
    from: 'National IHR Focal Point',
    to: 'WHO',
    target: '≤ 24 hours',
    detail: 'When a Tier 1 event occurs or the Annex 2 instrument gives 2 of 4 YES.',
    cite: 'IHR 2005 Article 6',
  },
  {
    from: 'WHO',
    to: 'State Party (verification)',
    target: '≤ 24 hours',
    detail: 'WHO asks for verification; the State Party must answer within 24 hours.',
    cite: 'IHR 2005 Article 10',
  },
] as const

export const PHEIC_CRITERIA = [
  {
    key: 'extraordinary',
    label: 'Extraordinary event',
    desc: 'Serious, sudden, unusual or unexpected.',
  },
  {
    key: 'spread',
    label: 'Risk to other States through international spread',
    desc: 'The disease can reach countries beyond the one affected.',
  },
  {
    key: 'coordination',
    label: 'Requires coordinated international response',
    desc: 'No country can master it alone.',
  },
] as const

export const PHEIC_DECLARATIONS = [
  { year: 2009, name: 'H1N1 pandemic influenza' },
  { year: 2014, name: 'Polio international spread' },
  { year: 2014, name: 'Ebola — West Africa' },
  { year: 2016, name: 'Zika virus' },
  { year: 2019, name: 'Ebola — DRC' },
  { year: 2020, name: 'COVID-19 (SARS-CoV-2)' },
  { year: 2022, name: 'Mpox — multi-country outbreak' },
  { year: 2024, name: 'Mpox — clade I' },
] as const

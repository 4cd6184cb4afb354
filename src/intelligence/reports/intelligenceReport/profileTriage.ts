/*
 * Explains the triage override rules that fired for a case. The caller passes rule ids, each id is
 * looked up in a fixed table of texts, and the result becomes one bullet of several lines in a
 * critical section. No rule is evaluated here and no score is changed: triggers and boosts are
 * prose describing what the engine does. An id missing from the table still gets a bullet, so a
 * fired rule is not silently dropped.
 */
import type { IntelligenceReportSection } from './intelligenceReportTypes'

/**
 * The four texts of one rule, all required, so an entry cannot be added without its authority. The
 * labels "Trigger", "Clinical basis" and "Authority" are added by overrideBullet and must not be
 * repeated in the texts.
 */
interface OverrideText {
  /**
   * Printed without a label as the first line of the bullet. The priority number in it is plain
   * text and does not sort anything.
   */
  heading: string
  /**
   * States the condition in words for the reader; no code here tests it.
   */
  trigger: string
  /**
   * Carries the score boosts as written figures, which have to be edited by hand if the engine's
   * own boosts change.
   */
  basis: string
  authority: string
}

/**
 * Keys must equal the rule ids passed in as fired, character for character. A renamed rule raises
 * no error: its bullet just falls back to the generic line. As this is a Map, an id that happens
 * to match an inherited object property name is not found by accident.
 */
const TEXTS = new Map<string, OverrideText>([
  [
    'override_vhf_red_flag',
    {
      heading: 'VIRAL HAEMORRHAGIC FEVER RED FLAG (Priority 1, IHR Annex 2)',
      trigger:
        'Fever, any bleeding and a confirmed VHF-relevant exposure (body fluids, dead body, healthcare, travel from an endemic area, funeral or burial).',
      basis:
        'These are the standard WHO criteria for suspecting viral haemorrhagic fever. They call for immediate isolation under IHR Article 23. Score boost: +18 Ebola and Marburg, +18 CCHF, +12 Lassa fever.',
      authority:
        'WHO Ebola case definition 2023; IHR 2005 Annex 2; WHO safe and dignified burial guidelines 2021.',
    },
  ],
  [
    'override_any_haemorrhage_fever_no_exposure',
    {
      heading: 'HAEMORRHAGIC FEVER PATHWAY — NO CONFIRMED EXPOSURE (Priority 2)',
      trigger:
        'Fever and any spontaneous bleeding sign (gums, nose, bloody sputum, petechiae or purpura), even without a known exposure.',
      basis:
        'A febrile haemorrhagic illness is a possible viral haemorrhagic fever until it is excluded. Score boost: +10 Ebola and Marburg, +14 CCHF, +12 severe dengue.',
      authority: 'WHO VHF infection-control guidance 2014; MSF clinical guidelines, 7th edition.',
    },
  ],
  [
    'override_acute_flaccid_paralysis',
    {
      heading: 'ACUTE FLACCID PARALYSIS — IHR TIER 1 MANDATORY ESCALATION (Priority 3)',
      trigger: 'Any acute flaccid weakness or paralysis of a limb, at any age.',
      basis:
        'Acute flaccid paralysis is always notifiable: report it to AFP surveillance and collect two stool specimens within 14 days. Travel can carry wild poliovirus into a polio-free area. Score boost: +35 polio, the largest triage override boost.',
      authority: 'WHO polio eradication AFP surveillance manual; IHR 2005 Annex 2.',
    },
  ],
  [
    'override_meningitis_triad',
    {
      heading: 'BACTERIAL MENINGITIS EMERGENCY TRIAD (Priority 4)',
      trigger: 'Fever and stiff neck.',
      basis:
        'The full classic triad of fever, stiff neck and altered consciousness is seen in only 44% of adults with bacterial meningitis (van de Beek, N Engl J Med 2004), and a stiff neck is 68% specific (Thomas, Clin Infect Dis 2002): two signs are enough to act. Antibiotics delayed beyond 6 hours raise the odds of death about eightfold (Proulx, QJM 2005). The risk is highest for travellers from the African meningitis belt. Score boost: +20 meningococcal meningitis.',
      authority: 'WHO AFRO IDSR 2021; WHO epidemic meningitis control guidelines.',
    },
  ],
  [
    'override_vesiculopustular_rash',
    {
      heading: 'VESICULAR/PUSTULAR RASH — MPOX/SMALLPOX PATHWAY (Priority 5)',
      trigger: 'Any vesicular or pustular eruption, or mucosal lesions.',
      basis:
        'Since the mpox emergency of 2022, mpox must be considered in every traveller with such a rash, and smallpox excluded. Score boost: +16 mpox and +16 smallpox; −10 measles and rubella.',
      authority: 'WHO mpox case definition 2024; WHO smallpox preparedness; ECDC mpox guidance.',
    },
  ],
  [
    'override_smallpox_pustular_centrifugal',
    {
      heading: 'SMALLPOX CENTRIFUGAL RASH — GLOBAL BIOLOGICAL EMERGENCY (Priority 6)',
      trigger:
        'Fever, vesiculopustular rash and centrifugal distribution (face and extremities more than trunk).',
      basis:
        'The rash of smallpox is centrifugal, that of chickenpox centripetal. A single case is a potential PHEIC. Score boost: +30 smallpox, with maximum isolation and the bioterrorism protocol.',
      authority: 'WHO smallpox preparedness; CDC smallpox response guide; IHR 2005 Annex 2.',
    },
  ],
  [
    'override_watery_diarrhea_dehydration',
    {
      heading: 'CHOLERA PROTOCOL — ACUTE WATERY DIARRHOEA (Priority 7)',
      trigger: 'Rice-water or profuse watery stool, or severe dehydration.',
      basis:
        'Cholera can kill within hours, and rehydration saves nearly every patient: start it immediately, with enteric precautions. Score boost: +18 cholera and +8 non-cholera acute watery diarrhoea.',
      authority: 'WHO AFRO IDSR 2021; WHO Global Task Force on Cholera Control; IHR Annex 2.',
    },
  ],
  [
    'override_rabies_pathognomonic',
    {
      heading: 'RABIES — PATHOGNOMONIC SYMPTOM OVERRIDE (Priority 8)',
      trigger: 'Hydrophobia.',
      basis:
        'Hydrophobia is pathognomonic for rabies, with a case fatality near 100%. Take the bite history, trace others who were bitten or scratched, and refer for palliative care. Score boost: +50 rabies, the largest single-symptom boost.',
      authority: 'WHO rabies position paper 2018; Hemachudha et al., Lancet Neurol 2013.',
    },
  ],
  [
    'override_skin_eschar',
    {
      heading: 'CUTANEOUS ESCHAR — ANTHRAX/RICKETTSIA/BIOTERRORISM PATHWAY (Priority 9)',
      trigger: 'A painless black necrotic skin ulcer at any body site.',
      basis:
        'The main causes are cutaneous anthrax, rickettsial disease and tularaemia. A cluster calls for a bioterrorism assessment. Score boost: +30 anthrax, +18 rickettsia, +15 tularaemia.',
      authority: 'WHO anthrax guidance 2008; Inglesby et al., JAMA 2002 (anthrax as a biological weapon).',
    },
  ],
  [
    'override_ihr_annex2_any_match',
    {
      heading: 'IHR ANNEX 2 MANDATORY NOTIFICATION (Priority 10)',
      trigger: 'Any IHR Tier 1 or Annex 2 Tier 2 disease in the top 3 with a score of 25 or more.',
      basis:
        'Such a disease must be assessed with the Annex 2 decision instrument, and WHO notified within 24 hours under Article 6.',
      authority: 'IHR 2005 Article 6; WHO guidance on the use of Annex 2.',
    },
  ],
])

/**
 * Gives one string per rule, with line breaks inside it, so a known rule fills four lines but
 * remains a single bullet. It takes one parameter because map also passes the index, which an
 * added optional parameter would receive.
 */
function overrideBullet(id: string): string {
  const text = TEXTS.get(id)
  // Keeps the raw id visible, so a rule with no text can still be traced to the engine.
  if (!text) return `${id}: Override rule fired — see engine documentation for details.`
  return [
    text.heading,
    `Trigger: ${text.trigger}`,
    `Clinical basis: ${text.basis}`,
    `Authority: ${text.authority}`,
  ].join('\n')
}

/**
 * Takes only the ids, not an audited case, and has no check for an empty list: with no ids it
 * returns a section titled "(0)" without bullets, so leaving the section out is up to the caller.
 * Bullets keep the order of fired. If the eschar rule comes before the meningitis rule, Priority 9
 * is printed above Priority 4. The count in the title equals the number of bullets, and an id
 * given twice is counted and printed twice.
 */
export const buildTriageOverrideSection = (fired: readonly string[]): IntelligenceReportSection => ({
  id: 'triage_overrides',
  title: `⚡ TRIAGE OVERRIDE RULES FIRED (${fired.length})`,
  level: 'critical',
  body: 'The following deterministic rules fired before the probabilistic scoring ran. They implement mandatory WHO/IHR clinical protocols that bypass statistical probability, because some symptom patterns are too dangerous for probabilistic logic alone. Each rule is backed by WHO guidance, IHR 2005 or peer-reviewed clinical evidence.',
  bullets: fired.map(overrideBullet),
})

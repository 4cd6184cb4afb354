/*
 * Presents the syndrome the engine assigned, with its reference, reasoning and criteria. The
 * classification is taken from the result as it stands, and the code only chooses severity,
 * wording and whether the bonus note applies. Non-cases get no section.
 */
import type { SectionBuilder } from './auditedCase'
import { codeLabels } from './reportText'

/**
 * Keys are the engine's syndrome codes. The Partial type makes a lookup possibly undefined, which
 * obliges the reader of this table to supply a fallback; a code not listed gets the general
 * framework text.
 */
const REFERENCES: Partial<Record<string, string>> = {
  VHF: 'WHO AFRO IDSR 2021 §3.2 — Viral Haemorrhagic Fever Syndrome',
  MENINGITIS: 'WHO AFRO IDSR 2021 §3.8 — Acute Meningitis Syndrome',
  NEUROLOGICAL: 'WHO AFRO IDSR 2021 §3.9 — Neurological Syndrome',
  SARI: 'WHO SARI Case Definition (revised 2014)',
  ILI: 'WHO Influenza-Like Illness Case Definition (revised 2014)',
  AWD: 'WHO AFRO IDSR 2021 §3.1 — Acute Watery Diarrhoea',
  BLOODY_DIARRHEA: 'WHO AFRO IDSR 2021 §3.3 — Bloody Diarrhoea / Dysentery',
  JAUNDICE: 'WHO AFRO IDSR 2021 §3.5 — Acute Jaundice Syndrome',
  RASH_FEVER: 'WHO AFRO IDSR 2021 §3.6 — Febrile Rash Illness',
  OTHER: 'WHO Undifferentiated Febrile Illness (no specific syndrome met)',
  NONE: 'No syndrome — Non-case classification',
}

export const syndromeClassification: SectionBuilder = ({ result }) => {
  if (result.is_non_case) return null
  const { syndrome, confidence, reasoning, who_criteria_met = [] } = result.syndrome
  // VHF and MENINGITIS alone raise the section to critical; any other syndrome, or none, leaves it
  // at medium. Missing values print as "N/A", including an empty criteria list, since joining no
  // labels gives an empty string. The bonus bullet is withheld for OTHER and NONE, which stand for
  // no specific syndrome. Its "+8" is literal text and is not read from the formula.
  return {
    id: 'syndrome_classification',
    title: '🔬 CLINICAL SYNDROME CLASSIFICATION',
    level: syndrome === 'VHF' || syndrome === 'MENINGITIS' ? 'critical' : 'medium',
    body: 'The engine classified the symptom pattern with the 15-rule WHO syndrome classification of the intelligence layer (Diseases_intelligence). The rules are taken in priority order, from haemorrhagic presentations (highest) down to undifferentiated fever (lowest). They are aligned with WHO AFRO IDSR 2021 and the case definitions of the WHO Global Influenza Programme.',
    bullets: [
      `Detected WHO Syndrome: ${syndrome ?? 'N/A'}`,
      `Classification Confidence: ${confidence || 'N/A'}`,
      `WHO Reference: ${REFERENCES[syndrome ?? ''] ?? 'General WHO case definition framework'}`,
      `Clinical Reasoning: ${reasoning || 'N/A'}`,
      `Symptoms that met WHO criteria: ${codeLabels(who_criteria_met) || 'N/A'}`,
      ...(syndrome && syndrome !== 'OTHER' && syndrome !== 'NONE'
        ? [
            `Syndrome Bonus Applied: +8 pts to all diseases whose clinical syndromes map to ${syndrome} per WHO syndrome taxonomy. This bonus was computed by the Diseases_intelligence layer using the ENGINE_TO_WHO_SYNDROME mapping table and applied to scoreDiseases() results.`,
          ]
        : []),
    ],
  }
}

/*
 * Turns the officer's recorded departures from the algorithm into one report section, or returns
 * null if there are none. The flags, the added diseases and the note are first made into
 * sentences, which then become indented bullets between a fixed introduction and a fixed closing
 * text.
 */
import type { SectionBuilder } from './reportCase'

export const officerOverride: SectionBuilder = ({ override }) => {
  const { syndromeOverridden, riskOverridden, overrideNonCase, addedDiseases = [], overrideNote } = override
  // A note alone does not open the section: it is only quoted beside at least one override or
  // added disease.
  if (!syndromeOverridden && !riskOverridden && !overrideNonCase && addedDiseases.length === 0) return null
  // Entries that don't apply are falsy here and are dropped by the filter below, so a missing or
  // empty note leaves no bullet.
  const decisions = [
    syndromeOverridden &&
      "Syndrome classification was manually overridden by the officer (the algorithm's derived syndrome was rejected).",
    riskOverridden &&
      'Risk level was manually overridden by the officer (the IHR algorithmic risk level was rejected).',
    overrideNonCase &&
      'Non-case verdict was overridden — the officer believes the traveller is clinically unwell despite zero confirmed symptoms in the checklist.',
    addedDiseases.length > 0 && `Officer-added suspected diseases: ${addedDiseases.join(', ')}`,
    overrideNote && `Officer justification: "${overrideNote}"`,
  ]
  return {
    id: 'officer_override',
    title: '10. OFFICER CLINICAL OVERRIDE DOCUMENTATION',
    severity: 'moderate',
    icon: '🖊',
    paragraphs: ['Override recorded and audited.'],
    bullets: [
      'The screening officer exercised clinical override authority on the following algorithmic recommendations:',
      ...decisions.filter(Boolean).map((decision) => `  • ${decision}`),
      '  This override is recorded in full and will be preserved in the audit trail. Officer judgement is authoritative under IHR Article 23(1)(a), which grants individual health officers the authority to apply health measures based on clinical assessment.',
    ],
  }
}

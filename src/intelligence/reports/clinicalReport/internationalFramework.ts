/*
 * Builds the report section that sets the case against the WHO and IHR frameworks. Fixed texts
 * form the five layers, and helper functions add the lines that depend on the case: the tier of
 * the leading diagnosis, its WHO case definition and the escalation rules that fired. The helpers
 * return arrays of lines, so an empty array makes a part vanish when it is spread into the
 * bullets. Everything is read from the ReportCase; no score or risk level is worked out here.
 */
import { TEXTBOOK, TRAVEL_MEDICINE_NETWORK } from '../references'
import { tierLabel } from './labels'
import type { ReportCase, SectionBuilder } from './reportCase'

/**
 * These ids are compared exactly with the present symptoms in caseDefinition, where a single one
 * is enough. A fever id that is not listed here counts as an ordinary symptom.
 */
const FEVER_SIGNS = ['fever', 'high_fever', 'very_high_fever', 'sudden_onset_fever']

/**
 * The keys are priority_tier values, spelled as in TIER_LABELS. A tier without an entry, such as
 * tier_4_syndromic, still gets its label line from classification but no duty line.
 */
const TIER_DUTIES = new Map([
  [
    'tier_1_ihr_critical',
    '  → PHEIC MANDATORY: A single confirmed case of a Tier 1 disease constitutes a PHEIC by definition under IHR Annex 2. WHO must be notified within 24 hours of confirmation.',
  ],
  [
    'tier_2_ihr_annex2',
    '  → IHR Annex 2 Disease: Notification to WHO National Focal Point required. The four-question Annex 2 decision instrument applies. If ≥2 questions answered YES, event must be reported to WHO within 24 hours.',
  ],
])

function classification({ top }: ReportCase): string[] {
  if (!top) return []
  const duty = TIER_DUTIES.get(top.priority_tier)
  return [
    `\n  Top disease IHR classification: ${top.name}`,
    `  → ${tierLabel(top.priority_tier)}`,
    ...(duty ? [duty] : []),
  ]
}

/**
 * Quotes the suspected definition as it is stored and adds an assessment. The assessment rests on
 * the present symptoms alone; the quoted text is not parsed.
 */
function caseDefinition({ top, topRecord, present }: ReportCase): string[] {
  const definition = topRecord?.who_case_definition
  // Either the disease profile or the definition inside it may be missing. In both cases layer 2
  // keeps just its general text.
  if (!top || !definition) return []
  // Two present symptoms of whatever kind pass, and so does one fever sign. For example, cough
  // with rash passes by count, high_fever alone passes by the list, and cough alone does not pass.
  const consistent = present.length >= 2 || present.some((id) => FEVER_SIGNS.includes(id))
  return [
    `  WHO AFRO IDSR Suspected Case Definition for ${top.name}:`,
    `  "${definition.suspected}"`,
    consistent
      ? "  Assessment: ⚠ This traveller's presentation is CONSISTENT with the suspected case definition. Laboratory confirmation is required to elevate to probable or confirmed."
      : '  Assessment: The current presentation does not fully meet the suspected case definition threshold. Monitor and reassess if symptoms develop.',
  ]
}

function escalation({ diseases, result }: ReportCase): string[] {
  // Missing rules are treated like an empty list, so both lead to the sentence about score
  // thresholds.
  const fired = result.ihr_risk.triggered_rules ?? []
  if (fired.length === 0)
    return [
      '  No specific IHR escalation rules triggered. Risk level derived from probabilistic score thresholds: score ≥55 → HIGH, score ≥35 → MEDIUM, score <35 → LOW.',
    ]
  return fired.map((id) => {
    // The result carries only rule ids, so the reasoning is looked up in the engine's own rules.
    // An id that is not found there still gets a line that names it.
    const rule = diseases.ihr_escalation_rules.find((one) => one.id === id)
    return rule ? `  Escalation rule "${id}": ${rule.reasoning}` : `  Escalation rule activated: ${id}`
  })
}

export const internationalFramework: SectionBuilder = (report) => {
  const { diseases, result, routing } = report
  // Without a risk_level, both the determination paragraph and the escalation lines are left out,
  // since they would have no result to explain.
  const { risk_level, ihr_alert_required } = result.ihr_risk
  return {
    id: 'international_framework',
    title: '6. WHO/IHR INTERNATIONAL FRAMEWORK APPLICATION',
    severity: ihr_alert_required ? 'critical' : 'high',
    icon: '🌐',
    paragraphs: [
      'This assessment applies five layers of international public health frameworks simultaneously:',
      ...(risk_level
        ? [
            `IHR RISK LEVEL DETERMINATION: The IHR Annex 2 escalation engine evaluated ${diseases.ihr_escalation_rules.length} deterministic rules against the score result, vital signs, and global flags. Result: ${risk_level} → route to ${routing}.`,
          ]
        : []),
    ],
    bullets: [
      'LAYER 1 — IHR 2005 Annex 2 (Decision Instrument for PHEIC Assessment):',
      "  Annex 2 is the framework for deciding whether an event may constitute a public health emergency of international concern (PHEIC). It asks four questions: Is the public health impact serious? Is the event unusual or unexpected? Is there a significant risk of international spread? Is there a significant risk of travel or trade restrictions? This system's escalation rules implement it.",
      ...classification(report),
      '\nLAYER 2 — WHO AFRO IDSR Technical Guidelines 2021 (3rd Edition):',
      '  The case definitions come from the WHO AFRO IDSR 2021 guidelines, which set suspected, probable and confirmed criteria for Priority 1 and Priority 2 diseases. The engine tests the SUSPECTED level, the lowest and most sensitive of the three.',
      ...caseDefinition(report),
      `\nLAYER 3 — ${TEXTBOOK}:`,
      '  Symptom weights are calibrated against the likelihood ratios of this textbook. A weight of 35 stands for an LR+ above 10, a weight of 8 to 12 for an LR+ of 2 to 4. Contradiction penalties (negative_weights) stand for the LR− of symptoms that are present.',
      `\nLAYER 4 — ${TRAVEL_MEDICINE_NETWORK} and its travel-medicine database:`,
      "  Base prevalence in symptomatic returning travellers was calibrated on this network's data from clinics on 6 continents. The gate pass bonus (+12) and the soft-fail penalty (−18) were calibrated against its prevalence ratios.",
      '\nLAYER 5 — CDC Yellow Book 2024 (Geographic Disease Distribution):',
      '  The endemic-country table uses the geographic risk classes of the CDC Yellow Book 2024, together with WHO and ECDC country assessments. It is updated annually.',
      ...(risk_level ? escalation(report) : []),
    ],
  }
}

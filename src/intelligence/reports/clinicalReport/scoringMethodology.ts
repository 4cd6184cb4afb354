/*
 * Explains how the engine reached the score of the leading diagnosis. The breakdown function
 * prints the stored parts of the score, and a row of explainers adds the gates, matched hallmarks,
 * fired overrides and distinguishing features. An explainer returns null when it has nothing to
 * say, and is then skipped. The figures come from score_breakdown and final_score as the engine
 * delivered them; the total is not added up again here.
 */
import { codeText } from '@/core/text'
import { pointsFor } from '../../engine/lib'
import type { DiagnosisCandidate } from '../../engine/engineTypes'
import { signed } from '../points'
import { TEXTBOOK } from '../references'
import { columnRow, scoreBar } from './labels'
import type { ReportCase, SectionBuilder } from './reportCase'

/**
 * Keyed by override id. An id without an entry is still reported, with the text that codeText
 * makes from it.
 */
const OVERRIDE_EXPLANATIONS = new Map([
  [
    'override_vhf_red_flag',
    'Fever + haemorrhagic symptom + relevant exposure = VHF protocol mandatory. After travel from an endemic region this combination has a very high predictive value for viral haemorrhagic fever (Ebola, Marburg, CCHF, Lassa). WHO requires immediate isolation and full PPE.',
  ],
  [
    'override_any_haemorrhage_fever_no_exposure',
    'Fever + haemorrhagic signs even without confirmed exposure. This more sensitive rule catches early cases of viral haemorrhagic fever before the exposure history is known.',
  ],
  [
    'override_acute_flaccid_paralysis',
    'Any acute flaccid paralysis triggers mandatory AFP surveillance per WHO GPEI protocol. One confirmed case of wild poliovirus is a PHEIC (Tier 1, always notifiable). Two stool specimens must be collected at once.',
  ],
  [
    'override_meningitis_triad',
    "Fever + neck stiffness — the classic Kernig's/Brudzinski's-equivalent clinical presentation for bacterial meningitis. Without treatment it kills 50% of patients in the Meningitis Belt. The WHO standard is IV benzylpenicillin or ceftriaxone before lumbar puncture.",
  ],
  [
    'override_vesiculopustular_rash',
    'Vesicular or pustular lesions trigger the mpox/smallpox differential. The WHO 2024 mpox guidance requires reporting of any suspected case. Smallpox remains a bioterrorism concern and needs MAXIMUM isolation.',
  ],
  [
    'override_smallpox_pustular_centrifugal',
    'Fever + vesicular rash + face-first distribution = biological emergency until smallpox excluded. The centrifugal distribution is the strongest feature that separates smallpox from mpox and varicella.',
  ],
  [
    'override_watery_diarrhea_dehydration',
    'Profuse watery diarrhoea or severe dehydration triggers the cholera protocol. In an endemic setting, severe acute watery diarrhoea is treated as cholera until the laboratory excludes it.',
  ],
  [
    'override_rabies_pathognomonic',
    "Hydrophobia (inability to swallow liquids due to laryngeal spasm) is pathognomonic for rabies encephalitis. Once symptomatic, rabies is virtually always fatal. The point of entry's role is identification, for contact tracing and notification of the family.",
  ],
  [
    'override_skin_eschar',
    'A painless necrotic skin ulcer (eschar) is the cardinal sign of cutaneous anthrax and certain rickettsial diseases. An unexplained cluster must trigger a security protocol.',
  ],
])

/**
 * Reads the outcome of the gate from its score alone, without looking at the symptoms again. With
 * the values named in the texts, −60 meets the hard-fail test, while −18 lies between the two
 * limits and takes the last line. If the engine's gate points change, these limits and texts must
 * change too.
 */
function gateNote(score: number): string {
  if (score >= 12) return '(PASS — required symptoms present)'
  if (score <= -60) return '(HARD FAIL — mandatory symptom confirmed absent → −60)'
  return '(SOFT FAIL — required symptom group not met → −18)'
}

function breakdown({ result, diseaseName }: ReportCase, top: DiagnosisCandidate): string[] {
  // The label is indented by two spaces and padded to 27 characters, so values start in column 28.
  // The longest label here, "Absent hallmark penalty:", takes 26 with its indent. A label that
  // went past 27 would not be cut but would push its value to the right.
  const row = (label: string, value: string) => columnRow(label, 28, value)
  const term = (label: string, value: string, note: string) => row(label, `${value}  pts  (${note})`)
  // The defaults cover undefined parts, and the empty object covers a missing breakdown. The gate
  // score and the vaccination modifier have no default because their rows test for null as well
  // and then print a plain 0.
  const {
    gate_score,
    symptom_score = 0,
    exposure_score = 0,
    syndrome_bonus = 0,
    outbreak_bonus = 0,
    vaccination_modifier,
    absent_hallmark_penalty = 0,
    contradiction_penalty = 0,
    override_boost = 0,
  } = top.score_breakdown ?? {}
  // Bonuses go through signed, while the two penalties are printed as they are and bring their own
  // minus sign. The notes follow the sign of the value: a syndrome bonus above 0 names the matched
  // syndrome, and a penalty below 0 gives its reason.
  return [
    `Score breakdown for ${top.name} [${top.disease_id}]:`,
    row('Gate score:', `${gate_score == null ? 0 : signed(gate_score)}  pts  ${gateNote(gate_score ?? 0)}`),
    term('Symptom score:', signed(symptom_score), 'sum of LR-calibrated weights for each matched symptom'),
    term('Exposure score:', signed(exposure_score), 'epidemiological exposure signals matched'),
    term(
      'Syndrome bonus:',
      signed(syndrome_bonus),
      syndrome_bonus > 0
        ? `WHO syndrome "${result.syndrome.syndrome ?? ''}" matches this disease's syndrome profile`
        : 'syndrome not matched — 0 bonus',
    ),
    term(
      'Outbreak bonus:',
      signed(outbreak_bonus),
      outbreak_bonus > 0
        ? `travel to endemic country confirmed — ${diseaseName(top.disease_id)} endemic in visited region`
        : 'no endemic country travel detected',
    ),
    row('Vaccination modifier:', `${vaccination_modifier == null ? 0 : signed(vaccination_modifier)}  pts`),
    term(
      'Absent hallmark penalty:',
      `${absent_hallmark_penalty}`,
      absent_hallmark_penalty < 0
        ? 'mandatory hallmark symptom(s) confirmed absent'
        : 'no absent-hallmark penalties applied',
    ),
    term(
      'Contradiction penalty:',
      `${contradiction_penalty}`,
      contradiction_penalty < 0
        ? 'symptoms present that argue clinically against this disease'
        : 'no contradicting symptoms present',
    ),
    term(
      'Override boost:',
      signed(override_boost),
      override_boost > 0
        ? `triage override rule(s) fired: ${result.overrides_fired.join(', ')}`
        : 'no override rules triggered',
    ),
    `  ${'─'.repeat(61)}`,
    row('FINAL SCORE:', `${top.final_score}/100   [${scoreBar(top.final_score)}]`),
    row(
      'Confidence band:',
      `${(top.confidence_band ?? 'low').toUpperCase()}  (Very High ≥70 | High ≥55 | Moderate ≥40 | Low ≥25 | Minimal <25)`,
    ),
    row(
      'Probability-like %:',
      `${top.probability_like_percent ?? 0}% of the total score mass among the top 5 candidates`,
    ),
  ]
}

/**
 * One topic of the explanation. The paragraph and its bullets travel together here but end up in
 * separate lists of the section.
 */
interface Explanation {
  paragraph: string
  bullets: string[]
}

/**
 * Compares the gates of the disease with the symptoms recorded as present and absent. It explains
 * the gate score but does not change it.
 */
function gateAnalysis(
  { topRecord, present, absent, symptomLabels }: ReportCase,
  { name }: DiagnosisCandidate,
): Explanation | null {
  if (!topRecord?.gates) return null
  // Both lists may be empty, and an empty one adds no bullets.
  const { hard_fail_if_absent: mandatory, required_any: required } = topRecord.gates
  const bullets: string[] = []
  if (mandatory.length > 0) {
    bullets.push(`  Hard-fail symptoms (confirmed absent → −60 pts): ${symptomLabels(mandatory)}`)
    // Only symptoms recorded as absent count as missing. A mandatory symptom that was not asked
    // about is in neither list and raises no hard-fail line.
    const missing = mandatory.filter((id) => absent.includes(id))
    if (missing.length > 0)
      bullets.push(
        `  ⚠ HARD FAIL TRIGGERED for: ${symptomLabels(missing)} — this disease has been effectively excluded`,
      )
  }
  if (required.length > 0) {
    // One present symptom meets the whole group. If the group is fever or rash and only rash is
    // present, the line reads as met by rash.
    const met = required.filter((id) => present.includes(id))
    bullets.push(
      `  Required (any): ${symptomLabels(required, ' OR ')}`,
      met.length > 0 ? `  → MET by: ${symptomLabels(met)}` : '  → NOT MET — soft fail (−18)',
    )
  }
  return {
    paragraph: `GATE ANALYSIS: The gate system is the most deterministic component of the engine. Each disease declares symptom requirements that must be met for the disease to remain in active consideration. For ${name}:`,
    bullets,
  }
}

function hallmarks(
  { topRecord, symptomLabels }: ReportCase,
  { name, matched_hallmarks }: DiagnosisCandidate,
): Explanation | null {
  // An empty list returns null, so the heading paragraph is dropped along with the bullets.
  if (matched_hallmarks.length === 0) return null
  return {
    paragraph: `HALLMARK SYMPTOMS MATCHED: Hallmarks are the pathognomonic or near-pathognomonic signs of a disease. Matching them adds their weight and shows that the picture fits the canonical presentation described in ${TEXTBOOK} and WHO AFRO IDSR 2021.`,
    bullets: matched_hallmarks.map(
      (id) =>
        `  ✓ ${symptomLabels([id])} — weight: +${pointsFor(topRecord?.symptom_weights, id)} pts (hallmark for ${name})`,
    ),
  }
}

/**
 * Needs only the report, not the leading diagnosis. It can still sit in the same array as the
 * other explainers, because JavaScript ignores the extra argument.
 */
function firedOverrides({ result }: ReportCase): Explanation | null {
  if (result.overrides_fired.length === 0) return null
  return {
    paragraph:
      'TRIAGE OVERRIDE RULES FIRED: These rules run before the probabilistic scoring. They apply deterministic boosts or penalties when the findings match a known clinical emergency, and derive from the mandatory protocol triggers of WHO AFRO IDSR and the decision instrument of IHR Annex 2.',
    bullets: result.overrides_fired.map(
      (id) => `  🔴 [${codeText(id).toUpperCase()}] ${OVERRIDE_EXPLANATIONS.get(id) ?? codeText(id)}`,
    ),
  }
}

function distinguishers({ topRecord }: ReportCase, { name }: DiagnosisCandidate): Explanation | null {
  // These features are quoted from the profile and are not checked against the traveller's
  // symptoms.
  if (!topRecord?.key_distinguishers?.length) return null
  return {
    paragraph: `CLINICAL DISTINGUISHING FEATURES for ${name} (from the disease profile, sourced from ${TEXTBOOK} and WHO AFRO IDSR 2021):`,
    bullets: topRecord.key_distinguishers.map((feature) => `  ▸ ${feature}`),
  }
}

export const scoringMethodology: SectionBuilder = (report) => {
  const { top, result, diseases } = report
  // A non-case gets no breakdown even if a diagnosis is listed. The test also guarantees a defined
  // top for the functions below, which read it without checking.
  if (result.is_non_case || !top) return null
  // The array sets the order of the topics. Turning null into an empty array lets flatMap drop the
  // silent ones; if only firedOverrides and distinguishers answer, two explanations remain.
  const explanations = [gateAnalysis, hallmarks, firedOverrides, distinguishers].flatMap(
    (explain) => explain(report, top) ?? [],
  )
  // The limits of 60 and 40 match those in judgeScore, so a score of 59 is 'high' here and
  // HIGH_PROBABILITY there. All paragraphs come before all bullets, both in the order of the
  // explainers, and the breakdown leads the bullets.
  return {
    id: 'scoring_methodology',
    title: '3. SCORING ENGINE METHODOLOGY — DETAILED BREAKDOWN',
    severity: top.final_score >= 60 ? 'critical' : top.final_score >= 40 ? 'high' : 'moderate',
    icon: '⚙',
    paragraphs: [
      `The ROR-URA Unified Explainable Matcher v3 scored ${diseases.diseases.length} diseases simultaneously using a multi-component additive formula derived from epidemiological evidence. The formula is: final_score = gate_score + symptom_score + exposure_score + syndrome_bonus + outbreak_bonus + vaccination_modifier + onset_modifier + absent_hallmark_penalty + contradiction_penalty + override_boost. Scores are clamped to [0, 100]. The top result for this traveller is ${top.name} with a final score of ${top.final_score}/100.`,
      ...explanations.map(({ paragraph }) => paragraph),
    ],
    bullets: [...breakdown(report, top), ...explanations.flatMap(({ bullets }) => bullets)],
  }
}

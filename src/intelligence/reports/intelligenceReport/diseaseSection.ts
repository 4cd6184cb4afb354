/*
 * Explains one ranked disease: its score broken into terms, the evidence behind them, incubation,
 * case definition, tests and, for the first place, its lead over the second. The builder combines
 * the candidate, which holds the computed scores, with the disease record, which holds the weights
 * and reference texts. It recalculates no score; the helpers here turn given values into lines,
 * and each block brings its own spacing.
 */
import type { DiagnosisCandidate, VisitedCountry } from '../../engine/engineTypes'
import { signed } from '../points'
import { TEXTBOOK } from '../references'
import type { DiseaseProfile } from '../reportInputs'
import { describeConfidenceBand, explainCaseDefinition, explainIncubation } from './profileExplanations'
import { codeLabel, codeLabels, scoreBar, spaced } from './reportText'
import { explainExposures, explainGate, explainSymptoms } from './scoreExplanations'
import type { IntelligenceReportSection } from './intelligenceReportTypes'

/**
 * Indexed by position minus one; a position beyond the fifth gets no marker.
 */
const PLACES = ['🥇', '🥈', '🥉', '  #4', '  #5']

/**
 * Bands that are not listed, or a missing band, end up as low where the section is built.
 */
const LEVELS = new Map<string, IntelligenceReportSection['level']>([
  ['very_high', 'critical'],
  ['high', 'high'],
  ['moderate', 'medium'],
])

/** A term that added nothing stays bare. */
const bonus = (points = 0): string => (points === 0 ? '0' : signed(points))

/**
 * Prints the terms as the engine gave them, and the final score is copied, not summed. The two
 * label widths set the values in two columns. Symptom and exposure points get a fixed plus sign,
 * so they are expected not to be negative.
 */
function breakdown({ score_breakdown: terms = {}, final_score }: DiagnosisCandidate): string[] {
  const { gate_score: gate } = terms
  const line = (label: string, width: number, value: string | number) => `${label.padEnd(width)}${value} pts`
  return [
    `── SCORE BREAKDOWN ${'─'.repeat(34)}`,
    line('Gate Analysis:', 23, gate == null ? 0 : signed(gate)),
    line('Symptom Contributions:', 23, `+${terms.symptom_score ?? 0}`),
    line('Exposure Signals:', 23, `+${terms.exposure_score ?? 0}`),
    line('Syndrome Bonus:', 24, bonus(terms.syndrome_bonus)),
    line('Outbreak Context:', 24, bonus(terms.outbreak_bonus)),
    line('Absent Hallmarks:', 24, terms.absent_hallmark_penalty ?? 0),
    line('Contradictions:', 24, terms.contradiction_penalty ?? 0),
    line('Triage Override Boost:', 24, bonus(terms.override_boost)),
    line('Vaccination Modifier:', 24, terms.vaccination_modifier ?? 0),
    line('Onset Modifier:', 24, terms.onset_modifier ?? 0),
    line('FINAL (clamped 0–100):', 23, final_score),
  ]
}

function incubationPeriod({ incubation_days: window }: DiseaseProfile): string {
  return window ? `${window.min}–${window.max} days (typical: ${window.typical || 'N/A'})` : 'N/A'
}

/**
 * An empty or undefined list gives no lines at all, so no heading is left standing without items.
 */
const listed = (heading: string, items: readonly string[] = []): string[] =>
  items.length > 0 ? [heading, ...items.map((item) => `  • ${item}`)] : []

/**
 * The limits are inclusive and tested from the top: 20 is substantial, 19 and 10 are moderate, 9
 * is narrow.
 */
function marginReading(margin: number): string {
  if (margin >= 20)
    return 'This is a substantial margin — the engine has high relative confidence in this ranking.'
  if (margin >= 10) return 'Moderate margin — #2 remains a credible differential and should not be dismissed.'
  return 'Narrow margin — both diagnoses should be given approximately equal clinical weight. Additional data (laboratory, travel history) should guide the differential.'
}

/**
 * Compares the first two candidates, and the plus sign before the margin relies on the first
 * scoring at least as high. With 60 against 41 the line reads +19 and "Moderate margin". Only
 * hallmarks the second did not match count as discriminating; if there are none, a general
 * sentence about the combined score takes their place.
 */
function whyFirst(first: DiagnosisCandidate, second: DiagnosisCandidate): string[] {
  const margin = first.final_score - second.final_score
  const only = first.matched_hallmarks.filter((id) => !second.matched_hallmarks.includes(id))
  return [
    '',
    `WHY #1 OVER #2 (${second.name}, score=${second.final_score}):`,
    `  Score margin: +${margin} pts. ${marginReading(margin)}`,
    `  Primary discriminating factors: ${codeLabels(only) || 'Score accumulation from combined symptom/exposure profile'}`,
  ]
}

/** One ranked disease with its score explained term by term. */
export function buildDiseaseSection(
  position: number,
  candidate: DiagnosisCandidate,
  record: DiseaseProfile,
  present: readonly string[] = [],
  absent: readonly string[] = [],
  visited: readonly VisitedCountry[] = [],
  outbreakDiseases: readonly string[] = [],
  second?: DiagnosisCandidate,
): IntelligenceReportSection {
  const { name, final_score, cfr_pct, confidence_band } = candidate
  // Used for display only; the level and the description below work from the band as given.
  const band = confidence_band ? confidence_band.toUpperCase() : 'N/A'
  const basis = record.who_basis ? `Evidence basis: ${record.who_basis}` : ''
  return {
    id: `disease_${position}`,
    title: `${PLACES[position - 1] ?? ''} RANK ${position}: ${name.toUpperCase()} [Score: ${final_score}/100, ${band}]`,
    level: LEVELS.get(confidence_band) ?? 'low',
    body: `Disease analysis for ${name}. WHO category: ${candidate.ihr_category || 'N/A'}. Priority tier: ${codeLabel(candidate.priority_tier) || 'N/A'}. ${basis}`,
    bullets: [
      `TOTAL SCORE: ${scoreBar(final_score)}`,
      `Confidence Band: ${band} — ${describeConfidenceBand(confidence_band, cfr_pct)}`,
      ...(cfr_pct
        ? [`Case Fatality Rate: ${cfr_pct}% (without treatment, in resource-limited settings)`]
        : []),
      `Incubation Period: ${incubationPeriod(record)}`,
      '',
      ...spaced(breakdown(candidate)),
      ...spaced(explainGate(record, present, absent, candidate.score_breakdown?.gate_score)),
      ...spaced(explainSymptoms(record, candidate.matched_symptoms ?? [], present, absent)),
      ...spaced(explainExposures(record, candidate.matched_exposures ?? [], outbreakDiseases, visited)),
      ...spaced(explainIncubation(record, visited)),
      ...spaced(
        listed(
          `KEY CLINICAL DISTINGUISHERS (from ${TEXTBOOK} and WHO fact sheets):`,
          record.key_distinguishers,
        ),
      ),
      ...spaced(explainCaseDefinition(record)),
      ...listed('RECOMMENDED LABORATORY INVESTIGATIONS:', candidate.recommended_tests),
      ...(position === 1 && second ? whyFirst(candidate, second) : []),
    ],
  }
}

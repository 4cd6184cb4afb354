/*
 * Builds the section that compares the leading candidates and explains why other diseases dropped
 * out. Each of the first five candidates gets its score, the terms behind it, its matches and,
 * from the second on, its distance to the first. The reasons against the rest are worked out
 * afresh from the disease profiles and the recorded symptoms, not read from the engine's result.
 * The section is left out for a non-case or when there are fewer than two candidates to compare.
 */
import { pointsFor } from '../../engine/lib'
import type { DiagnosisCandidate } from '../../engine/engineTypes'
import { signed } from '../points'
import type { DiseaseProfile } from '../reportInputs'
import { scoreBar, tierLabel } from './labels'
import type { ReportCase, SectionBuilder } from './reportCase'

/**
 * Lists the terms that moved the score. Zero and missing terms are both dropped, and a candidate
 * without a breakdown gets the fallback text.
 */
function components({ score_breakdown: terms = {} }: DiagnosisCandidate): string {
  const points = [
    ['gate', terms.gate_score],
    ['symptoms', terms.symptom_score],
    ['exposures', terms.exposure_score],
    ['syndrome', terms.syndrome_bonus],
    ['outbreak', terms.outbreak_bonus],
    ['absent hallmarks', terms.absent_hallmark_penalty],
    ['contradictions', terms.contradiction_penalty],
    ['override', terms.override_boost],
  ] as const
  const shown = points.flatMap(([label, value]) => (value ? `${label} ${signed(value)}` : []))
  return shown.join(' | ') || 'minimal score from baseline'
}

/**
 * Wording depends on the distance to the first candidate, with strict limits: 21 points count as
 * strong evidence, 9 to 20 as meaningful, and 8 or fewer as too close to tell apart at the
 * bedside.
 */
function gapLine(top: DiagnosisCandidate, { name, final_score }: DiagnosisCandidate): string {
  const gap = top.final_score - final_score
  const below = `    → Ranked below ${top.name} by`
  if (gap > 20)
    return `${below} ${gap} points. This gap is clinically significant — a ${gap}-point difference represents strong discriminatory evidence in favour of the primary diagnosis.`
  if (gap > 8)
    return `${below} ${gap} points. This gap is meaningful but not conclusive. The ${name} diagnosis cannot be excluded on clinical grounds alone without laboratory testing.`
  return `${below} only ${gap} point${gap > 1 ? 's' : ''}. These diagnoses have VERY SIMILAR clinical presentations. Laboratory differentiation is essential — they cannot be distinguished at bedside.`
}

/**
 * The first candidate gets no gap line, as it would be compared with itself. A missing confidence
 * band is printed as LOW.
 */
function rankLines(report: ReportCase, candidate: DiagnosisCandidate, index: number): string[] {
  const { name, final_score, confidence_band, priority_tier } = candidate
  const { matched_hallmarks: hallmarks, matched_exposures: exposures } = candidate
  return [
    `\n  RANK ${index + 1}: ${name} — Score ${final_score}/100 (${(confidence_band ?? 'low').toUpperCase()})`,
    `    IHR Classification: ${tierLabel(priority_tier)}`,
    `    Score: ${scoreBar(final_score)}`,
    `    Components: ${components(candidate)}`,
    ...(hallmarks.length > 0 ? [`    Hallmarks matched: ${report.symptomLabels(hallmarks)}`] : []),
    ...(exposures.length > 0 ? [`    Exposures matched: ${exposures.join(', ')}`] : []),
    ...(report.top && index > 0 ? [gapLine(report.top, candidate)] : []),
  ]
}

/**
 * Checks three independent grounds, so one disease can collect several reasons. An empty list
 * means that the recorded symptoms give no argument against it.
 */
function exclusionReasons(
  { present, absent, symptomLabels }: ReportCase,
  { gates, negative_weights }: DiseaseProfile,
): string[] {
  const reasons: string[] = []
  // Only symptoms explicitly marked absent count here; one that was never asked about is no
  // reason.
  const missing = gates?.hard_fail_if_absent.filter((id) => absent.includes(id)) ?? []
  if (missing.length > 0) reasons.push(`HARD FAIL — ${symptomLabels(missing)} confirmed absent (−60 pts)`)
  // One present symptom from the group satisfies this gate, and an empty group sets no
  // requirement.
  const required = gates?.required_any ?? []
  if (required.length > 0 && !required.some((id) => present.includes(id)))
    reasons.push(`Required symptoms (${symptomLabels(required, '/')}) not present (−18 pts)`)
  // Weights of −4 or milder are too weak to be named as a contradiction.
  const contradicting = present.filter((id) => pointsFor(negative_weights, id) < -4)
  if (contradicting.length > 0) reasons.push(`Contradicted by: ${symptomLabels(contradicting)}`)
  return reasons
}

/** The first diseases that fell out of the ranking; one that gives no reason keeps its place but has no line. */
function excludedDiseases(report: ReportCase): { examined: number; lines: string[] } {
  // A candidate scoring below 15 is treated like one that was not ranked, so it can appear both
  // among the ranks and among the exclusions.
  const ranked = new Set(
    report.result.top_diagnoses.filter((one) => one.final_score >= 15).map((one) => one.disease_id),
  )
  // Takes the first five in catalogue order, before any reasons are sought. The count in the
  // heading can therefore exceed the number of lines.
  const examples: DiseaseProfile[] = report.diseases.diseases.filter(({ id }) => !ranked.has(id)).slice(0, 5)
  // With no symptom present, every disease that requires one of a group would seem excluded merely
  // for lack of data, so no examples are given.
  if (report.present.length === 0) return { examined: 0, lines: [] }
  const lines = examples.flatMap((record) => {
    const reasons = exclusionReasons(report, record)
    return reasons.length > 0 ? [`  ✗ ${record.name} — EXCLUDED: ${reasons.join(' | ')}`] : []
  })
  return { examined: examples.length, lines }
}

export const differentialDiagnosis: SectionBuilder = (report) => {
  const { result, diseases } = report
  if (result.is_non_case || result.top_diagnoses.length < 2) return null
  const excluded = excludedDiseases(report)
  return {
    id: 'differential_diagnosis',
    title: '7. COMPLETE DIFFERENTIAL DIAGNOSIS',
    severity: 'moderate',
    icon: '📊',
    paragraphs: [
      `The engine scored all ${diseases.diseases.length} diseases in the database simultaneously. The complete differential analysis of the top candidates follows. It explains why each ranked as it did relative to the primary signal: the reasoning of a clinical specialist, made transparent.`,
      ...(excluded.examined > 0
        ? [`DISEASES EFFECTIVELY EXCLUDED BY THE ENGINE (${excluded.examined} examples):`]
        : []),
    ],
    bullets: [
      ...result.top_diagnoses.slice(0, 5).flatMap((candidate, index) => rankLines(report, candidate, index)),
      ...excluded.lines,
    ],
  }
}

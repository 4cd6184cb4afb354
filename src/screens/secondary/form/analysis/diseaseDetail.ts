import { displayDiseaseName } from '@/intelligence/diseaseNames'
import { DISEASES } from '@/intelligence/diseases'
import type { CaseDefinitionAnswer, DiagnosisCandidate } from '@/intelligence/engine/engineTypes'

/** One disease of the analysis with everything that explains its score. */
export interface DiseaseDetail extends Pick<
  DiagnosisCandidate,
  'matched_hallmarks' | 'matched_symptoms' | 'matched_exposures'
> {
  disease_id: string
  name: string
  final_score: number | null
  cfr_pct: number | null
  probability_like_percent: number | null
  confidence_band: string | null
  ihr_category: string | null
  syndrome_matched: string | null
  score_breakdown: DiagnosisCandidate['score_breakdown'] | null
  who_def: CaseDefinitionAnswer | null
  alert_threshold: string | null
  epidemic_threshold: string | null
  incubation_period_days: { min: number; max: number } | null
  idsr_source_ref: string | null
  idsr_category: string | null
  reasoning_text: string
}

export function diseaseDetailOf(candidate: DiagnosisCandidate): DiseaseDetail {
  const id = candidate.disease_id || ''
  const known = DISEASES.getDiseaseById(id, { includeLegacy: true }) as Partial<DiseaseDetail> | null
  return {
    disease_id: id,
    name: displayDiseaseName(id),
    final_score: candidate.final_score ?? null,
    cfr_pct: candidate.cfr_pct ?? null,
    probability_like_percent: candidate.probability_like_percent ?? null,
    confidence_band: candidate.confidence_band || null,
    ihr_category: candidate.ihr_category || null,
    syndrome_matched: candidate.syndrome_matched || null,
    score_breakdown: candidate.score_breakdown ?? null,
    matched_hallmarks: candidate.matched_hallmarks ?? [],
    matched_symptoms: candidate.matched_symptoms ?? [],
    matched_exposures: candidate.matched_exposures ?? [],
    who_def: id ? DISEASES.getWHOCaseDefinition(id) : null,
    alert_threshold: known?.alert_threshold || null,
    epidemic_threshold: known?.epidemic_threshold || null,
    incubation_period_days: known?.incubation_period_days ?? null,
    idsr_source_ref: known?.idsr_source_ref || null,
    idsr_category: known?.idsr_category || null,
    reasoning_text: buildScoreExplanation(candidate),
  }
}

const signed = (points: number): string => (points > 0 ? `+${points}` : String(points))

const GATE_SENTENCES: Readonly<Record<number, string>> = {
  12: 'Gate passed (+12).',
  [-18]: 'Gate soft-failed (-18) — not all required symptoms present.',
  [-60]: 'Gate hard-failed (-60) — a mandatory symptom was confirmed absent.',
}

/** Why the disease has this score, in sentences. Terms that count nothing are not mentioned. */
export function buildScoreExplanation(candidate: DiagnosisCandidate | null | undefined): string {
  if (!candidate) return ''
  const { score_breakdown: terms = {}, probability_like_percent: percent } = candidate
  const count = (list?: readonly string[]) => list?.length ?? 0
  const when = (points: number | undefined, sentence: (points: number) => string) =>
    points ? sentence(points) : ''
  const hallmarks = count(candidate.matched_hallmarks)
  return [
    `Final score: ${candidate.final_score ?? 0}/100${percent == null ? '' : ` (${percent}% probability)`}.`,
    GATE_SENTENCES[terms.gate_score ?? 0] ?? '',
    when(
      terms.symptom_score,
      (points) => `Matched ${count(candidate.matched_symptoms)} symptom(s) totalling ${signed(points)} pts.`,
    ),
    when(
      terms.exposure_score,
      (points) =>
        `Matched ${count(candidate.matched_exposures)} exposure(s) totalling ${signed(points)} pts.`,
    ),
    hallmarks ? `${hallmarks} hallmark sign(s) recorded.` : '',
    when(terms.syndrome_bonus, (points) => `Syndrome match bonus: +${points}.`),
    when(terms.outbreak_bonus, (points) => `Endemic / outbreak context: +${points}.`),
    when(terms.vaccination_modifier, (points) => `Vaccination modifier: ${signed(points)}.`),
    when(terms.onset_modifier, (points) => `Symptom-onset window modifier: ${signed(points)}.`),
    when(terms.absent_hallmark_penalty, (points) => `Absent-hallmark penalty: ${points}.`),
    when(terms.contradiction_penalty, (points) => `Contradicting-symptom penalty: ${points}.`),
    when(terms.override_boost, (points) => `Triage override boost: ${signed(points)}.`),
    when(
      terms.vhf_bleeding_gate,
      (points) => `VHF gate demoted score by ${points} (IDSR Annex 1A — fever AND bleeding both required).`,
    ),
  ]
    .filter(Boolean)
    .join(' ')
}

type Weights = Partial<Record<'symptom_weights' | 'exposure_weights', Readonly<Record<string, number>>>>

/** What a sign or an exposure counts for this disease; "·" where it has no weight of its own. */
export function factorWeightText(
  kind: 'symptom' | 'exposure',
  code: string,
  detail: Pick<DiseaseDetail, 'disease_id'> | null,
): string {
  if (!detail) return ''
  const known = DISEASES.getDiseaseById(detail.disease_id, { includeLegacy: true }) as Weights | null
  const weightIn = (weights?: Readonly<Record<string, number>>) =>
    weights && Object.hasOwn(weights, code) ? weights[code] : undefined
  const weight =
    (kind === 'symptom' ? weightIn(known?.symptom_weights) : undefined) ?? weightIn(known?.exposure_weights)
  return Number.isFinite(weight) ? String(weight) : '·'
}

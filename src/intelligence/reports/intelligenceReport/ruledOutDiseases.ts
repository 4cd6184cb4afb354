/*
 * Lists serious notifiable diseases that scored something but stayed under the clinical threshold,
 * with the reasons for the low score. Candidates are narrowed by score, then by tier, and the
 * first few left are worded one by one.
 */
import type { DiagnosisCandidate } from '../../engine/engineTypes'
import type { SectionBuilder } from './auditedCase'

const HIGH_CONSEQUENCE_TIERS = ['tier_1_ihr_critical', 'tier_2_ihr_annex2']

/**
 * Reasons are added only where the breakdown shows them, and the closing sentence is added each
 * time. Penalties are negative and bring their own sign: a gate score of −18 prints "(-18 pts)",
 * while 0 or a missing breakdown adds nothing.
 */
function exclusionLine(candidate: DiagnosisCandidate): string {
  const { gate_score = 0, contradiction_penalty = 0 } = candidate.score_breakdown ?? {}
  return [
    `${candidate.name} [score: ${candidate.final_score}]: `,
    gate_score < 0 ? `Gate failed (${gate_score} pts) — key clinical requirements not met. ` : '',
    contradiction_penalty < 0 ? `Contradiction penalties applied (${contradiction_penalty} pts). ` : '',
    candidate.matched_symptoms.length === 0 ? 'No matching symptom weights. ' : '',
    'This IHR-notifiable disease was considered but scored below the clinical threshold for the current symptom profile.',
  ].join('')
}

/**
 * A score of 5 is kept and 20 is not. The cut to three comes after the tier filter, so diseases of
 * other tiers cannot use up the places. The order is that of all_reportable, as nothing is sorted
 * here.
 */
export const ruledOutDiseases: SectionBuilder = ({ result }) => {
  const excluded = result.all_reportable
    .filter(({ final_score }) => final_score >= 5 && final_score < 20)
    .filter(({ priority_tier }) => HIGH_CONSEQUENCE_TIERS.includes(priority_tier))
    .slice(0, 3)
  if (result.is_non_case || excluded.length === 0) return null
  return {
    id: 'ruled_out',
    title: '🔍 HIGH-CONSEQUENCE DISEASES CONSIDERED AND EXCLUDED',
    level: 'info',
    body: 'The following IHR Tier 1 and Tier 2 diseases were evaluated but did not gather enough evidence to pass the clinical threshold (score <20). The exclusions rest on the current symptom and exposure data. Further clinical information could change them.',
    bullets: excluded.map(exclusionLine),
  }
}

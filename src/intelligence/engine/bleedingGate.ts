import { hasAny } from './lib'
import { BLEED_GATED_DISEASES, MATCHER_BLEEDING_SIGNS, MATCHER_FEVER_SIGNS } from './sets'
import type { DiagnosisCandidate, ScoreBreakdown } from './engineTypes'

/** A haemorrhagic fever needs both a fever and a bleeding sign: short of that it stays below 19. */

type Reason = NonNullable<ScoreBreakdown['vhf_gate_reason']>

const GATED_SCORE = 18
const HAEMORRHAGE_OVERRIDES = ['override_vhf_red_flag', 'override_any_haemorrhage_fever_no_exposure']

/** Why the gate is closed, or null when it is open. */
export function bleedingGateReason(present: ReadonlySet<string>): Reason | null {
  const bleeds = hasAny(present, MATCHER_BLEEDING_SIGNS)
  const fever = hasAny(present, MATCHER_FEVER_SIGNS)
  if (bleeds && fever) return null
  if (bleeds) return 'no_fever'
  return fever ? 'no_bleeding' : 'no_fever_no_bleeding'
}

/** Caps the gated diseases and answers the overrides that still count; boosts they gave stay. */
export function applyBleedingGate(
  candidates: readonly DiagnosisCandidate[],
  fired: readonly string[],
  reason: Reason,
): string[] {
  for (const candidate of candidates) {
    const excess = candidate.final_score - GATED_SCORE
    if (excess <= 0 || !BLEED_GATED_DISEASES.has(candidate.disease_id)) continue
    candidate.score_breakdown.vhf_bleeding_gate = -excess
    candidate.score_breakdown.vhf_gate_reason = reason
    candidate.final_score = GATED_SCORE
    candidate.raw_score = GATED_SCORE
    candidate._suppressed = true
  }
  return fired.filter((id) => !HAEMORRHAGE_OVERRIDES.includes(id))
}

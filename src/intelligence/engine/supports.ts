import { hasAny } from './lib'
import type { CalibrationConstants } from './calibrationConstants'
import type { DiagnosisCandidate, ScoredDisease, Supports } from './engineTypes'

/** Whether the days since onset fit the disease's incubation; null when nobody can tell. */
export function incubationFits(record: ScoredDisease, days: unknown): boolean | null {
  const window = record.category === 'disease' ? record.incubation_days : null
  if (!window || typeof days !== 'number' || !Number.isFinite(days)) return null
  return days >= window.min && days <= window.max
}

/** Counts the independent pieces of evidence for a candidate; what half the clinic shows counts for nothing. */
export function countSupports(
  candidate: DiagnosisCandidate,
  evidence: {
    rules: CalibrationConstants
    exposures: readonly string[]
    fired: readonly string[]
    fits: boolean | null
    syndromeSuppressed: boolean
  },
): Supports {
  const { rules, exposures, fired } = evidence
  const specific = candidate.matched_hallmarks.filter(
    (id) => !rules.generic_hallmarks_excluded_from_support.includes(id),
  )
  const ownSyndrome = candidate.syndrome_matched && candidate.syndrome_matched !== 'OTHER'
  const supports = {
    hallmarks: specific.length,
    specific_exposures: candidate.matched_exposures.length,
    syndrome_hi_spec: ownSyndrome && !evidence.syndromeSuppressed ? 1 : 0,
    override_with_exposure: overrideWithExposure(rules, fired, exposures) ? 1 : 0,
    incubation_ok: evidence.fits ? 1 : 0,
  }
  return { ...supports, total: Object.values(supports).reduce((total, count) => total + count, 0) }
}

/** A trustworthy hard rule fired and the traveller met a source of haemorrhagic fever. */
export const overrideWithExposure = (
  rules: CalibrationConstants,
  fired: readonly string[],
  exposures: readonly string[],
): boolean =>
  hasAny(fired, rules.high_confidence_override_ids) && hasAny(exposures, rules.vhf_exposure_specific)

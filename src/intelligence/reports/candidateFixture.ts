import type { DiagnosisCandidate } from '../engine/engineTypes'

/** A ranked disease for tests that need an exact score or finding. */
export const candidate = (changes: Partial<DiagnosisCandidate> = {}): DiagnosisCandidate => ({
  disease_id: 'cholera',
  name: 'Cholera',
  final_score: 50,
  raw_score: 50,
  confidence_band: 'moderate',
  priority_tier: 'tier_2_ihr_annex2',
  ihr_category: null,
  severity: 4,
  cfr_pct: null,
  alert_level: 'high',
  matched_hallmarks: [],
  matched_symptoms: [],
  matched_exposures: [],
  score_breakdown: {},
  key_distinguishers: [],
  recommended_tests: [],
  immediate_actions: [],
  differential_diseases: [],
  probability_like_percent: 40,
  ...changes,
})

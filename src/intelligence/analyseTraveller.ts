import { messageOf } from '@/core/errors'
import { collectEngineInputs, type EngineInputSources } from '@/records/engineInputs'
import { DISEASES } from './diseases'
import type { EnhancedScoreResult, ScoreOptions } from './engine/engineTypes'
import { EXPOSURES } from './exposures/exposureCatalogue'

/** Stands in when the engine fails: a case without a ranking is still a case. */
const failedAnalysis = (): EnhancedScoreResult => ({
  top_diagnoses: [],
  all_reportable: [],
  overrides_fired: [],
  global_flags: ['ANALYSIS_ERROR'],
  input_summary: { symptoms_count: 0, confidence_baseline: 'very_low' },
  syndrome: { syndrome: 'OTHER', confidence: 'LOW', reasoning: '', who_criteria_met: [] },
  ihr_risk: {
    risk_level: 'MEDIUM',
    routing_level: 'DISTRICT',
    ihr_alert_required: false,
    ihr_tier: null,
    triggered_rules: [],
    reasoning: [],
  },
  non_case: { isNonCase: false, reasons: [] },
  clinical_validation: {
    vital_alerts: {},
    critical_flags: [],
    clinical_warnings: [],
    needs_emergency_triage: false,
  },
  outbreak_context_used: [],
  is_non_case: false,
  ihr_notification_required: false,
  show_emergency_banner: false,
  top_disease_id: null,
  top_disease_confidence: null,
  suggested_risk_level: 'MEDIUM',
  suggested_routing: 'DISTRICT',
})

/** What the engine is asked about a traveller. */
function questionOf(sources: EngineInputSources) {
  const { exposures, ...inputs } = collectEngineInputs(sources)
  return { ...inputs, codes: EXPOSURES.mapToEngineCodes(exposures) }
}

/**
 * The engine's question as a text. A result holds as long as the answers that it was made from still lead to
 * the same one, in whatever order they were given.
 */
export function fingerprintOf(sources: EngineInputSources): string {
  const { present, absent, codes, visited, vitals } = questionOf(sources)
  const countries = visited.map(({ country_code, travel_role }) => `${country_code} ${travel_role}`)
  return JSON.stringify([...[present, absent, codes, countries].map((list) => list.sort()), vitals])
}

/**
 * The one road from what was recorded of a traveller to the disease engine's result: an open form, stored
 * rows and reports all ask here.
 */
export function analyseTraveller(
  sources: EngineInputSources,
  options?: ScoreOptions,
  { getEnhancedScoreResult } = DISEASES,
): EnhancedScoreResult {
  const { present, absent, codes, visited, vitals } = questionOf(sources)
  try {
    return getEnhancedScoreResult(present, absent, codes, visited, vitals, options)
  } catch (error) {
    console.error('[analysis] the disease engine failed:', messageOf(error))
    return failedAnalysis()
  }
}

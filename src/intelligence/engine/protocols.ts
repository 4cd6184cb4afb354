import { BLEED_GATED_DISEASES, PREGNANCY_RISK_DISEASES } from './sets'
import type { DiagnosisCandidate, EnhancedScoreResult } from './engineTypes'

/** What the engine's hard rules put into force, and for which diseases. */

const BIOTERRORISM = ['smallpox', 'anthrax_cutaneous', 'anthrax_pulmonary']

export const DISEASES_OF_FLAG = new Map<string, readonly string[]>([
  ['VHF_PROTOCOL_ACTIVATED', [...BLEED_GATED_DISEASES]],
  ['CHOLERA_PROTOCOL_ACTIVATED', ['cholera']],
  ['RABIES_PROTOCOL_ACTIVATED', ['rabies', 'dog_bite_rabies_exposure']],
  ['BIOTERRORISM_PROTOCOL_ACTIVATED', BIOTERRORISM],
  ['BIOTERRORISM_ASSESSMENT_REQUIRED', BIOTERRORISM],
  ['MENINGITIS_PROTOCOL_ACTIVATED', ['meningococcal_meningitis']],
  ['AFP_SURVEILLANCE_ACTIVATED', ['polio']],
  ['PREGNANCY_RISK_FLAG', [...PREGNANCY_RISK_DISEASES]],
])

const LIKELY_FROM = 25

/**
 * The suspects that something follows from, the first one first. The list is always filled up, for a cold
 * with bird flu. Few points are enough only where a protocol is in force: a sudden paralysis is reported as
 * polio, however little else speaks for it.
 */
export function likelySuspects({
  top_diagnoses: suspects,
  global_flags,
}: Pick<EnhancedScoreResult, 'top_diagnoses' | 'global_flags'>): DiagnosisCandidate[] {
  const leading = global_flags
    .filter((flag) => flag.endsWith('_ACTIVATED'))
    .map((flag) => suspects.find(({ disease_id }) => DISEASES_OF_FLAG.get(flag)?.includes(disease_id)))
  return suspects.filter((suspect) => suspect.final_score >= LIKELY_FROM || leading.includes(suspect))
}

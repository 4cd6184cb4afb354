import { newUuid } from '@/core/ids'
import type { CaseSuspectedDisease } from '@/db/recordTypes'
import {
  diseaseSyndrome,
  displayDiseaseName,
  isVhfFamily,
  lookupDiseaseName,
} from '@/intelligence/diseaseNames'
import { likelySuspects } from '@/intelligence/engine/protocols'
import type { DiagnosisCandidate, EnhancedScoreResult } from '@/intelligence/engine/engineTypes'
import { normaliseSyndromeCode } from '@/records/caseSyndromes'
import type { EngineInputSources } from '@/records/engineInputs'
import type { CaseFormState } from '../caseFormState'
import { highRiskExposures } from '../exposures/exposureAnswers'

/** What follows for the case from the disease engine's result. Nothing here is chosen by hand. */

export const analysisSources = (state: CaseFormState): EngineInputSources => ({
  symptoms: Object.values(state.symptoms),
  exposures: Object.values(state.exposures),
  countries: state.travelCountries,
  vitals: state.vitals,
  clinicalContext: state.clinicalContext,
})

export const presentSymptoms = (state: CaseFormState): string[] =>
  Object.values(state.symptoms)
    .filter(({ is_present }) => is_present === 1)
    .map(({ symptom_code }) => symptom_code)

/** Read from top to bottom where a result names neither a disease nor a syndrome. */
const SYNDROMES_OF_SIGNS: readonly (readonly [syndrome: string, signs: readonly string[]])[] = [
  [
    'ACUTE_HAEMORRHAGIC_FEVER',
    ['bleeding', 'bleeding_gums_or_nose', 'petechial_or_purpuric_rash', 'bloody_diarrhea'],
  ],
  ['ACUTE_JAUNDICE_SYNDROME', ['jaundice', 'dark_urine']],
  ['RASH_ILLNESS_FEVER', ['rash_maculopapular', 'rash_face_first', 'rash_vesicular_pustular']],
  ['ACUTE_FLACCID_PARALYSIS', ['paralysis_acute_flaccid']],
  ['MENINGITIS_ENCEPHALITIS', ['stiff_neck', 'altered_consciousness']],
  ['ACUTE_NEUROLOGICAL_SYNDROME', ['hydrophobia']],
  ['ACUTE_WATERY_DIARRHOEA', ['watery_diarrhea', 'rice_water_diarrhea']],
  ['SEVERE_ACUTE_RESPIRATORY_INFECTION', ['difficulty_breathing', 'shortness_of_breath']],
  ['ACUTE_RESPIRATORY_SYNDROME', ['cough', 'coryza', 'sore_throat']],
]

/** By the likely suspect, else by the signs. Nothing is classified by a suspect that only fills the list. */
export function automaticSyndrome(result: EnhancedScoreResult, present: readonly string[]): string {
  const byDisease = diseaseSyndrome(likelySuspects(result)[0]?.disease_id)
  if (byDisease) return byDisease
  const bySigns = SYNDROMES_OF_SIGNS.filter(([, signs]) => signs.some((sign) => present.includes(sign)))
  const isFeverish = present.includes('fever') || present.includes('high_fever')
  // Bleeding without a fever is no haemorrhagic fever, though the engine warns of one.
  const isPossible = (syndrome: string) => syndrome && (isFeverish || syndrome !== 'ACUTE_HAEMORRHAGIC_FEVER')
  return (
    [normaliseSyndromeCode(result.syndrome?.syndrome), ...bySigns.map(([syndrome]) => syndrome)].find(
      isPossible,
    ) ?? 'ACUTE_FEBRILE_ILLNESS'
  )
}

/** Whether letting the traveller go may be proposed: never after a dangerous contact, nor against the officer. */
export const mayProposeRelease = (state: Pick<CaseFormState, 'exposures' | 'officerOverride'>): boolean =>
  !state.officerOverride.overrideNonCase && !highRiskExposures(state).length

/** The officer sees an illness where the engine sees none. */
export const isDisputed = ({ algorithmResult, officerOverride }: CaseFormState): boolean =>
  Boolean(algorithmResult?.is_non_case && officerOverride.overrideNonCase)

/** Whether the officer still has to say why, in the field that stands beside the disputed verdict. */
export const lacksReason = (state: CaseFormState): boolean =>
  Boolean(isDisputed(state) && state.currentResult?.is_non_case && !state.officerOverride.overrideNote.trim())

/** A declared haemorrhagic fever is critical on every screen. The engine's own list of them is shorter. */
export const withDeclaredRisk = (
  result: EnhancedScoreResult,
  declared: readonly string[],
): EnhancedScoreResult =>
  declared.some(isVhfFamily)
    ? { ...result, ihr_risk: { ...result.ihr_risk, risk_level: 'CRITICAL' } }
    : result

/** The risk of the case is that of the result that is shown. */
export function followRisk({ currentResult, disposition }: CaseFormState): void {
  const risk = currentResult?.ihr_risk?.risk_level
  if (risk) disposition.risk_level = risk
}

const rowOf = (
  state: CaseFormState,
  fields: Omit<CaseSuspectedDisease, 'client_uuid' | 'secondary_screening_id' | 'sync_status'>,
) => ({
  client_uuid: newUuid(),
  secondary_screening_id: state.caseUuid ?? '',
  ...fields,
  sync_status: 'UNSYNCED' as const,
})

/** The engine's ranking as rows of the case. */
export const rankedDiseases = (state: CaseFormState, candidates: readonly DiagnosisCandidate[]) =>
  candidates.map((candidate, index) =>
    rowOf(state, {
      disease_code: candidate.disease_id,
      display_name: candidate.name || lookupDiseaseName(candidate.disease_id),
      rank_order: index + 1,
      confidence: candidate.probability_like_percent ?? null,
      confidence_band: candidate.confidence_band ?? null,
      final_score: candidate.final_score ?? null,
      ihr_category: candidate.ihr_category ?? null,
      reasoning: candidate.matched_hallmarks?.slice(0, 3).join(', ') || null,
    }),
  )

/** The engine's first three, once the officer's declarations are gone. */
export const restoredDiseases = (state: CaseFormState, { top_diagnoses }: EnhancedScoreResult) =>
  rankedDiseases(state, top_diagnoses.slice(0, 3)).map(
    ({ confidence_band: _band, final_score: _score, ihr_category: _category, ...row }) => row,
  )

/** The officer's declarations as rows of the case, with the engine's figures where it ranked them too. */
export const declaredDiseases = (state: CaseFormState, candidates: readonly DiagnosisCandidate[]) =>
  state.officerOverride.addedDiseases.slice(0, 3).map((id, index) => {
    const ranked = candidates.find(({ disease_id }) => disease_id === id)
    return rowOf(state, {
      disease_code: id,
      display_name: lookupDiseaseName(id),
      rank_order: index + 1,
      confidence: ranked?.probability_like_percent ?? null,
      confidence_band: ranked?.confidence_band ?? 'OFFICER',
      final_score: ranked?.final_score ?? null,
      ihr_category: ranked?.ihr_category ?? null,
      reasoning: 'OFFICER_CLINICAL_OVERRIDE',
    })
  })

/** A dispositioned case names three diseases, whatever was found. */
export function threeSuspected(state: CaseFormState): CaseSuspectedDisease[] {
  const rows = state.suspectedDiseases.slice(0, 3)
  while (rows.length < 3)
    rows.push(
      rowOf(state, {
        disease_code: 'no_specific_suspicion',
        rank_order: rows.length + 1,
        confidence: null,
        reasoning: 'Auto-padded — engine + officer override produced fewer than 3 hypotheses.',
      }),
    )
  return rows.map((row, index) => ({ ...row, rank_order: index + 1 }))
}

/** "Suspected" and the first three names that the engine gave. */
export function suspicion(result: EnhancedScoreResult | null): string {
  const candidates = result?.top_diagnoses.slice(0, 3) ?? []
  const names = candidates.flatMap(({ disease_id: id }) => (id ? [displayDiseaseName(id)] : []))
  return names.length ? `Suspected ${names.join(' / ')}` : 'Suspected illness — under review'
}

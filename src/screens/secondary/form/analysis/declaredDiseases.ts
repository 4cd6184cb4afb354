import { computed } from 'vue'
import { displayDiseaseName } from '@/intelligence/diseaseNames'
import { DISEASES } from '@/intelligence/diseases'
import type { OfficerOverrideEligibility, ScoredDisease } from '@/intelligence/engine/engineTypes'
import { EXPOSURES } from '@/intelligence/exposures/exposureCatalogue'
import { collectEngineInputs } from '@/records/engineInputs'
import type { CaseFormState } from '../caseFormState'
import { analysisSources } from './analysisRules'

/** A disease that the officer can declare. */
export type DeclarableDisease = ScoredDisease & { displayName: string; who_category?: string }

const MOST_DECLARED = 3
const LIMIT_MESSAGE =
  'Officer override is limited to three suspected diseases. Remove a current selection to declare a different disease.'

const TIERS = [
  'tier_1_ihr_critical',
  'tier_2_ihr_annex2',
  'tier_2_ihr_equivalent',
  'tier_3_who_notifiable',
  'tier_4_syndromic',
]
const tierRank = ({ priority_tier }: DeclarableDisease): number => {
  const rank = TIERS.indexOf(priority_tier)
  return rank < 0 ? 9 : rank
}

/** The gravest first, as an officer would look for them. */
const ALL_DISEASES: readonly DeclarableDisease[] = DISEASES.diseases
  .map((disease) => ({ ...disease, displayName: displayDiseaseName(disease.id) }))
  .sort((one, other) => tierRank(one) - tierRank(other) || one.displayName.localeCompare(other.displayName))

export function createOfficerOverride(state: CaseFormState, rerunAnalysisWithOfficerDiseases: () => void) {
  let clearing: ReturnType<typeof setTimeout> | undefined

  function say(message: string, forMs: number): void {
    clearTimeout(clearing)
    state.overrideMessage = message
    clearing = setTimeout(() => (state.overrideMessage = ''), forMs)
  }

  const declarableDiseases = computed(() => {
    const sought = state.diseaseSearch.trim().toLowerCase()
    return ALL_DISEASES.filter(
      ({ id, displayName, who_category, priority_tier }) =>
        !state.officerOverride.addedDiseases.includes(id) &&
        (!sought ||
          [displayName, id, who_category, priority_tier].some((text) =>
            text?.toLowerCase().includes(sought),
          )),
    )
  })

  function checkOverrideEligibility(id: string): OfficerOverrideEligibility {
    const { present, exposures, vitals } = collectEngineInputs(analysisSources(state))
    return DISEASES.engine.getOfficerOverrideEligibility(
      id,
      present,
      EXPOSURES.mapToEngineCodes(exposures),
      vitals,
    )
  }

  function declareOfficerDisease(disease: { id?: string } | null): void {
    if (!disease?.id) return
    const { addedDiseases } = state.officerOverride
    if (addedDiseases.length >= MOST_DECLARED) return say(LIMIT_MESSAGE, 4000)
    const { selectable, reason } = checkOverrideEligibility(disease.id)
    if (!selectable) return say(reason, 7000)
    if (!addedDiseases.includes(disease.id)) {
      addedDiseases.push(disease.id)
      rerunAnalysisWithOfficerDiseases()
    }
    state.diseaseSearch = ''
  }

  function removeOfficerDisease(position: number): void {
    state.officerOverride.addedDiseases.splice(position, 1)
    rerunAnalysisWithOfficerDiseases()
  }

  return { declarableDiseases, checkOverrideEligibility, declareOfficerDisease, removeOfficerDisease }
}

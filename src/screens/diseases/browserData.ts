import { codeText } from '@/core/text'
import { DISEASES } from '@/intelligence/diseases'
import type { ScoredDisease } from '@/intelligence/engine/engineTypes'
import type { ExposureQuestion } from '@/intelligence/exposures/exposureTypes'
import type { DiseaseRecord, TriageOverride } from '@/intelligence/knowledge/knowledgeTypes'

/** A disease or a public-health event, which lacks most of a disease's fields. */
export type DiseaseEntry = Pick<ScoredDisease, keyof ScoredDisease> &
  Partial<Omit<DiseaseRecord, keyof ScoredDisease>>

export type ExposureEntry = Pick<
  ExposureQuestion,
  'code' | 'label' | 'risk_level' | 'engine_codes' | 'priority_diseases'
> &
  Partial<ExposureQuestion>

export const diseaseList: readonly DiseaseEntry[] = DISEASES.diseases

/** A rule for whole tiers works on the ranking, not on what the officer saw. */
export const overrideRuleList: readonly TriageOverride[] = DISEASES.engine.triage_overrides.filter(
  (rule) => !rule.applies_to_tiers,
)

/** Without a questionnaire the engine's own exposure codes stand in for its questions. */
export const exposureEntries = (
  questions: readonly ExposureQuestion[] | undefined,
): readonly ExposureEntry[] =>
  questions ??
  DISEASES.exposure_catalog.map(({ id, label }) => ({
    code: id,
    label,
    risk_level: 'MODERATE',
    engine_codes: [],
    priority_diseases: [],
  }))

const labelsOf = (rows: readonly { id: string; label: string }[]) =>
  new Map(rows.map(({ id, label }) => [id, label]))

const symptomLabels = labelsOf(DISEASES.symptom_catalog)
const exposureLabels = labelsOf(DISEASES.exposure_catalog)
const diseaseNames = new Map(diseaseList.map(({ id, name }) => [id, name]))

const wordsOf = (code: string) => codeText(code) || '?'

export const catalogSymptomLabel = (id: string): string => symptomLabels.get(id) ?? wordsOf(id)
export const catalogExposureLabel = (code: string): string => exposureLabels.get(code) ?? wordsOf(code)
export const browserDiseaseName = (id: string): string => diseaseNames.get(id) ?? wordsOf(id)

/** For a rule's mixed list of symptoms and exposures. */
export const catalogSignLabel = (code: string): string =>
  symptomLabels.get(code) ?? catalogExposureLabel(code)

export const boostFor = (rule: TriageOverride, diseaseId: string): number => {
  const boosts = rule.effect.boost_diseases ?? {}
  return Object.hasOwn(boosts, diseaseId) ? boosts[diseaseId]! : 0
}

export const overrideRulesFor = (diseaseId: string): TriageOverride[] =>
  overrideRuleList.filter((rule) => boostFor(rule, diseaseId) !== 0)

/** "override_vhf_red_flag" is the rule "vhf red flag". */
export const ruleName = (rule: TriageOverride): string => codeText(rule.rule_id.replace('override_', ''))

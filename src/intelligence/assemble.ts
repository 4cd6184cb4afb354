/*
 * Builds one object out of plain knowledge data: records merged with their countries and case
 * definitions, lookups over them, and the layered scoring. Engine and report helpers that need the
 * finished object get it through closures here. Scoring is a chain of wrappers around the base
 * matcher, and the enhanced result has a chain of its own. The object is made first and the chains
 * after it, which works because its members read them only when called.
 */
import { createBaseMatcher } from './engine/baseMatcher'
import { withCalibration } from './engine/calibration'
import { CALIBRATION } from './engine/calibrationConstants'
import { caseDefinitionOf, classifyThreshold } from './engine/caseDefinitions'
import { validateClinicalData } from './engine/clinicalValidation'
import { withCurrentMatchCheck } from './engine/currentMatch'
import { createEnhancedResult } from './engine/enhancedResult'
import { withGuardRails } from './engine/guardRails'
import { computeIHRRiskLevel, createEscalationRules } from './engine/ihrRisk'
import { getNonCaseVerdict } from './engine/nonCase'
import { buildOfficerOverrideExplanation, getOfficerOverrideEligibility } from './engine/officerOverride'
import { diseasesEndemicIn } from './engine/outbreakContext'
import { AHF_DISEASES } from './engine/sets'
import { deriveWHOSyndrome } from './engine/syndrome'
import { withSyndromeBonus } from './engine/syndromeBonus'
import { ENGINE_TO_WHO_SYNDROME, SYNDROME_RULES } from './engine/syndromeRules'
import type { ScoredDisease } from './engine/engineTypes'
import type { Diseases } from './types'
import type { KnowledgeData } from './knowledge/knowledgeTypes'
import { generateClinicalReport } from './reports/clinicalReport/generateClinicalReport'
import { buildClinicalReport } from './reports/intelligenceReport/buildClinicalReport'

/**
 * A disease without listed countries gets an empty list, and repeated countries are merged. The
 * case definition key is left out altogether when there is none, rather than set to undefined.
 */
const enriched = (
  record: ScoredDisease,
  { endemicCountries, caseDefinitions }: KnowledgeData,
): ScoredDisease => ({
  ...record,
  endemic_countries: [...new Set(endemicCountries[record.id])],
  ...(caseDefinitions[record.id] && { who_case_definition: caseDefinitions[record.id] }),
})

/**
 * The knowledge base with every operation over it. Operations call one another through the object, so
 * each inner layer reaches the whole scoring and not only the layers that were there before it.
 */
export function assembleDiseases(knowledge: KnowledgeData): Diseases {
  // The two tables are taken out of the spread since their content now sits on the records; `data`
  // carries the rest.
  const { endemicCountries: _countries, caseDefinitions: _definitions, ...data } = knowledge
  const records = knowledge.diseases.map((record) => enriched(record, knowledge))
  const pheicDiseases = records
    .filter((record) => record.idsr_category === 'pheic' && record.category !== 'event')
    .map((record) => record.id)
  const escalationRules = createEscalationRules(pheicDiseases)

  // Current records win over legacy ones of the same id. Legacy is searched unless `includeLegacy`
  // is exactly false, so leaving the options out includes it; an unknown id gives null.
  const getDiseaseById: Diseases['getDiseaseById'] = (id, options) =>
    records.find((record) => record.id === id) ??
    (options?.includeLegacy === false
      ? null
      : (knowledge.legacy_diseases.find((record) => record.id === id) ?? null))
  const getWHOCaseDefinition: Diseases['getWHOCaseDefinition'] = (id) => caseDefinitionOf(getDiseaseById(id))

  const diseases: Diseases = {
    ...data,
    diseases: records,
    engine: {
      ...knowledge.engine,
      formula: { ...knowledge.engine.formula, calibration: CALIBRATION },
      getOfficerOverrideEligibility: (id, present, exposures) =>
        getOfficerOverrideEligibility(diseases, id, present, exposures),
      buildOfficerOverrideExplanation: (id, present, exposures) =>
        buildOfficerOverrideExplanation(diseases, id, present, exposures),
    },
    getDiseaseById,
    buildOutbreakContext: (visited) => diseasesEndemicIn(records, visited),
    deriveWHOSyndrome,
    deriveIDSRSyndrome: deriveWHOSyndrome,
    getNonCaseVerdict,
    validateClinicalData,
    computeIHRRiskLevel: (...args) => computeIHRRiskLevel(escalationRules, ...args),
    getWHOCaseDefinition,
    getIDSRCaseDefinition: getWHOCaseDefinition,
    // A legacy record can come back here too, hence the thresholds are read as possibly absent.
    evaluateIDSRThresholds(id) {
      const record = getDiseaseById(id)
      if (!record) return null
      const { alert_threshold, epidemic_threshold } = record as Partial<ScoredDisease>
      return { alert: classifyThreshold(alert_threshold), epidemic: classifyThreshold(epidemic_threshold) }
    },
    syndrome_rules: SYNDROME_RULES,
    ihr_escalation_rules: escalationRules,
    engine_to_who_syndrome: ENGINE_TO_WHO_SYNDROME,
    engine_to_idsr_syndrome: ENGINE_TO_WHO_SYNDROME,
    IDSR_PHEIC_DISEASES: pheicDiseases,
    IDSR_AHF_DISEASES: AHF_DISEASES,
    buildClinicalReport: (result, context) => buildClinicalReport(diseases, result, context),
    generateClinicalReport: (result, context) => generateClinicalReport(diseases, result, context),
    // The arrow puts off reading the constant below: naming it directly here would throw, as it
    // has no value yet.
    scoreDiseases: (...args) => scoreDiseases(...args),
    getEnhancedScoreResult: (...args) => getEnhancedScoreResult(...args),
  }
  // Calls run from the outside in and results from the inside out: calibration sees a breakdown
  // that already holds the syndrome bonus, which it may partly take back.
  const scoreDiseases = withCalibration(diseases, withSyndromeBonus(diseases, createBaseMatcher(diseases)))
  const getEnhancedScoreResult = withGuardRails(
    diseases,
    withCurrentMatchCheck(diseases, createEnhancedResult(diseases)),
  )
  return diseases
}

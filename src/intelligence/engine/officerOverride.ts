/*
 * Judges whether the recorded evidence lets an officer declare a disease, and builds the score,
 * explanation and candidate for a declared one. Eligibility and explanation read the same weights
 * through scoringOf, but they are separate steps: the explanation doesn't ask whether the disease
 * was selectable, so a caller that cares must check first. declaredCandidate then takes the
 * explanation's figures as they are and lays them over the ranked candidate or over one built from
 * the record.
 */
import { clampScore, findScoredDisease, hasAny, listOf, NO_POINTS, pointsFor } from './lib'
import { BLEED_GATED_DISEASES, DECLARATION_BLEEDING_SIGNS } from './sets'
import type { Points } from '../knowledge/knowledgeTypes'
import type {
  ConfidenceBand,
  DiagnosisCandidate,
  DiseaseEngine,
  OfficerOverrideEligibility,
  OfficerOverrideExplanation,
  RequiredEvidence,
  ScoredDisease,
} from './engineTypes'

/** Whether the recorded evidence supports a disease that the officer declares, and the score it then gets. */

const STRONG_WEIGHT = 14
/**
 * Weights that count are positive, so with this boost an explanation never scores below 30, where
 * the band 'low' begins.
 */
const OVERRIDE_BOOST = 30

/**
 * Records of another category get no weights and no one-of list. They pass that gate but can't
 * show a strong signal, so they are refused there at the latest.
 */
const scoringOf = (
  record: ScoredDisease,
): { symptoms: Points; exposures: Points; oneOf: readonly string[] } =>
  record.category === 'disease'
    ? {
        symptoms: record.symptom_weights,
        exposures: record.exposure_weights,
        oneOf: record.gates.required_any,
      }
    : { symptoms: {}, exposures: {}, oneOf: [] }

const refused = (reason: string, evidence: RequiredEvidence): OfficerOverrideEligibility => ({
  selectable: false,
  reason,
  required_evidence: evidence,
})

/**
 * Takes the first ones in the order of the weight table, not the heaviest: of 14, 20 and 30 with a
 * count of 2 it keeps 14 and 20.
 */
const strongIds = (points: Points, count: number): string[] =>
  Object.keys(points)
    .filter((id) => points[id]! >= STRONG_WEIGHT)
    .slice(0, count)

/** A haemorrhagic fever can't be declared for a traveller who doesn't bleed. */
export const lacksBleeding = (id: string, present: readonly string[]): boolean =>
  BLEED_GATED_DISEASES.has(id) && !hasAny(present, DECLARATION_BLEEDING_SIGNS)

/**
 * The first gate that fails ends the check, so the reason names one obstacle at a time. The
 * bleeding gate stands before the disease's own one-of list, so that an exposure on that list
 * can't make up for a missing bleeding sign.
 */
export function getOfficerOverrideEligibility(
  diseases: DiseaseEngine,
  id: string,
  presentIds: readonly string[],
  exposureCodes?: readonly string[],
): OfficerOverrideEligibility {
  const record = findScoredDisease(diseases, id)
  if (!record) return refused(`Unknown disease ID: ${id}.`, { symptoms: [], exposures: [] })
  const present = listOf(presentIds)
  const exposures = listOf(exposureCodes)
  if (lacksBleeding(id, present))
    return refused(
      `${record.name} is a haemorrhagic-fever disease and cannot be declared without a recorded bleeding sign. Per WHO IHR + executive policy 2026-05-05, the bleed-gate is unconditional — exposure history, fever, or clinical suspicion alone do not satisfy it. Re-record any haemorrhagic sign (frank bleeding, bloody diarrhoea, petechial rash, etc.) on Step 2 before re-attempting.`,
      { symptoms: [...DECLARATION_BLEEDING_SIGNS], exposures: [] },
    )
  const scoring = scoringOf(record)
  // The one-of list may mix symptoms and exposures, hence the pooled search. An empty list asks
  // for nothing.
  if (scoring.oneOf.length > 0 && !hasAny([...present, ...exposures], scoring.oneOf)) {
    // An id counts as a symptom when the disease weighs it as one. If none does, the whole list is
    // shown under symptoms, so that the officer isn't left with an empty one.
    const symptoms = scoring.oneOf.filter((one) => Object.hasOwn(scoring.symptoms, one))
    return refused(
      `${record.name} requires at least one of: ${scoring.oneOf.join(', ')}. None of these are recorded for this traveller — the declaration is not supported by the entered evidence.`,
      {
        symptoms: symptoms.length > 0 ? symptoms : [...scoring.oneOf],
        exposures: scoring.oneOf.filter((one) => Object.hasOwn(scoring.exposures, one)),
      },
    )
  }
  // One id must reach the limit by itself: weights aren't added up, so two symptoms of 10 fail
  // where a single 14 passes.
  const hasStrongSignal =
    present.some((one) => pointsFor(scoring.symptoms, one) >= STRONG_WEIGHT) ||
    exposures.some((one) => pointsFor(scoring.exposures, one) >= STRONG_WEIGHT)
  if (!hasStrongSignal) {
    const evidence = {
      symptoms: strongIds(scoring.symptoms, 6),
      exposures: strongIds(scoring.exposures, 4),
    }
    // The evidence can hold 6 + 4 = 10 ids but the sentence names 8, so the last two exposures may
    // appear in the lists only.
    const expected = [...evidence.symptoms, ...evidence.exposures].slice(0, 8).join(', ')
    // With no strong ids the && hands on the empty string, and the reason ends without a hint.
    const hint = expected && ` Expected at least one of: ${expected}.`
    return refused(`${record.name} has no high-weight signal recorded for this traveller.${hint}`, evidence)
  }
  return { selectable: true, reason: '', required_evidence: null }
}

/** Coarser than the engine's own bands. */
function officerBand(score: number): ConfidenceBand {
  // The engine's scale differs: scoring.test.ts expects 'very_high' for 74 and 'moderate' for 42,
  // which are 'high' and 'low' here.
  if (score >= 70) return 'high'
  if (score >= 50) return 'moderate'
  return score >= 30 ? 'low' : 'minimal'
}

interface Factor {
  id: string
  weight: number
}

/**
 * Ids without a positive weight drop out, so they neither lower the sum nor show up in the
 * explanation. An id given twice counts twice; the lists are expected to hold each one once.
 */
const factorsOf = (ids: readonly string[], points: Points): Factor[] =>
  ids
    .map((id) => ({ id, weight: pointsFor(points, id) }))
    .filter(({ weight }) => weight > 0)
    .sort((a, b) => b.weight - a.weight)

const totalOf = (factors: readonly Factor[]): number => factors.reduce((sum, { weight }) => sum + weight, 0)

const factorText = (what: 'symptoms' | 'exposures', factors: readonly Factor[]): string =>
  factors.length === 0
    ? `No recorded ${what} carry weight in this disease's catalog (0 pts).`
    : `${what === 'symptoms' ? 'Symptoms' : 'Exposures'} scoring for this disease (${totalOf(factors)} pts total): ${factors
        .map(({ id, weight }) => `${id} +${weight}`)
        .join(', ')}.`

export function buildOfficerOverrideExplanation(
  diseases: DiseaseEngine,
  id: string,
  present: readonly string[],
  exposures?: readonly string[],
): OfficerOverrideExplanation | null {
  const record = findScoredDisease(diseases, id)
  if (!record) return null
  const scoring = scoringOf(record)
  const symptomFactors = factorsOf(listOf(present), scoring.symptoms)
  const exposureFactors = factorsOf(listOf(exposures), scoring.exposures)
  // The parts below keep their full sums even when the total is cut: 60 + 20 + 30 = 110 is
  // reported as 100. Symptoms of 20 alone give 50, just enough for 'moderate'.
  const score = clampScore(totalOf(symptomFactors) + totalOf(exposureFactors) + OVERRIDE_BOOST)
  const band = officerBand(score)
  return {
    disease_id: id,
    disease_name: record.name,
    symptom_factors: symptomFactors.map((factor) => ({ symptom: factor.id, weight: factor.weight })),
    exposure_factors: exposureFactors.map((factor) => ({ exposure: factor.id, weight: factor.weight })),
    base_symptom_score: totalOf(symptomFactors),
    base_exposure_score: totalOf(exposureFactors),
    override_boost: OVERRIDE_BOOST,
    final_score: score,
    confidence_band: band,
    rationale: [
      `Officer-declared suspicion: ${record.name}.`,
      factorText('symptoms', symptomFactors),
      factorText('exposures', exposureFactors),
      `Officer-override boost: +${OVERRIDE_BOOST} pts.`,
      `Final score: ${score}/100 (band: ${band}).`,
    ],
  }
}

/** The declared disease as a candidate, on the basis of its ranked one when there is any. */
export function declaredCandidate(
  record: ScoredDisease,
  ranked: DiagnosisCandidate | undefined,
  explanation: OfficerOverrideExplanation,
  present: readonly string[],
  exposures: readonly string[],
): DiagnosisCandidate {
  const disease = record.category === 'disease' ? record : undefined
  // A ranked candidate keeps its own hallmarks, tests and share. Without one, each symptom that
  // earned points stands in as a hallmark, and the share starts at 0. The lists are copied, so
  // changing the candidate's lists leaves the record's alone.
  const basis = ranked ?? {
    disease_id: record.id,
    name: record.name,
    priority_tier: record.priority_tier,
    ihr_category: disease?.who_category ?? null,
    severity: record.severity,
    cfr_pct: disease?.case_fatality_rate_pct ?? null,
    alert_level: record.alert_level_if_top_ranked,
    matched_hallmarks: explanation.symptom_factors.map(({ symptom }) => symptom),
    matched_symptoms: [...present],
    matched_exposures: [...exposures],
    key_distinguishers: [...(disease?.key_distinguishers ?? [])],
    recommended_tests: [...(disease?.recommended_tests ?? [])],
    immediate_actions: [...record.immediate_actions],
    differential_diseases: [],
    probability_like_percent: 0,
  }
  // The order of the spreads matters: the declared figures must replace those of the basis.
  // NO_POINTS first clears the whole breakdown, otherwise gate or outbreak points of the ranked
  // candidate would stand beside a score they have no part in.
  return {
    ...basis,
    final_score: explanation.final_score,
    raw_score: explanation.final_score,
    confidence_band: explanation.confidence_band,
    score_breakdown: {
      ...NO_POINTS,
      symptom_score: explanation.base_symptom_score,
      exposure_score: explanation.base_exposure_score,
      override_boost: explanation.override_boost,
    },
    _officer_forced: true,
    officer_explanation: explanation,
  }
}

/*
 * Works out how grave a scored traveller's case is, how far up the report goes and whether an
 * alert is required. The escalation rules are plain data: each pairs a test on candidates, vitals
 * and flags with a fixed risk, routing and reasoning. computeIHRRiskLevel runs all of them, takes
 * the highest risk and the highest routing separately, and turns to the top score only when none
 * applied. Candidates have to arrive ranked best first, because some rules and the score fallback
 * look only at the front of the list.
 */
import { AHF_DISEASES, HYPOXIA_ALERT_DISEASES } from './sets'
import type {
  DiagnosisCandidate,
  EngineVitals,
  IhrEscalationRule,
  IhrRisk,
  RiskLevel,
  RoutingLevel,
  ScoreResult,
} from './engineTypes'

/**
 * Both ladders climb from least to most urgent, and a level's position is its rank, so a new level
 * must go in at its proper step.
 */
const RISKS: readonly RiskLevel[] = ['LOW', 'MEDIUM', 'HIGH', 'CRITICAL']
const ROUTES: readonly RoutingLevel[] = ['DISTRICT', 'PHEOC', 'NATIONAL']

export const riskRank = (level: RiskLevel): number => RISKS.indexOf(level)

/**
 * The 0 covers an empty list, which yields the lowest step, and levels that the ladder doesn't
 * know (-1). Given MEDIUM and HIGH it takes max(0, 1, 2) = 2, thus HIGH.
 */
const highest = <T>(ladder: readonly T[], levels: readonly T[]): T =>
  ladder[Math.max(0, ...levels.map((level) => ladder.indexOf(level)))]!

/**
 * A vital that wasn't recorded meets no limit. Without the null check, null would compare as 0 and
 * count as a dangerously low value.
 */
const isBelow = (value: number | null | undefined, limit: number): boolean => value != null && value < limit
const isAbove = (value: number | null | undefined, limit: number): boolean => value != null && value > limit
const reaches = (value: number | null | undefined, limit: number): boolean => value != null && value >= limit

const isAhf = (candidate: DiagnosisCandidate): boolean => AHF_DISEASES.includes(candidate.disease_id)

export const createEscalationRules = (pheicDiseases: readonly string[]): readonly IhrEscalationRule[] => [
  {
    id: 'IDSR_PHEIC_TOP3',
    description: 'IDSR PHEIC disease in top 3 with score ≥ 20 AND exposure evidence — OR isolated score ≥ 60',
    // The floor of 20 holds in both cases: 45 applies only with a matched exposure, 60 without
    // one, 19 not at all.
    applies: (candidates) =>
      candidates
        .slice(0, 3)
        .some(
          ({ disease_id, final_score, matched_exposures }) =>
            pheicDiseases.includes(disease_id) &&
            final_score >= 20 &&
            (final_score >= 60 || matched_exposures.length > 0),
        ),
    risk_level: 'CRITICAL',
    routing: 'NATIONAL',
    reasoning: 'IDSR / IHR 2005 PHEIC disease — immediate national notification.',
  },
  {
    id: 'IDSR_AHF_HIGH',
    description: 'Any AHF (Ebola/Marburg/Lassa/CCHF) in top 2 with score ≥ 35',
    // A candidate that passes here passes the next rule as well: a score of 42 lists both ids and
    // both reasonings, while the higher risk and routing win.
    applies: (candidates) => candidates.slice(0, 2).some((one) => isAhf(one) && one.final_score >= 35),
    risk_level: 'CRITICAL',
    routing: 'NATIONAL',
    reasoning: 'High-confidence Acute Haemorrhagic Fever — IDSR Annex 1A immediate notification pathway.',
  },
  {
    id: 'IDSR_AHF_POSSIBLE',
    description: 'Any AHF in top 5 with score ≥ 20',
    applies: (candidates) => candidates.some((one) => isAhf(one) && one.final_score >= 20),
    risk_level: 'HIGH',
    routing: 'PHEOC',
    reasoning: 'Possible AHF — IDSR precautionary isolation pending laboratory confirmation.',
  },
  {
    id: 'IDSR_SARI_HYPOXIA',
    description: 'SARI / influenza pathway with SpO2 < 90 %',
    // The disease may stand anywhere in the list with any score, but there must be a reading, and
    // exactly 90 doesn't count.
    applies: (candidates, vitals) =>
      isBelow(vitals.oxygen_saturation, 90) &&
      candidates.some((one) => HYPOXIA_ALERT_DISEASES.has(one.disease_id)),
    risk_level: 'CRITICAL',
    routing: 'PHEOC',
    reasoning: 'SARI with severe hypoxia — IDSR PHEIC respiratory pathway.',
  },
  {
    id: 'IDSR_HEMORRHAGE_EMERGENCY',
    description: 'Hemorrhage protocol activated by VHF triage override',
    applies: (_candidates, _vitals, flags) =>
      flags.includes('VHF_PROTOCOL_ACTIVATED') && flags.includes('NEEDS_IMMEDIATE_ISOLATION'),
    risk_level: 'CRITICAL',
    routing: 'NATIONAL',
    reasoning: 'AHF protocol activated — IDSR immediate notification.',
  },
  {
    id: 'IDSR_BIOTERRORISM',
    description: 'Smallpox or anthrax cluster pattern',
    applies: (_candidates, _vitals, flags) =>
      flags.includes('BIOTERRORISM_PROTOCOL_ACTIVATED') || flags.includes('BIOTERRORISM_ASSESSMENT_REQUIRED'),
    risk_level: 'CRITICAL',
    routing: 'NATIONAL',
    reasoning: 'Bioterrorism indicator — national security protocols apply.',
  },
  {
    id: 'IDSR_AFP_POLIO',
    description: 'Acute flaccid paralysis — polio exclusion mandatory',
    applies: (_candidates, _vitals, flags) => flags.includes('AFP_SURVEILLANCE_ACTIVATED'),
    risk_level: 'HIGH',
    routing: 'PHEOC',
    reasoning: 'AFP detected — IDSR/IHR mandatory polio exclusion. Stool sample x2 required.',
  },
  {
    id: 'CRITICAL_VITALS',
    description: 'Life-threatening vitals regardless of diagnosis',
    // One limit is enough. The edges differ: a pulse of 150 or a saturation of 88 doesn't count, a
    // respiratory rate of 30 or 40.5 °C does.
    applies: (_candidates, vitals) =>
      isBelow(vitals.oxygen_saturation, 88) ||
      isBelow(vitals.pulse_rate, 40) ||
      isAbove(vitals.pulse_rate, 150) ||
      reaches(vitals.respiratory_rate, 30) ||
      reaches(vitals.temperature_c, 40.5) ||
      isBelow(vitals.bp_systolic, 80),
    risk_level: 'HIGH',
    routing: 'DISTRICT',
    reasoning: 'Critical vital signs — immediate medical management required regardless of diagnosis.',
  },
  {
    id: 'IDSR_CLUSTER_EVENT',
    description: 'Cluster of deaths or unusual event flagged',
    applies: (candidates) =>
      candidates.some(
        ({ disease_id, final_score }) =>
          ['cluster_of_deaths', 'public_health_event_unknown'].includes(disease_id) && final_score >= 40,
      ),
    risk_level: 'CRITICAL',
    routing: 'NATIONAL',
    reasoning: 'IDSR Table 1 cluster / unusual event — national notification required.',
  },
]

/**
 * The score alone never leads to CRITICAL: even 90 gives HIGH.
 */
function riskOfScore(score: number): { level: RiskLevel; reasoning: string } {
  if (score >= 55) return { level: 'HIGH', reasoning: 'Top disease score ≥55 — high clinical probability.' }
  if (score >= 35) return { level: 'MEDIUM', reasoning: 'Top disease score ≥35 — moderate probability.' }
  return { level: 'LOW', reasoning: 'Low-probability diagnosis — no WHO alert criteria triggered.' }
}

/** Every rule that applies raises the risk and the routing; without any the top score decides. */
export function computeIHRRiskLevel(
  rules: readonly IhrEscalationRule[],
  result: Partial<ScoreResult>,
  vitals: EngineVitals = {},
  flags: readonly string[] = result.global_flags ?? [],
): IhrRisk {
  const fired = rules.filter((rule) => rule.applies(result.top_diagnoses ?? [], vitals, flags))
  const reasoning = fired.map((rule) => rule.reasoning)
  let risk = highest(
    RISKS,
    fired.map((rule) => rule.risk_level),
  )
  // An empty list still gets a reasoning, as a score of 0 and so LOW. Without any list the risk
  // stays at the lowest step and the general sentence below is used.
  if (fired.length === 0 && result.top_diagnoses) {
    const byScore = riskOfScore(result.top_diagnoses[0]?.final_score ?? 0)
    risk = byScore.level
    reasoning.push(byScore.reasoning)
  }
  const notify =
    flags.includes('NEEDS_IHR_NOTIFICATION') || flags.includes('NEEDS_PUBLIC_HEALTH_NOTIFICATION')
  // Routing comes from the rules alone, so a risk taken from the score goes to DISTRICT, however
  // high the score.
  return {
    risk_level: risk,
    routing_level: highest(
      ROUTES,
      fired.map((rule) => rule.routing),
    ),
    ihr_alert_required: notify || riskRank(risk) >= riskRank('HIGH'),
    ihr_tier: null,
    triggered_rules: fired.map((rule) => rule.id),
    reasoning: reasoning.length > 0 ? reasoning : ['Risk assessed from clinical probability scores.'],
  }
}

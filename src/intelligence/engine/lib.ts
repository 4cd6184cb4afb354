import type { ConfidenceBand as BandRow, Points } from '../knowledge/knowledgeTypes'
import { AHF_DISEASES } from './sets'
import type {
  ConfidenceBand,
  DeclaredSuspicion,
  DiagnosisCandidate,
  DiseaseEngine,
  EngineVitals,
  MatchOptions,
  ScoredDisease,
  ScoreOptions,
  VisitedCountry,
} from './engineTypes'

type Ids = readonly string[]

export const listOf = <T>(value: readonly T[] | null | undefined): readonly T[] =>
  Array.isArray(value) ? value : []

export function hasAny(ids: Iterable<string>, wanted: Ids | ReadonlySet<string>): boolean {
  const isWanted = (id: string) => ('has' in wanted ? wanted.has(id) : wanted.includes(id))
  for (const id of ids) if (isWanted(id)) return true
  return false
}

/** Codes come from stored and received rows: "constructor" must not find the object's own. */
export const pointsFor = (points: Points | undefined, id: string): number =>
  points && Object.hasOwn(points, id) ? points[id]! : 0

export const findScoredDisease = (
  diseases: DiseaseEngine,
  id: string | undefined,
): ScoredDisease | undefined => diseases.diseases.find((record) => record.id === id)

const TIERS = [
  'tier_1_ihr_critical',
  'tier_2_ihr_annex2',
  'tier_2_ihr_equivalent',
  'tier_3_who_notifiable',
  'tier_4_syndromic',
]

/** 0 is the most urgent; an unknown tier comes last. */
function tierRank(tier: string): number {
  const rank = TIERS.indexOf(tier)
  return rank === -1 ? 9 : rank
}

export const compareScoreAndTier = (a: DiagnosisCandidate, b: DiagnosisCandidate): number =>
  b.final_score - a.final_score || tierRank(a.priority_tier) - tierRank(b.priority_tier)

/** Sorting is stable: what these keys leave equal keeps the order of the knowledge base. */
export const compareCandidates = (a: DiagnosisCandidate, b: DiagnosisCandidate): number =>
  compareScoreAndTier(a, b) || b.matched_hallmarks.length - a.matched_hallmarks.length

const HIGHEST_SHARE = 57

export const sumOfScores = (candidates: readonly DiagnosisCandidate[]): number =>
  candidates.reduce((sum, candidate) => sum + candidate.final_score, 0)

/** Writes each candidate's share of the scores, by default of those listed. */
export function assignShares(
  candidates: readonly DiagnosisCandidate[],
  total = sumOfScores(candidates),
): void {
  for (const candidate of candidates) {
    const share = total > 0 ? (100 * candidate.final_score) / total : 0
    candidate.probability_like_percent = Math.round(Math.min(share, HIGHEST_SHARE) * 10) / 10
  }
}

export const bandForScore = (bands: readonly BandRow[], score: number): ConfidenceBand =>
  (bands.find((row) => score >= row.min_score) ?? bands.at(-1)!).band

export const clampScore = (score: number, lowest = 0, highest = 100): number =>
  Math.min(highest, Math.max(lowest, Math.round(score)))

/** The score of a candidate that the knowledge base did not score. */
export const NO_POINTS = Object.freeze({
  gate_score: 0,
  symptom_score: 0,
  exposure_score: 0,
  syndrome_bonus: 0,
  outbreak_bonus: 0,
  vaccination_modifier: 0,
  onset_modifier: 0,
  absent_hallmark_penalty: 0,
  contradiction_penalty: 0,
  override_boost: 0,
})

/** An id marked both present and absent says nothing: it is taken out of both lists. */
export function dropConflicts(
  present: Ids | null | undefined,
  absent: Ids | null | undefined,
): { present: string[]; absent: string[]; conflicts: string[] } {
  const ruledOut = new Set(listOf(absent))
  const conflicts = new Set(listOf(present).filter((id) => ruledOut.has(id)))
  return {
    present: listOf(present).filter((id) => !conflicts.has(id)),
    absent: listOf(absent).filter((id) => !conflicts.has(id)),
    conflicts: [...conflicts],
  }
}

/** Later sources win: the vitals' own fields, their clinical context, the caller's. */
export function buildMatchOptions(
  diseases: DiseaseEngine,
  visited: readonly VisitedCountry[],
  vitals: EngineVitals,
  options: ScoreOptions,
): MatchOptions & { outbreak_context: string[] } {
  const { clinical_context: context, ...measured } = vitals
  return {
    outbreak_context: diseases.buildOutbreakContext(visited),
    clinical_context: { ...measured, ...context, ...options.clinical_context },
    vaccination_history: options.vaccination_history ?? {},
  }
}

/** The acute haemorrhagic fevers count as one disease in the final list. */
export const dedupeKey = (id: string): string => (AHF_DISEASES.includes(id) ? 'acute_haemorrhagic_fever' : id)

export const declaredId = (suspicion: DeclaredSuspicion): string =>
  typeof suspicion === 'string' ? suspicion : suspicion.disease_id

export const visitedCode = (visited: VisitedCountry | null | undefined): string =>
  ((typeof visited === 'string' ? visited : visited?.country_code) ?? '').toUpperCase()

export const withFlags = (flags: Ids, ...added: string[]): string[] => [...new Set([...flags, ...added])]

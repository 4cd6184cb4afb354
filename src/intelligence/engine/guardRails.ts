/*
 * Wraps an inner analysis and corrects its lists before they reach the caller. A symptomatic
 * traveller judged a non-case is scored anyway, candidates are filtered by bleeding and skin
 * signs, and an officer's declaration is then accepted or rejected. What remains is merged into a
 * short list whose scores, shares and flags are adjusted in that order, because each step reads
 * the one before. Candidate records are changed in place, so the inner result should not be reused
 * afterwards.
 */
import { scoredResult, travellerOf, unscoredResult, type Traveller } from './enhancedResult'
import { buildFloorCase, buildSecondFloorCase } from './floorCases'
import { assignShares, declaredId, dedupeKey, findScoredDisease, hasAny, withFlags } from './lib'
import { declaredCandidate, lacksBleeding } from './officerOverride'
import { DISEASES_OF_FLAG } from './protocols'
import { BLEED_GATED_DISEASES, GUARD_BLEEDING_SIGNS, SKIN_POOL, SKIN_SIGNS } from './sets'
import type {
  DiagnosisCandidate,
  DiseaseEngine,
  EnhancedScoreResult,
  GetEnhancedScoreResult,
} from './engineTypes'

/**
 * Outermost and published layer of the analysis: no sick traveller leaves as a non-case, no
 * haemorrhagic fever stands without bleeding, and the officer's supported declaration comes first.
 * Risk, routing and syndrome stay as the inner layers found them.
 */

const LIST_LENGTH = 3
const FEVER_FROM = 38

/**
 * One symptom is enough, and so is fever without symptoms: 38 counts, 37.9 does not. The null
 * check keeps a missing temperature from being compared.
 */
const isSymptomatic = ({ present, vitals }: Traveller): boolean =>
  present.length > 0 || (vitals.temperature_c != null && vitals.temperature_c >= FEVER_FROM)

/** The result when even the forced scoring fails: an everyday illness, never an empty screen. */
function floorResult(present: readonly string[]): EnhancedScoreResult {
  const first = buildFloorCase(present)
  return {
    ...unscoredResult('Floor case applied'),
    top_diagnoses: [first, buildSecondFloorCase(present, first)],
    all_reportable: [first],
    global_flags: ['FLOOR_CASE_APPLIED'],
    input_summary: { symptoms_count: present.length, confidence_baseline: 'floor' },
    syndrome: {
      syndrome: 'NONE',
      confidence: 'LOW',
      reasoning: 'Floor case — engine error.',
      who_criteria_met: [],
    },
    non_case: { isNonCase: false, reasoning: 'Floor case' },
    clinical_validation: { needs_emergency_triage: false },
    top_disease_id: first.disease_id,
    top_disease_confidence: first.confidence_band,
  }
}

/** Scores a sick traveller whom the inner layers called a non-case. */
function forcedResult(diseases: DiseaseEngine, traveller: Traveller): EnhancedScoreResult {
  // A fault while scoring must not leave a sick traveller without a result, so it is logged and
  // answered with the floor result.
  try {
    const verdict = {
      isNonCase: false,
      reasoning: 'Forced scoring — symptom present overrides non-case verdict.',
    }
    return { ...scoredResult(diseases, traveller, verdict), show_emergency_banner: false }
  } catch (error) {
    // Anything can be thrown in JavaScript, so a value that is not an `Error` is turned into text.
    const message = error instanceof Error ? error.message : String(error)
    console.debug('[guard-rails] forced scoring threw, using floor:', message)
    return floorResult(traveller.present)
  }
}

/**
 * `candidate` and `flag` are for `withGuardRails` alone, which takes them out before spreading the
 * rest into the result. An empty object means that no override took place.
 */
type OverrideOutcome = Pick<
  EnhancedScoreResult,
  'officer_override_accepted' | 'officer_override_rejected'
> & {
  candidate?: DiagnosisCandidate
  flag?: string
}

function officerOverride(
  diseases: DiseaseEngine,
  traveller: Traveller,
  reportable: readonly DiagnosisCandidate[],
): OverrideOutcome {
  const { present, exposures, vitals, options } = traveller
  if (!options.officer_override || !options.officer_declared_suspicion) return {}
  const id = declaredId(options.officer_declared_suspicion)
  const record = findScoredDisease(diseases, id)
  const explanation = diseases.engine.buildOfficerOverrideExplanation(id, present, exposures, vitals)
  // An id without a scored disease or an explanation gives neither acceptance nor rejection, and
  // the normal ranking stands.
  if (!record || !explanation) return {}
  const named = { disease_id: id, disease_name: record.name }
  const answer = diseases.engine.getOfficerOverrideEligibility(id, present, exposures, vitals)
  if (!answer.selectable)
    return {
      officer_override_rejected: {
        ...named,
        reason: answer.reason,
        required_evidence: answer.required_evidence,
      },
      flag: lacksBleeding(id, present)
        ? 'OFFICER_OVERRIDE_REJECTED_VHF_NO_BLEEDING'
        : 'OFFICER_OVERRIDE_REJECTED_INSUFFICIENT_EVIDENCE',
    }
  // Undefined when the declared disease did not rank or was filtered out, so `declaredCandidate`
  // must be able to work from the record alone.
  const ranked = reportable.find((candidate) => candidate.disease_id === id)
  return {
    officer_override_accepted: { ...named, explanation },
    candidate: declaredCandidate(record, ranked, explanation, present, exposures),
  }
}

/** At most three different diseases: first the chosen ones, then what else ranked. */
function finalList(
  chosen: readonly DiagnosisCandidate[],
  spare: readonly DiagnosisCandidate[],
): DiagnosisCandidate[] {
  // A Map keeps insertion order and the first entry for a key stays. A declared candidate
  // therefore wins over the ranked version of the same disease.
  const byDisease = new Map<string, DiagnosisCandidate>()
  for (const candidate of [...chosen, ...spare]) {
    const key = dedupeKey(candidate.disease_id)
    if (!byDisease.has(key)) byDisease.set(key, candidate)
  }
  return [...byDisease.values()].slice(0, LIST_LENGTH)
}

/** No two candidates share a rank: each scores below the one before it. */
function makeStrictlyDecreasing(list: readonly DiagnosisCandidate[]): void {
  // Compares with the score already lowered, so 60, 60, 59 becomes 60, 59, 58. The lower bound
  // keeps scores from turning negative.
  list.forEach((candidate, index) => {
    const before = list[index - 1]
    if (before && candidate.final_score >= before.final_score)
      candidate.final_score = Math.max(0, before.final_score - 1)
  })
}

/**
 * Tied to the alert level of the listed candidates rather than to named diseases, unlike the
 * protocol flags looked up in `DISEASES_OF_FLAG`.
 */
const FLAGS_OF_GRAVE_DISEASES = [
  'NEEDS_IMMEDIATE_ISOLATION',
  'NEEDS_EMERGENCY_REFERRAL',
  'NEEDS_PUBLIC_HEALTH_NOTIFICATION',
  'NEEDS_IHR_NOTIFICATION',
]

/** A protocol stands only while one of its diseases is listed. */
function flagStands(flag: string, list: readonly DiagnosisCandidate[]): boolean {
  if (FLAGS_OF_GRAVE_DISEASES.includes(flag))
    return list.some(({ alert_level }) => alert_level === 'critical' || alert_level === 'high')
  // A flag without an entry is not bound to any disease and stays whatever the list holds.
  const wanted = DISEASES_OF_FLAG.get(flag)
  return !wanted || list.some(({ disease_id }) => wanted.includes(disease_id))
}

export const withGuardRails =
  (diseases: DiseaseEngine, inner: GetEnhancedScoreResult): GetEnhancedScoreResult =>
  (...args) => {
    const traveller = travellerOf(...args)
    const { present } = traveller
    const symptomatic = isSymptomatic(traveller)
    let result = inner(...args)
    // Replaces the whole result, so the filters below also apply to the forced scores or the floor
    // case.
    if (symptomatic && result.is_non_case) result = forcedResult(diseases, traveller)

    const bleeds = hasAny(present, GUARD_BLEEDING_SIGNS)
    // Any bleeding sign switches the skin restriction off, so the two gates are never both closed.
    const skinOnly = !bleeds && hasAny(present, SKIN_SIGNS)
    const passesBleeding = ({ disease_id }: DiagnosisCandidate) =>
      bleeds || !BLEED_GATED_DISEASES.has(disease_id)
    const passes = (candidate: DiagnosisCandidate) =>
      passesBleeding(candidate) && (!skinOnly || SKIN_POOL.has(candidate.disease_id))
    // A new array with the same records: the inner list keeps its length, but later score changes
    // show in both.
    const reportable = result.all_reportable.filter(passes)

    const { candidate: declared, flag, ...outcome } = officerOverride(diseases, traveller, reportable)
    // A declared disease takes the first place alone. The inner ranking is not lost, since it
    // returns through the spare candidates below.
    let chosen = declared ? [declared] : result.top_diagnoses.filter(passes)
    const raised = flag ? [flag] : []
    // Reached when the filters removed every top diagnosis or there was none. Without symptoms or
    // fever the list may stay empty.
    if (symptomatic && chosen.length === 0) {
      chosen = [buildFloorCase(present)]
      raised.push('FLOOR_CASE_APPLIED')
    }
    // Spare top diagnoses need pass only the bleeding gate, so a disease outside the skin pool can
    // fill a free place, but only behind the chosen and reportable ones.
    const list = finalList(chosen, [...reportable, ...result.top_diagnoses.filter(passesBleeding)])
    // Position outranks score here: a floor case of 22 followed by a spare of 40 leaves the spare
    // at 21. It runs before `assignShares` because the shares come from the scores.
    makeStrictlyDecreasing(list)
    assignShares(list)
    // Later fields replace those of the inner result. Flags are filtered against the finished
    // list, so a protocol disappears together with the last disease that called for it.
    return {
      ...result,
      ...outcome,
      top_diagnoses: list,
      all_reportable: reportable,
      global_flags: withFlags(result.global_flags, ...raised).filter((one) => flagStands(one, list)),
      is_non_case: !symptomatic && list.length === 0,
      top_disease_id: list[0]?.disease_id ?? null,
      top_disease_confidence: list[0]?.confidence_band ?? null,
      executive_guard_rails: {
        applied: true,
        vhf_gate_open: bleeds,
        skin_only_pool: skinOnly,
        output_capped: true,
      },
    }
  }

/*
 * Pins the exact scores, bands, flags and rules that the scoring yields, over small bases of a few
 * diseases and over the full DISEASES. candidateOf scores one disease with no rivals; its 'first'
 * layer stops at the base matcher, where the parts of a score can be read before calibration
 * changes them. Since the figures are exact, a changed weight, cap or limit shows up here as a
 * failure, and expected numbers must be worked out anew together with such a change.
 */
import { describe, expect, it } from 'vitest'
import { mapToEngineCodes } from '../exposures/exposureCatalogue'
import { DISEASES } from '../diseases'
import { engineOver, EVENTS } from '../testing/smallBase'
import { createBaseMatcher } from './baseMatcher'
import type { DiagnosisCandidate, MatchOptions } from './engineTypes'

/** A disease's candidate when it is scored alone, by the first layer or by all of them. */
function candidateOf(
  id: string,
  present: string[],
  { absent = [] as string[], exposures = [] as string[], options = {} as MatchOptions, layer = 'all' } = {},
): DiagnosisCandidate {
  const alone = engineOver(id)
  // Both choices are called with the same arguments, and scoreDiseases is called detached from its
  // engine, so it must not rely on this.
  const score = layer === 'first' ? createBaseMatcher(alone) : alone.scoreDiseases
  return score(present, absent, exposures, options).top_diagnoses[0]!
}

describe('an analysis over cholera, Ebola, measles and the events', () => {
  // The events belong to the base because the list is filled up with candidates that scored 0, and
  // one of them takes second place in each case below.
  const small = engineOver('cholera', 'ebola_virus_disease', 'measles', ...EVENTS)

  // Cholera at 90 and measles at 94 fire no rule, so the score fallback gives HIGH from 55 on and
  // routing stays at DISTRICT. Ebola at 42 passes the limits of 35 and 20 and, with its flags, the
  // haemorrhage rule. IDSR_PHEIC_TOP3 stays out because 42 without an exposure is below 60.
  it.each([
    {
      name: 'watery diarrhoea after unsafe water',
      present: ['diarrhea', 'severe_dehydration'],
      absent: ['fever', 'high_fever'],
      answered: 'UNSAFE_FOOD_WATER',
      celsius: 36.8,
      scores: [
        ['cholera', 90, 'very_high'],
        ['public_health_event_unknown', 0],
        ['measles', 0],
      ],
      syndrome: 'AWD',
      risk: ['HIGH', 'DISTRICT'],
      rules: [],
    },
    {
      name: 'fever with bleeding',
      present: ['fever', 'bleeding'],
      absent: ['high_fever'],
      answered: null,
      celsius: 38.5,
      scores: [
        ['ebola_virus_disease', 42, 'moderate'],
        ['public_health_event_unknown', 0],
        ['measles', 0],
      ],
      syndrome: 'VHF',
      risk: ['CRITICAL', 'NATIONAL'],
      rules: ['IDSR_AHF_HIGH', 'IDSR_AHF_POSSIBLE', 'IDSR_HEMORRHAGE_EMERGENCY'],
    },
    {
      name: 'fever with a rash after meeting a rash case',
      present: ['fever', 'cough', 'coryza', 'rash_maculopapular'],
      absent: [],
      answered: 'CONTACT_RASH_CASE',
      celsius: 38.5,
      scores: [
        ['measles', 94, 'very_high'],
        ['public_health_event_unknown', 0],
        ['cholera', 0],
      ],
      syndrome: 'RASH_FEVER',
      risk: ['HIGH', 'DISTRICT'],
      rules: [],
    },
  ])('$name', ({ present, absent, answered, celsius, scores, syndrome, risk, rules }) => {
    // The answer goes through the exposure catalogue instead of being given as an engine code, so
    // the mapping is covered as well. A null stands for no answer at all.
    const codes = mapToEngineCodes(answered ? [{ exposure_code: answered, response: 'YES' }] : [])
    const result = small.getEnhancedScoreResult(present, absent, codes, [], { temperature_c: celsius })
    // Only the leader's band is compared; the rows give just id and score for the rest.
    const listed = result.top_diagnoses.map((one, index) =>
      index === 0
        ? [one.disease_id, one.final_score, one.confidence_band]
        : [one.disease_id, one.final_score],
    )
    // Equality of the whole array also fixes the length and the order: a fourth candidate or two
    // swapped zeros would fail.
    expect(listed).toEqual(scores)
    expect(result.syndrome.syndrome).toBe(syndrome)
    expect([result.ihr_risk.risk_level, result.ihr_risk.routing_level]).toEqual(risk)
    expect(result.ihr_risk.triggered_rules).toEqual(rules)
  })
})

describe('the first layer', () => {
  // This matcher sees the full base, for what depends on the whole list; single scores are read
  // through candidateOf.
  const matcher = createBaseMatcher(DISEASES)

  it('adds gate, symptoms, exposures and the boosts of hard rules', () => {
    const ebola = candidateOf('ebola_virus_disease', ['fever', 'bleeding'], {
      exposures: ['contact_body_fluids'],
      layer: 'first',
    })
    expect(ebola).toMatchObject({ final_score: 90, confidence_band: 'very_high', alert_level: 'critical' })
    // The four parts make up the whole score: 12 + 30 + 20 + 28 = 90.
    expect(ebola.score_breakdown).toMatchObject({
      gate_score: 12,
      symptom_score: 30,
      exposure_score: 20,
      override_boost: 28,
    })
    const cholera = candidateOf('cholera', ['watery_diarrhea', 'vomiting'], {
      exposures: ['unsafe_water'],
      layer: 'first',
    })
    expect(cholera).toMatchObject({ final_score: 86, alert_level: 'high' })
  })

  // The last column is the gate's share alone, not the score. For cholera, vomiting earns 12,
  // while severe dehydration with watery diarrhoea ruled out costs 60.
  it.each([
    ['cholera', ['severe_dehydration'], ['watery_diarrhea'], -60],
    ['measles', ['fever', 'rash_maculopapular'], [], -18],
    ['yellow_fever', ['headache'], [], 12],
    ['cholera', ['vomiting'], [], 12],
  ])('%s with %j present and %j absent passes its gate with %i', (id, present, absent, points) => {
    expect(candidateOf(id, present, { absent, layer: 'first' }).score_breakdown.gate_score).toBe(points)
  })

  it('takes points for hallmarks and for contradicting symptoms that were ruled out', () => {
    const { score_breakdown: breakdown } = candidateOf('cholera', ['severe_dehydration'], {
      absent: ['watery_diarrhea', 'fever', 'high_fever'],
      layer: 'first',
    })
    // One list of three ruled-out ids feeds both penalties, which must stay separate entries of
    // the breakdown.
    expect(breakdown).toMatchObject({ absent_hallmark_penalty: -32, contradiction_penalty: -12 })
    const measles = candidateOf('measles', ['fever'], {
      absent: ['swollen_lymph_nodes', 'severe_joint_pain'],
      layer: 'first',
    })
    expect(measles.score_breakdown.contradiction_penalty).toBe(-4)
  })

  it.each([
    [['fever', 'vomiting', 'diarrhea'], 'no_bleeding'],
    [['bleeding', 'vomiting', 'diarrhea'], 'no_fever'],
  ])('keeps haemorrhagic fevers at 18 with only %j', (present, reason) => {
    // Two grave exposures and an outbreak are added on purpose: even they must not lift the
    // disease over its gate.
    const exposures = ['contact_dead_body', 'contact_body_fluids']
    const result = matcher(present, [], exposures, { outbreak_context: ['ebola_virus_disease'] })
    // In the full base the gated disease must vanish from what is reported and raise no protocol
    // flag, since IDSR_HEMORRHAGE_EMERGENCY in ihrRisk.ts builds on that flag.
    expect(result.all_reportable.map(({ disease_id }) => disease_id)).not.toContain('ebola_virus_disease')
    expect(result.overrides_fired).toEqual([])
    expect(result.global_flags).not.toContain('VHF_PROTOCOL_ACTIVATED')
    const ebola = candidateOf('ebola_virus_disease', present, { exposures, layer: 'first' })
    // 18 lies under the 20 that the escalation rules ask of a haemorrhagic fever. The raw score is
    // held down too, and the candidate itself remains, marked as suppressed.
    expect(ebola).toMatchObject({ final_score: 18, raw_score: 18, _suppressed: true })
    expect(ebola.score_breakdown.vhf_gate_reason).toBe(reason)
  })

  it('scores events by their flag alone', () => {
    // The cough is the same in both runs, so the step from 0 to 50 comes from the flag alone. 50
    // is also enough for IDSR_CLUSTER_EVENT, which starts at 40.
    const options = { clinical_context: { cluster_deaths_in_community: true } }
    expect(candidateOf('cluster_of_deaths', ['cough'], { options, layer: 'first' })).toMatchObject({
      final_score: 50,
      confidence_band: 'moderate',
      alert_level: 'critical',
    })
    expect(candidateOf('cluster_of_deaths', ['cough'], { layer: 'first' })).toMatchObject({
      final_score: 0,
      alert_level: 'low',
    })
  })

  it('reads onset windows and vaccination', () => {
    // The key "constructor" names no vaccination; it must pass through without disturbing the
    // entry for measles.
    const options: MatchOptions = {
      vaccination_history: { measles: 'documented_valid', constructor: 'name' },
      clinical_context: { days_since_onset: 23 },
    }
    expect(candidateOf('measles', ['fever'], { options, layer: 'first' }).score_breakdown).toMatchObject({
      vaccination_modifier: -14,
      onset_modifier: 3,
    })
    // Severe malaria still gains onset points after 300 days, so a late onset isn't by itself a
    // mark against a disease.
    const malaria = { clinical_context: { days_since_onset: 300 } }
    expect(
      candidateOf('malaria_severe', ['fever'], { options: malaria, layer: 'first' }).score_breakdown
        .onset_modifier,
    ).toBe(5)
  })

  it('is not misled by codes that name an own member of every object', () => {
    // A plain lookup of such a code would find an inherited function where a number is due and
    // spoil the sum. The scores must equal those of fever alone, which pointsFor secures by asking
    // for own keys.
    const odd = matcher(['fever', 'constructor', 'toString'], ['valueOf'], ['hasOwnProperty'])
    expect(odd.top_diagnoses.map(({ final_score }) => final_score)).toEqual(
      matcher(['fever']).top_diagnoses.map(({ final_score }) => final_score),
    )
  })

  it('says when there is too little to go by', () => {
    const empty = matcher([])
    // The list is filled up even when nothing was entered, so its length says nothing about the
    // evidence; the flag and the baseline do.
    expect(empty.top_diagnoses).toHaveLength(5)
    expect(empty.input_summary).toMatchObject({ confidence_baseline: 'very_low', total_scored: 56 })
    expect(empty.global_flags).toContain('INSUFFICIENT_DATA')
  })
})

describe('the syndrome', () => {
  // The last column holds the criteria met, in the engine's own order: severe_dehydration is
  // entered before vomiting but comes back after it. Bleeding wins over a stiff neck, and a stiff
  // neck alone is only OTHER.
  it.each([
    [['bleeding', 'stiff_neck', 'fever'], 'VHF', ['bleeding']],
    [['fever', 'cough', 'shortness_of_breath'], 'SARI', ['fever', 'shortness_of_breath']],
    [['severe_dehydration', 'vomiting'], 'AWD', ['vomiting', 'severe_dehydration']],
    [['stiff_neck'], 'OTHER', ['stiff_neck']],
    [[], 'NONE', []],
  ])('of %j is %s', (present, syndrome, who_criteria_met) => {
    expect(DISEASES.deriveWHOSyndrome(present)).toMatchObject({ syndrome, who_criteria_met })
  })

  it('gives its bonus within 100 points and never to a gated disease', () => {
    // This is the fullest picture of the disease, so the bonus has to stop at the ceiling, in the
    // raw score as well.
    const full = candidateOf('ebola_virus_disease', ['fever', 'bleeding', 'vomiting', 'diarrhea'], {
      exposures: ['contact_body_fluids', 'contact_dead_body'],
    })
    expect(full).toMatchObject({ final_score: 100, raw_score: 100, syndrome_matched: 'VHF' })
    // Without fever the disease falls under its gate, and no syndrome is credited although it
    // bleeds.
    const gated = candidateOf('ebola_virus_disease', ['bleeding', 'vomiting', 'diarrhea'])
    expect(gated.syndrome_matched).toBeUndefined()
  })
})

describe('calibration', () => {
  const supportsOf = (candidate: DiagnosisCandidate) => candidate.calibration_adjustments!.supports.total

  // One more support moves yellow fever from 19 to 54, while two supports leave SARS at 19, so the
  // cap depends on more than their number. 19 stays just under the lowest score limit of the
  // escalation rules (20), and 54 just under the 55 that means HIGH.
  it.each([
    {
      id: 'yellow_fever',
      supports: 1,
      present: ['fever', 'jaundice', 'headache', 'bleeding', 'vomiting'],
      exposures: [],
      cap: 19,
    },
    {
      id: 'yellow_fever',
      supports: 2,
      present: ['fever', 'jaundice', 'headache', 'bleeding', 'vomiting'],
      exposures: ['mosquito_exposure'],
      cap: 54,
    },
    { id: 'sars', supports: 2, present: ['fever', 'cough', 'shortness_of_breath'], exposures: [], cap: 19 },
  ])('caps $id with $supports supports at $cap', ({ id, supports, present, exposures, cap }) => {
    const candidate = candidateOf(id, present, { exposures })
    expect(supportsOf(candidate)).toBe(supports)
    // The score before the cap must be higher, otherwise a disease that merely happened to reach
    // this figure would pass too.
    expect(candidate.calibration_adjustments!.promotion_cap_before).toBeGreaterThan(cap)
    expect(candidate.final_score).toBe(cap)
  })

  it('leaves a grave disease with three supports alone', () => {
    const measles = candidateOf('measles', ['fever', 'rash_maculopapular', 'conjunctivitis'], {
      exposures: ['contact_with_rash_case'],
    })
    expect(supportsOf(measles)).toBe(3)
    expect(measles).toMatchObject({ final_score: 74, confidence_band: 'very_high' })
  })

  it('does not take bleeding gums alone for a haemorrhage', () => {
    // The runs differ by one exposure. With it the gums count as a specific sign: the support goes
    // from 0 to 1 and the deduction of 8 disappears.
    const present = ['fever', 'headache', 'muscle_pain', 'bleeding_gums_or_nose']
    const gumsOnly = candidateOf('cchf', present).calibration_adjustments!
    expect(gumsOnly).toMatchObject({ nonspecific_hemorrhage: -8, override_boost_scale_delta: -8 })
    expect(gumsOnly.supports.syndrome_hi_spec).toBe(0)
    const exposed = candidateOf('cchf', present, {
      exposures: ['contact_body_fluids'],
    }).calibration_adjustments!
    expect(exposed).toMatchObject({ nonspecific_hemorrhage: 0, supports: { syndrome_hi_spec: 1 } })
  })

  it('limits what ruled-out symptoms cost and caps a wrong incubation', () => {
    // Four symptoms are ruled out at once, so that the extra deduction runs into its limit of 30.
    const absent = ['vomiting', 'diarrhea', 'abdominal_pain', 'severe_fatigue']
    const ebola = candidateOf('ebola_virus_disease', ['fever', 'bleeding'], {
      absent,
      exposures: ['contact_body_fluids'],
    })
    expect(ebola.calibration_adjustments!.absent_symptom_extra).toBe(-30)
    const late = candidateOf('influenza_seasonal', ['fever', 'cough', 'muscle_pain', 'sudden_onset_fever'], {
      options: { clinical_context: { days_since_onset: 9 } },
    })
    // 24 is one point short of the 25 from which likelySuspects in protocols.ts keeps a candidate
    // without a protocol in force.
    expect(late.final_score).toBe(24)
  })

  it('grants little of an outbreak bonus to a disease that matches nothing else', () => {
    // The outbreak is the same in both runs; only the unsafe water decides whether 15 points are
    // taken back.
    const options = { outbreak_context: ['cholera'] }
    expect(candidateOf('cholera', ['vomiting'], { options }).calibration_adjustments).toMatchObject({
      outbreak_plausibility: -15,
    })
    expect(
      candidateOf('cholera', ['vomiting'], { options, exposures: ['unsafe_water'] }).calibration_adjustments,
    ).toMatchObject({ outbreak_plausibility: 0 })
  })

  it('drops contradictory marks and calibrates each candidate once', () => {
    const present = ['fever', 'cough', 'bleeding', 'headache']
    const result = DISEASES.scoreDiseases(present, ['cough', 'diarrhea'])
    // Cough is marked both ways and leaves both lists: four present become three, two absent
    // become one.
    expect(result.calibration!.unknown_conflicts_removed).toEqual(['cough'])
    expect(result.input_summary).toMatchObject({ symptoms_count: 3, absent_count: 1 })
    // The search goes by identity: both lists share the same objects, so calibrating list by list
    // would change a shared candidate twice.
    expect(result.top_diagnoses.some((candidate) => result.all_reportable.includes(candidate))).toBe(true)
    // The caller's own array must come through untouched, although cough was dropped for the
    // scoring.
    expect(present).toHaveLength(4)
  })

  it('withdraws isolation when only the smallpox rule had asked for it', () => {
    const result = DISEASES.scoreDiseases(['fever', 'rash_vesicular_pustular', 'rash_face_first'])
    expect(result.overrides_fired).toContain('override_smallpox_pustular_centrifugal')
    // The protocol flag stays although isolation goes, and it is enough by itself for
    // IDSR_BIOTERRORISM, so the risk remains CRITICAL.
    expect(result.global_flags).toContain('BIOTERRORISM_PROTOCOL_ACTIVATED')
    expect(result.global_flags).not.toContain('NEEDS_IMMEDIATE_ISOLATION')
  })
})

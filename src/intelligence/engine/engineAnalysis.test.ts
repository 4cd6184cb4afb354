/*
 * Checks the assembled engine from the outside, mainly by giving it findings of a traveller and
 * reading the risk, the flags and the ranked diseases. Most cases run on the shared DISEASES
 * engine; a fresh or smaller one is built where a test replaces a method or needs a short list of
 * diseases. Several tests pair two inputs that differ in one detail, so that a failure points to
 * the rule between them. Expected scores, texts and orders are exact in many places and move with
 * the knowledge base.
 */
import { describe, expect, it, vi } from 'vitest'
import { assembleDiseases } from '../assemble'
import { DISEASES } from '../diseases'
import { mapToEngineCodes } from '../exposures/exposureCatalogue'
import { builtinKnowledge } from '../knowledge/knowledgeBase'
import { accuracyOf, falseAlarms } from '../testing/presentations'
import { engineOver } from '../testing/smallBase'
import { KEY_ABSENT_SIGNS } from './sets'
import type { DiagnosisCandidate, EngineVitals, EnhancedScoreResult, ScoreOptions } from './engineTypes'

/**
 * Everything besides the present symptoms is optional, so a case names only what matters to it.
 */
interface Findings {
  absent?: string[]
  exposures?: string[]
  visited?: string[]
  vitals?: EngineVitals
  options?: ScoreOptions
}

/**
 * Translates the named findings into the positional arguments of the engine. What a case leaves
 * out arrives as undefined, so these tests also exercise the defaults of the engine.
 */
const analyse = (present: string[], findings: Findings = {}, engine = DISEASES): EnhancedScoreResult =>
  engine.getEnhancedScoreResult(
    present,
    findings.absent,
    findings.exposures,
    findings.visited,
    findings.vitals,
    findings.options,
  )

const idsOf = (list: readonly DiagnosisCandidate[]) => list.map(({ disease_id }) => disease_id)
/**
 * Sets the suspicion together with the override: the first raises the alert, while the tests below
 * also expect the disease itself to be accepted or refused.
 */
const declare = (id: string): ScoreOptions => ({ officer_declared_suspicion: id, officer_override: true })

describe('travellers as they come', () => {
  it('get the disease that a clinician would suspect, and no false alarm', () => {
    const { cases, first, amongThree } = accuracyOf(DISEASES)
    // These are lower bounds on shares, not exact counts, so single cases may change places. The
    // check for false alarms below has no such tolerance: one is enough to fail.
    expect(first / cases).toBeGreaterThanOrEqual(0.945)
    expect(amongThree / cases).toBeGreaterThanOrEqual(0.95)
    expect(falseAlarms(DISEASES)).toEqual([])
  })

  it('keeps the national alarm for breathlessness with fever after a stay in hospital', () => {
    // None of the symptoms is specific; the exposures in a health facility and to a case are what
    // sets this traveller apart from the feverish cold further down, which stays at MEDIUM.
    const ill = analyse(['fever', 'cough', 'shortness_of_breath'], {
      exposures: ['healthcare_exposure', 'affected_healthcare_facility_exposure', 'close_contact_case'],
      vitals: { temperature_c: 38.6 },
    })
    expect(ill.ihr_risk).toMatchObject({ risk_level: 'CRITICAL', routing_level: 'NATIONAL' })
  })
})

describe('who hears of a traveller', () => {
  // Goes through the catalogue instead of writing engine codes by hand, so these cases also depend
  // on the mapping from an officer's answer to the codes used in scoring.
  const illRelative = mapToEngineCodes([{ exposure_code: 'CONTACT_PERSON_INFECTIOUS', response: 'YES' }])
  const atBurial = mapToEngineCodes([{ exposure_code: 'CONTACT_DEAD_BODY', response: 'YES' }])
  // Signs recorded as absent are evidence too. Passing them for Zika says that a cold was looked
  // for and not found, which is more than leaving them out.
  const noCold = ['cough', 'coryza', 'sore_throat', 'vomiting']
  const rash = ['fever', 'rash_maculopapular']

  // The expected text joins risk and routing. The two cases of cough with high fever share their
  // symptoms: the contact with a dead body alone lifts the risk from MEDIUM to HIGH, while the
  // routing remains DISTRICT.
  it.each<[string, string[], Findings, string]>([
    [
      'measles caught at home',
      [...rash, 'coryza', 'conjunctivitis'],
      { exposures: illRelative },
      'HIGH DISTRICT',
    ],
    [
      'rubella caught at home',
      [...rash, 'retroauricular_lymph_nodes'],
      { exposures: illRelative },
      'HIGH DISTRICT',
    ],
    ['scarlet fever', [...rash, 'sore_throat'], { exposures: illRelative }, 'HIGH DISTRICT'],
    ['a feverish cold', ['fever', 'cough', 'coryza', 'sore_throat'], {}, 'MEDIUM DISTRICT'],
    ['a cough with high fever', ['fever', 'high_fever', 'cough'], {}, 'MEDIUM DISTRICT'],
    [
      'the same after a burial, which may be plague',
      ['fever', 'high_fever', 'cough'],
      { exposures: atBurial },
      'HIGH DISTRICT',
    ],
    [
      'Zika after mosquito bites, without a cold',
      [...rash, 'conjunctivitis', 'joint_pain'],
      { exposures: ['mosquito_exposure'], visited: ['BR'], absent: noCold },
      'CRITICAL NATIONAL',
    ],
    [
      'smallpox',
      ['fever', 'rash_vesicular_pustular', 'rash_face_first'],
      { exposures: illRelative },
      'CRITICAL NATIONAL',
    ],
    [
      'yellow fever without a rash',
      ['fever', 'jaundice', 'vomiting'],
      { exposures: ['mosquito_exposure'], visited: ['GH'], absent: ['rash_maculopapular'] },
      'CRITICAL NATIONAL',
    ],
  ])('%s', (_, present, findings, expected) => {
    // Reads the final ihr_risk, after all layers of the analysis have had their say.
    const { risk_level, routing_level } = analyse(present, findings).ihr_risk
    expect(`${risk_level} ${routing_level}`).toBe(expected)
  })
})

describe('the non-case verdict', () => {
  it('stands for a traveller without symptoms and without fever', () => {
    // A visit to a country with Ebola must not turn a healthy traveller into a case, although the
    // visit still appears in the outbreak context. The flag list is exact, so NO_CURRENT_MATCH
    // must not be added to a verdict that is already a non-case.
    const result = analyse([], { visited: ['CD'] })
    expect(result).toMatchObject({
      is_non_case: true,
      top_diagnoses: [],
      global_flags: ['NON_CASE_VERDICT'],
      ihr_risk: { risk_level: 'LOW', routing_level: 'DISTRICT' },
      non_case: {
        reasons: [
          'No symptoms confirmed present by clinical examination.',
          'No temperature recorded — no fever detected by officer assessment.',
        ],
      },
    })
    expect(result.outbreak_context_used).toContain('ebola_virus_disease')
  })

  it('weighs a temperature without symptoms', () => {
    // Asks for the verdict directly, without scoring, so that only the temperature and the absent
    // signs can decide.
    const verdict = (temperature_c: number, absent: string[] = []) =>
      DISEASES.getNonCaseVerdict([], absent, { temperature_c })
    expect(verdict(36.6).reasons).toContain('Temperature 36.6°C — within normal range.')
    expect(verdict(37.8)).toMatchObject({
      isNonCase: false,
      reasons: ['Fever detected (37.8°C) despite no other symptoms — cannot classify as non-case.'],
    })
    // At 38 °C the complete list of key signs recorded as absent still allows a non-case; taking
    // away the first one is enough to lose it.
    expect(verdict(38, KEY_ABSENT_SIGNS).isNonCase).toBe(true)
    expect(verdict(38, KEY_ABSENT_SIGNS.slice(1)).isNonCase).toBe(false)
  })

  it('leaves a weak match open below 38 °C and never sends a sick traveller away', () => {
    // The two marks differ on purpose in this expectation: the outer is_non_case stays false while
    // the inner verdict says true. Code that reads one of them must not assume the other.
    const mild = analyse([], { vitals: { temperature_c: 37.8 } })
    expect(mild).toMatchObject({ is_non_case: false, non_case: { isNonCase: true } })
    expect(mild.global_flags).toContain('NO_CURRENT_MATCH')

    // One traveller has only a fever above 38 °C and the other only a symptom without a
    // temperature. Either finding alone has to force scoring and give a list that is not empty.
    for (const sick of [analyse([], { vitals: { temperature_c: 38.2 } }), analyse(['headache'])]) {
      expect(sick.non_case).toEqual({
        isNonCase: false,
        reasoning: 'Forced scoring — symptom present overrides non-case verdict.',
      })
      // The fallback flag would contradict the forced scoring, so both its absence and the
      // presence of candidates are checked.
      expect(sick.global_flags).not.toContain('NO_CURRENT_MATCH')
      expect(sick.top_diagnoses.length).toBeGreaterThan(0)
    }
  })

  it('gives an everyday illness when the forced scoring fails', () => {
    // Needs an engine of its own, because replacing a method on the shared DISEASES would leak
    // into the other tests.
    const broken = assembleDiseases(builtinKnowledge)
    const score = broken.scoreDiseases
    const log = vi.spyOn(console, 'debug').mockImplementation(() => {})
    // The first call scores normally and the second, the forced one, throws; later calls would go
    // to the real function again. The original is kept in a variable beforehand, since the
    // property is overwritten here.
    broken.scoreDiseases = vi
      .fn(score)
      .mockImplementationOnce(score)
      .mockImplementationOnce(() => {
        throw new Error('bad record')
      })
    const result = analyse(['vomiting'], {}, broken)
    // The list holds the everyday illnesses of the floor in a fixed order, and the error shows
    // only as a debug message, not as an exception to the caller.
    expect(idsOf(result.top_diagnoses)).toEqual(['acute_gastroenteritis', 'acute_febrile_illness'])
    expect(result.global_flags).toEqual(['FLOOR_CASE_APPLIED'])
    expect(log).toHaveBeenCalledWith('[guard-rails] forced scoring threw, using floor:', 'bad record')
  })
})

describe('vital signs', () => {
  it('raise their first matching alert, and triage when life is at risk', () => {
    // Each value sits near a limit: 34.5 is below 35, 121 just above 120, 93.5 below 94, and 20 is
    // exactly the lowest rate with an alert. Hypothermia and seizures each ask for triage, but
    // only hypothermia has a flag.
    const vitals = { temperature_c: 34.5, pulse_rate: 121, oxygen_saturation: 93.5, respiratory_rate: 20 }
    expect(DISEASES.validateClinicalData(['seizures'], vitals)).toEqual({
      vital_alerts: {
        temperature: { level: 'CRITICAL', msg: 'Hypothermia (<35°C) — verify reading and warm patient.' },
        pulse: {
          level: 'HIGH',
          msg: 'Significant tachycardia (>120 bpm) — assess hydration and sepsis.',
        },
        respiratory: { level: 'MILD', msg: 'Respiratory rate 20–24 — mildly elevated. Monitor.' },
        spo2: {
          level: 'HIGH',
          msg: 'SpO₂ 93.5% — low. WHO supplemental oxygen recommended. Urgent reassessment.',
        },
      },
      critical_flags: ['HYPOTHERMIA'],
      clinical_warnings: [
        'Significant tachycardia >120 bpm',
        'Hypoxia SpO2 <94%',
        'Active or recent seizures — emergency assessment required.',
      ],
      needs_emergency_triage: true,
    })
    // The saturation is null and must be skipped; read as 0 it would be critical hypoxia. The
    // other values meet no row, and the missing respiratory rate leaves no key either.
    const normal = { temperature_c: 36.5, pulse_rate: 70, oxygen_saturation: null, bp_systolic: 120 }
    expect(DISEASES.validateClinicalData([], normal)).toMatchObject({
      vital_alerts: {},
      needs_emergency_triage: false,
    })
  })
})

describe('the risk', () => {
  // Fills only the fields that these cases need and casts the rest away. If the risk rules come to
  // read another field, it will be undefined here and has to be added.
  const candidate = (disease_id: string, final_score: number, matched_exposures: string[] = []) =>
    ({ disease_id, final_score, matched_exposures }) as DiagnosisCandidate
  // Returns the four values in the order of the expected arrays below: risk, routing, alert and
  // triggered rules.
  const riskOf = (top_diagnoses: DiagnosisCandidate[], vitals: EngineVitals = {}, flags: string[] = []) => {
    const risk = DISEASES.computeIHRRiskLevel({ top_diagnoses }, vitals, flags)
    return [risk.risk_level, risk.routing_level, risk.ihr_alert_required, risk.triggered_rules]
  }
  const malaria = candidate('malaria_uncomplicated', 54)

  // The pairs mark the limits. Without a rule, 54 points give MEDIUM and 55 give HIGH with an
  // alert. An exposure turns Ebola at 30 from HIGH and PHEOC into CRITICAL and NATIONAL. A
  // saturation of 87 adds CRITICAL_VITALS to what 89 already triggers, and the level stays the
  // same.
  it.each([
    ['no rule, 54 points', [malaria], {}, ['MEDIUM', 'DISTRICT', false, []]],
    ['no rule, 55 points', [candidate('dengue', 55)], {}, ['HIGH', 'DISTRICT', true, []]],
    [
      'Ebola at 30 in second place',
      [malaria, candidate('ebola_virus_disease', 30)],
      {},
      ['HIGH', 'PHEOC', true, ['IDSR_AHF_POSSIBLE']],
    ],
    [
      'the same with an exposure',
      [malaria, candidate('ebola_virus_disease', 30, ['contact_dead_body'])],
      {},
      ['CRITICAL', 'NATIONAL', true, ['IDSR_PHEIC_TOP3', 'IDSR_AHF_POSSIBLE']],
    ],
    [
      'COVID-19 with a saturation of 89',
      [candidate('covid_19', 10)],
      { oxygen_saturation: 89 },
      ['CRITICAL', 'PHEOC', true, ['IDSR_SARI_HYPOXIA']],
    ],
    [
      'COVID-19 with a saturation of 87',
      [candidate('covid_19', 10)],
      { oxygen_saturation: 87 },
      ['CRITICAL', 'PHEOC', true, ['IDSR_SARI_HYPOXIA', 'CRITICAL_VITALS']],
    ],
    ['a pulse not measured', [candidate('dengue', 10)], { pulse_rate: null }, ['LOW', 'DISTRICT', false, []]],
  ])('%s', (_, top, vitals, expected) => {
    // Compares the triggered rules as a list, so their order counts as well as their names.
    expect(riskOf(top, vitals)).toEqual(expected)
  })
})

describe('the final list', () => {
  it('keeps no haemorrhagic fever without a bleeding sign, whatever the exposure', () => {
    // The exposures and the country point strongly to Ebola, so only the missing bleeding sign can
    // keep it out.
    const result = analyse(['fever', 'vomiting', 'diarrhea'], {
      exposures: ['contact_dead_body', 'contact_body_fluids', 'funeral_or_burial_exposure'],
      visited: ['CD'],
    })
    // The reportable list is checked too, since a disease removed from the top alone would still
    // reach the reader there.
    for (const list of [result.top_diagnoses, result.all_reportable])
      expect(idsOf(list)).not.toContain('ebola_virus_disease')
    expect(result.executive_guard_rails).toMatchObject({ vhf_gate_open: false })
  })

  it('names one acute haemorrhagic fever and falls strictly', () => {
    const result = analyse(['fever', 'bleeding', 'vomiting'], {
      exposures: ['contact_dead_body', 'contact_body_fluids'],
      visited: ['CD'],
    })
    const fevers = idsOf(result.top_diagnoses).filter((id) => DISEASES.IDSR_AHF_DISEASES.includes(id))
    // Several haemorrhagic fevers fit these findings, and one of them has to be left. The length
    // of three shows that the places are filled with other diseases.
    expect(fevers).toHaveLength(1)
    expect(result.top_diagnoses).toHaveLength(3)
    const scores = result.top_diagnoses.map(({ final_score }) => final_score)
    // The set removes equal scores, so a tie makes the expected list shorter and fails the test,
    // as does a wrong order. The sort works on a new array and leaves the scores untouched.
    expect(scores).toEqual([...new Set(scores)].sort((a, b) => b - a))
    expect(result.global_flags).toContain('VHF_PROTOCOL_ACTIVATED')
  })

  it('puts skin diseases first for a rash and fills up with what else ranked', () => {
    const rash = analyse(['fever', 'rash_maculopapular', 'severe_headache', 'stiff_neck'])
    expect(rash.executive_guard_rails).toMatchObject({ skin_only_pool: true })
    // Zika and rubella come from the skin pool; meningitis only fills the third place. That is why
    // it is shown here but must be missing from the reportable list checked next.
    expect(idsOf(rash.top_diagnoses)).toEqual(['zika', 'rubella', 'meningococcal_meningitis'])
    expect(idsOf(rash.all_reportable)).not.toContain('meningococcal_meningitis')
  })

  it('drops the protocol of a disease that is not listed', () => {
    const dysentery = analyse(['bloody_diarrhea', 'severe_dehydration'], { absent: ['watery_diarrhea'] })
    // The override stays on record as fired even though cholera is not listed. Only the protocol
    // flag has to go, because it would ask for action on a disease that the reader cannot see.
    expect(dysentery.overrides_fired).toContain('override_watery_diarrhea_dehydration')
    expect(idsOf(dysentery.top_diagnoses)).not.toContain('cholera')
    expect(dysentery.global_flags).not.toContain('CHOLERA_PROTOCOL_ACTIVATED')
  })
})

describe("an officer's declaration", () => {
  it('of a bleeding haemorrhagic fever is a national emergency', () => {
    const result = analyse(['fever', 'bleeding'], {
      exposures: ['rodent_exposure'],
      options: declare('lassa_fever'),
    })
    // The mark _officer_forced tells a candidate placed by the officer from one that reached the
    // top by its own score.
    expect(result.top_diagnoses[0]).toMatchObject({ disease_id: 'lassa_fever', _officer_forced: true })
    expect(result.ihr_risk).toMatchObject({
      risk_level: 'CRITICAL',
      routing_level: 'NATIONAL',
      ihr_tier: 'TIER_1_ALWAYS_NOTIFIABLE',
    })
    // Other flags may be present as well; these three come from the declaration with bleeding.
    expect(result.global_flags).toEqual(
      expect.arrayContaining([
        'VHF_PROTOCOL_ACTIVATED',
        'NEEDS_IMMEDIATE_ISOLATION',
        'NEEDS_IHR_NOTIFICATION',
      ]),
    )
  })

  // Lassa fever needs both kinds of evidence. The first case has the rodent exposure without
  // bleeding, the second has bleeding without an exposure, and each is refused with its own flag.
  it.each([
    [['fever'], ['rodent_exposure'], 'OFFICER_OVERRIDE_REJECTED_VHF_NO_BLEEDING'],
    [['fever', 'bleeding'], [], 'OFFICER_OVERRIDE_REJECTED_INSUFFICIENT_EVIDENCE'],
  ])('of Lassa fever on %j and %j is refused', (present, exposures, flag) => {
    const result = analyse(present, { exposures, options: declare('lassa_fever') })
    expect(result.global_flags).toContain(flag)
    expect(result.officer_override_rejected).toMatchObject({ disease_id: 'lassa_fever' })
    // A refused disease may still be ranked by its score, so the test looks for the forced mark
    // and not for the id.
    expect(result.top_diagnoses.some(({ _officer_forced }) => _officer_forced)).toBe(false)
  })

  it('counts bloody diarrhoea as bleeding although the final list does not', () => {
    // The same symptoms are analysed twice, and only the declaration differs. Without it Ebola is
    // filtered out; with it Ebola stands first, so the two lists of bleeding signs must not be
    // merged.
    const findings = { options: declare('ebola_virus_disease') }
    expect(idsOf(analyse(['fever', 'bloody_diarrhea']).top_diagnoses)).not.toContain('ebola_virus_disease')
    expect(idsOf(analyse(['fever', 'bloody_diarrhea'], findings).top_diagnoses)[0]).toBe(
      'ebola_virus_disease',
    )
  })

  it('keeps a higher risk and sets the routing of its own level', () => {
    const present = ['fever', 'bleeding', 'headache', 'chills']
    const exposures = ['contact_dead_body']
    // Establishes the state before the declaration; without NATIONAL here, the change to PHEOC
    // below would prove nothing.
    expect(analyse(present, { exposures }).ihr_risk.routing_level).toBe('NATIONAL')
    const declared = analyse(present, { exposures, options: declare('malaria_uncomplicated') })
    // Malaria is not gated by bleeding, so it is declared at HIGH. That cannot lower the CRITICAL
    // risk, but it does set the routing to PHEOC.
    expect(declared.ihr_risk).toMatchObject({ risk_level: 'CRITICAL', routing_level: 'PHEOC' })
    expect(declared.ihr_risk.triggered_rules.at(-1)).toBe('OFFICER_DECLARED_SUSPICION')
  })

  it('of an unknown or retired disease only raises the alert', () => {
    // With no current disease to put on the list, the override is neither accepted nor rejected,
    // and neither property may exist. The alert does not depend on that outcome.
    const result = analyse(['fever', 'cough'], { options: declare('mpox') })
    expect(result.ihr_notification_required).toBe(true)
    expect(result).not.toHaveProperty('officer_override_accepted')
    expect(result).not.toHaveProperty('officer_override_rejected')
  })

  it('is explained, and refused with the evidence it lacks', () => {
    // The functions are taken off the engine and called on their own, so they must not rely on
    // this.
    const { getOfficerOverrideEligibility: ask, buildOfficerOverrideExplanation: explain } = DISEASES.engine
    expect(ask('measles', ['fever', 'rash_maculopapular'])).toEqual({
      selectable: false,
      reason:
        'Measles requires at least one of: cough, coryza, conjunctivitis. None of these are recorded for this traveller — the declaration is not supported by the entered evidence.',
      required_evidence: { symptoms: ['cough', 'coryza', 'conjunctivitis'], exposures: [] },
    })
    // Fever is missing here and cough is present: one sign of the required group, together with
    // the rash, is enough to make measles selectable.
    expect(ask('measles', ['cough', 'rash_maculopapular'])).toMatchObject({ selectable: true })
    expect(ask('cluster_of_deaths', ['fever']).reason).toBe(
      'Cluster of deaths in the community has no high-weight signal recorded for this traveller.',
    )
    // The score is the plain sum of its parts: 18 + 12 + 10 = 40 for symptoms, 14 for the exposure
    // and 30 for the override make 84. The rationale lists the symptoms by falling weight, not in
    // the order given.
    expect(
      explain('measles', ['cough', 'fever', 'rash_maculopapular'], ['contact_with_rash_case']),
    ).toMatchObject({
      final_score: 84,
      confidence_band: 'high',
      rationale: [
        'Officer-declared suspicion: Measles.',
        'Symptoms scoring for this disease (40 pts total): rash_maculopapular +18, fever +12, cough +10.',
        'Exposures scoring for this disease (14 pts total): contact_with_rash_case +14.',
        'Officer-override boost: +30 pts.',
        'Final score: 84/100 (band: high).',
      ],
    })
    // Without any evidence only the 30 points of the override remain. An id that is no current
    // disease has nothing to explain and gives null.
    expect(explain('measles', [])).toMatchObject({ final_score: 30, confidence_band: 'low' })
    expect(explain('mpox', [])).toBeNull()
  })
})

describe('look-ups', () => {
  it('find retired diseases unless told otherwise', () => {
    // Old records may still name a retired disease, so a plain look-up finds it; the option has to
    // be set to leave it out. A missing id gives null and does not throw.
    expect(DISEASES.getDiseaseById('mpox')?.name).toContain('legacy')
    expect(DISEASES.getDiseaseById('mpox', { includeLegacy: false })).toBeNull()
    expect(DISEASES.getDiseaseById(undefined)).toBeNull()
    expect(DISEASES.getWHOCaseDefinition('mpox')?.source).toContain('WHO Mpox Case Definition')
  })

  it('turn visited countries into the diseases endemic there', () => {
    // Three diseases keep the expected list short enough to compare exactly, order included;
    // leprosy has to stay out.
    const small = engineOver('ebola_virus_disease', 'polio', 'leprosy')
    // Countries may be bare codes or objects, and lower case is accepted. Transit counts as a
    // visit, and an entry without a code is passed over.
    expect(small.buildOutbreakContext(['cd', { country_code: 'PK', travel_role: 'TRANSIT' }, {}])).toEqual([
      'polio',
      'ebola_virus_disease',
    ])
    expect(small.buildOutbreakContext([{ country_code: '' }])).toEqual([])
  })

  it('answer a case definition from the national list where there is no other', () => {
    // Leprosy has no stored definition, so the answer is built from the national list, with the
    // source made from the reference '#leprosy'. An id that matches no record ends in null.
    expect(DISEASES.getWHOCaseDefinition('leprosy')).toMatchObject({
      probable: null,
      source: 'Dornesa IDSR Annex 1A (#leprosy)',
    })
    expect(DISEASES.getWHOCaseDefinition('scurvy')).toBeNull()
  })

  it('tell the kinds of thresholds apart', () => {
    // The pattern for a single case is anchored at the start and needs a 1 there, so '3 confirmed
    // cases/ ...' falls through to the pattern per facility.
    expect(DISEASES.evaluateIDSRThresholds('measles')).toEqual({
      alert: { measurable: true, kind: 'single_case', text: '1 confirmed case' },
      epidemic: {
        measurable: false,
        kind: 'aggregate_per_facility',
        text: '3 confirmed cases/ District hospital/ month',
      },
    })
    expect(DISEASES.evaluateIDSRThresholds('cluster_of_deaths')?.alert.kind).toBe('narrative')
    // The retired disease still gets an answer; its alert has no text to match, which gives
    // 'unknown' and not 'narrative'.
    expect(DISEASES.evaluateIDSRThresholds('mpox')?.alert.kind).toBe('unknown')
  })
})

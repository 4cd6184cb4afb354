import { reactive } from 'vue'
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { DISEASES } from '@/intelligence/diseases'
import { emptyCaseForm, type CaseFormState } from '../caseFormState'
import { chooseDisposition } from '../disposition/dispositionRules'
import { ensureSymptomRows, enterTemperature, tapSymptom } from '../symptoms/symptomRows'
import { createAnalysis } from './analysis'
import { buildScoreExplanation, factorWeightText } from './diseaseDetail'
import { createOfficerOverride } from './declaredDiseases'

vi.mock('@/services/callNotifier', () => ({ callNotifier: vi.fn(async () => {}) }))
const { callNotifier } = await import('@/services/callNotifier')

beforeEach(() => {
  for (const level of ['log', 'warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {})
  vi.mocked(callNotifier).mockClear()
})

function openForm(...present: string[]) {
  const state: CaseFormState = reactive(emptyCaseForm())
  state.caseUuid = 'case'
  ensureSymptomRows(state)
  for (const code of present) tapSymptom(state, code)
  const saves = {
    save: async () => ({}) as never,
    whileBusy: (work: () => Promise<void>) => work(),
  }
  const analysis = createAnalysis(state, saves, () => {}, vi.fn())
  const override = createOfficerOverride(state, analysis.rerunAnalysisWithOfficerDiseases)
  return { state, ...analysis, ...override }
}

it.each([
  // The thermometer alone makes a traveller with a stiff neck or a rash a case of its own.
  { temperature: 39.5, signs: ['stiff_neck', 'altered_consciousness'], syndrome: 'MENINGITIS_ENCEPHALITIS' },
  { temperature: null, signs: ['severe_dehydration', 'diarrhea'], syndrome: 'ACUTE_WATERY_DIARRHOEA' },
  // Bird flu, severe pneumonia and Marburg fever only fill the list here.
  { temperature: 36.8, signs: ['coryza', 'sore_throat'], syndrome: 'ACUTE_FEBRILE_ILLNESS' },
  { temperature: 36.8, signs: ['coryza', 'sore_throat', 'cough'], syndrome: 'ACUTE_FEBRILE_ILLNESS' },
  { temperature: 36.8, signs: ['bleeding'], syndrome: 'ACUTE_FEBRILE_ILLNESS' },
  { temperature: 37, signs: ['paralysis_acute_flaccid'], syndrome: 'ACUTE_FLACCID_PARALYSIS' },
])('classifies $signs at $temperature °C as $syndrome', async ({ temperature, signs, syndrome }) => {
  const form = openForm(...signs)
  enterTemperature(form.state, temperature)
  await form.saveStep3AndAnalyse()
  expect(form.state).toMatchObject({ currentStep: 4, disposition: { syndrome_classification: syndrome } })
  expect(form.state.suspectedDiseases[0]).toMatchObject({ rank_order: 1, secondary_screening_id: 'case' })
})

it('releases who has no sign, unless the officer disagrees', async () => {
  const form = openForm()
  await form.saveStep3AndAnalyse()
  const released = {
    syndrome_classification: 'ACUTE_FEBRILE_ILLNESS',
    risk_level: 'LOW',
    final_disposition: 'RELEASED_NO_CONDITION',
  }
  expect(form.state.disposition).toMatchObject(released)
  form.disputeNonCase(true)
  expect(form.state.disposition.final_disposition).toBe('')
  chooseDisposition(form.state, 'QUARANTINED')
  await form.saveStep3AndAnalyse()
  expect(form.state.disposition.final_disposition).toBe('QUARANTINED')
})

describe('a result lasts as long as the answers that it was made from', () => {
  const code = 'CONTACT_DEAD_BODY'
  const nothing = {
    currentResult: null,
    algorithmResult: null,
    suspectedDiseases: [],
    disposition: { syndrome_classification: '', risk_level: '', final_disposition: '' },
  }

  it.each<[string, (state: CaseFormState) => void]>([
    ['a symptom', (state) => tapSymptom(state, 'cough')],
    ['the temperature', (state) => enterTemperature(state, '39.4')],
    [
      'an exposure',
      ({ exposures }) => (exposures[code] = { exposure_code: code, response: 'YES', details: null }),
    ],
    ['a country', ({ travelCountries }) => travelCountries.push({ country_code: 'QB' } as never)],
  ])('and %s that changes takes it away, with the release that it chose', async (_name, change) => {
    const form = openForm()
    enterTemperature(form.state, 37)
    await form.saveStep3AndAnalyse()
    expect(form.state.disposition.final_disposition).toBe('RELEASED_NO_CONDITION')
    change(form.state)
    expect(form.state).toMatchObject(nothing)
    form.analyseAgain()
    expect(form.state).toMatchObject(nothing)
  })

  it('and what changes nothing for the engine leaves it', async () => {
    const form = openForm('cough', 'headache')
    await form.saveStep3AndAnalyse()
    form.state.symptoms.cough!.onset_date = '2026-03-01'
    form.state.exposures[code] = { exposure_code: code, response: 'NO', details: null }
    form.state.travelCountries.push({ country_code: '' } as never)
    expect(form.state.currentResult).not.toBeNull()
  })
})

it('goes on without a ranking when the engine fails', async () => {
  const form = openForm('cough')
  vi.spyOn(DISEASES, 'getEnhancedScoreResult').mockImplementation(() => {
    throw new Error('A record is damaged')
  })
  await form.saveStep3AndAnalyse()
  expect(form.state).toMatchObject({
    currentStep: 4,
    suspectedDiseases: [],
    disposition: { syndrome_classification: 'ACUTE_FEBRILE_ILLNESS', risk_level: 'MEDIUM' },
  })
  expect(callNotifier).not.toHaveBeenCalled()
})

describe("an officer's declaration", () => {
  const declare = (form: ReturnType<typeof openForm>, id: string) =>
    form.declareOfficerDisease(form.declarableDiseases.value.find((disease) => disease.id === id) ?? null)
  const notices = () =>
    vi.mocked(callNotifier).mock.calls.filter(([name]) => name === 'notifyOverrideApplied')

  it('counts when the evidence allows it, and goes without a trace', async () => {
    const form = openForm('bleeding', 'jaundice', 'headache')
    enterTemperature(form.state, 38.5)
    await form.saveStep3AndAnalyse()
    const algorithm = form.state.algorithmResult!
    declare(form, 'yellow_fever')
    declare(form, 'cchf')
    expect(form.state.officerOverride.addedDiseases).toEqual(['yellow_fever', 'cchf'])
    expect(form.state.disposition).toMatchObject({
      risk_level: 'CRITICAL',
      syndrome_classification: 'ACUTE_JAUNDICE_SYNDROME',
    })
    expect(form.state.suspectedDiseases).toMatchObject([
      { disease_code: 'yellow_fever', rank_order: 1, reasoning: 'OFFICER_CLINICAL_OVERRIDE' },
      { disease_code: 'cchf', rank_order: 2 },
    ])
    expect(form.declarableDiseases.value.map(({ id }) => id)).not.toContain('yellow_fever')

    form.removeOfficerDisease(0)
    form.removeOfficerDisease(0)
    expect(form.state.currentResult).toBe(algorithm)
    expect(form.state.disposition.risk_level).toBe(algorithm.ihr_risk.risk_level)
    expect(form.state.suspectedDiseases.map(({ disease_code }) => disease_code)).toEqual(
      algorithm.top_diagnoses.slice(0, 3).map(({ disease_id }) => disease_id),
    )
    expect(notices()).toHaveLength(1)
    declare(form, 'yellow_fever')
    expect(notices()).toHaveLength(2)
  })

  it('of a haemorrhagic fever is as critical in the result as in the case', async () => {
    const form = openForm('bleeding', 'jaundice')
    await form.saveStep3AndAnalyse()
    expect(form.state.disposition.risk_level).toBe('LOW')
    declare(form, 'yellow_fever')
    expect(form.state).toMatchObject({
      currentResult: { ihr_risk: { risk_level: 'CRITICAL' } },
      disposition: { risk_level: 'CRITICAL' },
    })
  })

  it('is refused without evidence, and beyond the third', async () => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    const form = openForm('bleeding', 'jaundice', 'diarrhea', 'vomiting', 'rash_maculopapular', 'cough')
    enterTemperature(form.state, 38.5)
    await form.saveStep3AndAnalyse()
    declare(form, 'polio')
    expect(form.state.overrideMessage).toContain('olio')
    expect(form.state.officerOverride.addedDiseases).toEqual([])
    vi.advanceTimersByTime(7000)
    expect(form.state.overrideMessage).toBe('')

    form.state.officerOverride.addedDiseases = ['yellow_fever', 'lassa_fever', 'cchf']
    declare(form, 'measles')
    expect(form.state.overrideMessage).toMatch(/^Officer override is limited to three/)
    expect(form.state.officerOverride.addedDiseases).toHaveLength(3)
    vi.useRealTimers()
  })

  it('takes nothing away when the engine fails over it', async () => {
    const form = openForm('bleeding', 'headache')
    enterTemperature(form.state, 39)
    await form.saveStep3AndAnalyse()
    const found = form.state.currentResult
    const disposition = { ...form.state.disposition }
    expect(disposition.risk_level).toBe('CRITICAL')
    vi.spyOn(DISEASES, 'getEnhancedScoreResult').mockImplementation(() => {
      throw new Error('A record is damaged')
    })
    form.state.officerOverride.addedDiseases = ['cholera']
    form.rerunAnalysisWithOfficerDiseases()
    expect(form.state.currentResult).toBe(found)
    expect(form.state.disposition).toEqual(disposition)
  })

  it('drops what the engine refuses in the end', async () => {
    const form = openForm('bleeding', 'headache')
    await form.saveStep3AndAnalyse()
    // The sign behind the declaration is taken back before the next look.
    form.state.officerOverride.addedDiseases = ['lassa_fever']
    form.state.symptoms.bleeding!.is_present = 0
    await form.saveStep3AndAnalyse()
    expect(form.state.officerOverride.addedDiseases).toEqual([])
    expect(form.state.currentResult).toMatchObject({
      officer_override_rejected: { disease_id: 'lassa_fever' },
    })
    expect(form.state.currentResult!.global_flags).toContain('OFFICER_OVERRIDE_REJECTED_VHF_NO_BLEEDING')
  })
})

it('explains a score by the terms that count', () => {
  const candidate = {
    final_score: 61,
    probability_like_percent: 40.5,
    matched_symptoms: ['fever', 'cough'],
    matched_hallmarks: ['cough'],
    score_breakdown: { gate_score: 12, symptom_score: 32, exposure_score: 0, vhf_bleeding_gate: -12 },
  }
  expect(buildScoreExplanation(candidate as never)).toBe(
    'Final score: 61/100 (40.5% probability). Gate passed (+12). Matched 2 symptom(s) totalling +32 pts. ' +
      '1 hallmark sign(s) recorded. VHF gate demoted score by -12 (IDSR Annex 1A — fever AND bleeding both required).',
  )
  expect(buildScoreExplanation({ final_score: 0 } as never)).toBe('Final score: 0/100.')
  const [code, weight] = Object.entries(
    (DISEASES.getDiseaseById('cholera') as { symptom_weights: object }).symptom_weights,
  )[0]!
  expect(factorWeightText('symptom', code, { disease_id: 'cholera' })).toBe(String(weight))
  expect(factorWeightText('symptom', 'toString', { disease_id: 'cholera' })).toBe('·')
})

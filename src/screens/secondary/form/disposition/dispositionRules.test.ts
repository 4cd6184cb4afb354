import { describe, expect, it, vi } from 'vitest'
import type { CaseSuspectedDisease, RiskLevel } from '@/db/recordTypes'
import type { EnhancedScoreResult } from '@/intelligence/engine/engineTypes'
import { emptyCaseForm, type CaseFormState } from '../caseFormState'
import { chooseDisposition, dispositionGaps, toggleAction } from './dispositionRules'
import { recommendedActions } from './recommendedActions'
import { buildCaseAlert, ruleBasedAlert } from './ruleBasedAlert'

interface Evidence {
  risk?: RiskLevel
  syndrome?: string
  /** The engine's leading disease; without one the engine found none, with null there was no analysis. */
  leading?: string | null
  points?: number
  flags?: string[]
  suspected?: string
  ihr?: Partial<EnhancedScoreResult['ihr_risk']>
}

function formWith(evidence: Evidence): CaseFormState {
  const { risk, syndrome = '', leading, points = 50, flags = [], suspected, ihr } = evidence
  const state = emptyCaseForm()
  if (risk) state.disposition.risk_level = risk
  state.disposition.syndrome_classification = syndrome
  if (leading !== null)
    state.currentResult = {
      top_diagnoses: leading ? [{ disease_id: leading, final_score: points }] : [],
      global_flags: flags,
      ihr_risk: ihr ?? {},
    } as unknown as EnhancedScoreResult
  if (suspected) state.suspectedDiseases = [{ disease_code: suspected } as CaseSuspectedDisease]
  return state
}

describe('what is recommended', () => {
  const shortOf = (evidence: Evidence) =>
    recommendedActions(formWith(evidence)).map(({ code, urgency }) => `${code} ${urgency}`)

  it('is no release for who touched a dead body, nor for whom the officer thinks ill', () => {
    const exposed = formWith({ risk: 'LOW' })
    const exposure_code = 'CONTACT_DEAD_BODY'
    exposed.exposures[exposure_code] = { exposure_code, response: 'YES', details: null }
    expect(recommendedActions(exposed)).toEqual([])
    const disputed = formWith({ risk: 'LOW' })
    disputed.officerOverride.overrideNonCase = true
    expect(recommendedActions(disputed)).toEqual([])
  })

  it.each<[string, Evidence, string[]]>([
    [
      'cholera',
      { leading: 'cholera', risk: 'HIGH' },
      [
        'REFERRAL_HEALTH_FACILITY now',
        'SPECIMEN_COLLECTION now',
        'CASE_INVESTIGATION now',
        'IHR_NOTIFICATION_INITIATED now',
      ],
    ],
    [
      'a disease that the protocols call by a short name',
      { leading: 'malaria_severe', risk: 'MEDIUM' },
      ['SPECIMEN_COLLECTION routine', 'REFERRAL_HEALTH_FACILITY routine'],
    ],
    [
      'a syndrome without a disease that has a protocol',
      { leading: 'rubella', syndrome: 'RASH_FEVER', risk: 'HIGH' },
      [
        'ISOLATION_PRECAUTIONS now',
        'CASE_INVESTIGATION 24h',
        'SPECIMEN_COLLECTION 24h',
        'CONTACT_TRACING_INITIATED 24h',
        'IHR_NOTIFICATION_INITIATED 24h',
      ],
    ],
    [
      'nothing known but a critical risk',
      { risk: 'CRITICAL' },
      [
        'ISOLATION_PRECAUTIONS now',
        'IHR_NOTIFICATION_INITIATED now',
        'REFERRAL_HEALTH_FACILITY now',
        'CASE_INVESTIGATION now',
      ],
    ],
    ['nothing at all', { risk: 'LOW' }, ['NO_ACTION_REQUIRED routine']],
    [
      'a cold, with which bird flu only fills the list',
      { leading: 'influenza_new_subtype_zoonotic', points: 16, risk: 'LOW' },
      ['NO_ACTION_REQUIRED routine'],
    ],
    [
      'a sudden paralysis, however few points polio has',
      { leading: 'polio', points: 19, flags: ['AFP_SURVEILLANCE_ACTIVATED'], risk: 'LOW' },
      ['CASE_INVESTIGATION now', 'SPECIMEN_COLLECTION now', 'IHR_NOTIFICATION_INITIATED now'],
    ],
    ['a moderate risk without a cause', { risk: 'MEDIUM' }, []],
    ['no analysis', { leading: null, risk: 'CRITICAL' }, []],
  ])('for %s', (_name, evidence, expected) => {
    expect(shortOf(evidence)).toEqual(expected)
  })
})

describe('the alert', () => {
  it.each<[string, Evidence, string | null]>([
    [
      'that the engine demands',
      {
        leading: 'cchf',
        risk: 'CRITICAL',
        ihr: { ihr_alert_required: true, triggered_rules: ['VHF_1'], routing_level: 'NATIONAL' },
      },
      'VHF_1 → NATIONAL',
    ],
    [
      'that the engine demands without a rule',
      { risk: 'HIGH', ihr: { ihr_alert_required: true, triggered_rules: [] } },
      'CASE_HIGH → PHEOC',
    ],
    ['of a critical case', { risk: 'CRITICAL', suspected: 'measles' }, 'CRITICAL_RISK_CASE → PHEOC'],
    [
      'of a priority disease',
      {
        risk: 'HIGH',
        suspected: 'cholera',
        syndrome: 'ACUTE_WATERY_DIARRHOEA',
        ihr: { routing_level: 'DISTRICT', triggered_rules: ['CRITICAL_VITALS'] },
      },
      'PRIORITY1_CHOLERA → PHEOC',
    ],
    [
      'of a haemorrhagic fever',
      { risk: 'HIGH', suspected: 'ebola_virus_disease', syndrome: 'ACUTE_HAEMORRHAGIC_FEVER' },
      'HIGH_RISK_ACUTE_HAEMORRHAGIC_FEVER → NATIONAL',
    ],
    ['of any other high risk', { risk: 'HIGH' }, 'HIGH_RISK_CASE → DISTRICT'],
    ['of a moderate risk, which is none,', { risk: 'MEDIUM', suspected: 'cholera' }, null],
    ['without a risk, which is none,', { leading: null }, null],
  ])('%s is raised as the officer reads it', (_name, evidence, expected) => {
    vi.spyOn(console, 'log').mockImplementation(() => {})
    const form = formWith(evidence)
    const read = ruleBasedAlert(form)
    const raised = buildCaseAlert(form, { id: 6 })
    expect([
      read && `${read.alertCode} → ${read.routedTo}`,
      raised && `${raised.alert_code} → ${raised.routed_to_level}`,
    ]).toEqual([expected, expected])
  })

  it('names what the engine suspects, and carries the notes', () => {
    vi.spyOn(console, 'log').mockImplementation(() => {})
    const state = formWith({ leading: 'lassa_fever', risk: 'CRITICAL' })
    state.currentResult!.top_diagnoses.push(
      { disease_id: 'cchf' } as never,
      { disease_id: 'cholera' } as never,
    )
    state.disposition.officer_notes = 'Seen by the nurse.'
    expect(buildCaseAlert(state, { id: 6 })).toMatchObject({
      alert_title: 'Suspected Viral Haemorrhagic Fever (VHF) / Viral Haemorrhagic Fever (VHF) / Cholera',
      alert_details: 'Seen by the nurse.',
      created_by_user_id: 6,
      status: 'OPEN',
    })
  })
})

it('says what is still to be done before a case can be saved, a grave one isolated or referred', () => {
  const state = formWith({ risk: 'HIGH', syndrome: 'ACUTE_FEBRILE_ILLNESS' })
  const gaps = () => dispositionGaps(state)
  expect(gaps()).toHaveLength(4)
  toggleAction(state, 'CASE_INVESTIGATION')
  chooseDisposition(state, 'QUARANTINED')
  state.disposition.officer_notes = 'Calm.'
  expect(gaps()).toEqual(['Isolate or refer first'])
  toggleAction(state, 'REFERRAL_HEALTH_FACILITY')
  expect(gaps()).toEqual([])
  // Chosen for another verdict than the one that stands now.
  state.disposition.risk_level = 'CRITICAL'
  expect(gaps()).toEqual(['Confirm the disposition'])
  chooseDisposition(state, 'QUARANTINED')
  state.disposition.officer_notes = '  '
  expect(gaps()).toEqual(['Write the officer notes'])
  state.algorithmResult = state.currentResult = { is_non_case: true } as EnhancedScoreResult
  state.officerOverride.overrideNonCase = true
  expect(gaps()[0]).toBe('Say why you disagree')
  state.officerOverride.overrideNote = 'Looks unwell.'
  expect(gaps()).toEqual(['Write the officer notes'])
  state.currentResult = null
  expect(gaps()[0]).toBe('Analyse the answers first')
})

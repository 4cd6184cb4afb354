import { describe, expect, it } from 'vitest'
import type { ScoredCase } from './clinicalPicture'
import { casePatternAlerts } from './patternAlerts'
import { asScored } from './registerCodes'
import { caseRiskBreakdown, computeCaseRiskScore } from './riskScore'

const exposures = (answers: Record<string, string>) =>
  Object.entries(answers).map(([exposure_code, response]) => ({ exposure_code, response }))
const symptoms = (...codes: string[]) => codes.map((symptom_code) => ({ symptom_code, is_present: 1 }))

const GRAVEST: ScoredCase = {
  temperature_value: 40,
  oxygen_saturation: 85,
  pulse_rate: 140,
  respiratory_rate: 35,
  bp_systolic: 80,
  emergency_signs_present: 1,
  syndrome_classification: 'VHF',
  symptoms: symptoms('FEVER', 'COUGH', 'BLEEDING', 'VOMITING', 'HEADACHE', 'CHILLS', 'RASH'),
  exposures: exposures({ KNOWN_CASE_CONTACT: 'YES', SICK_PERSON_CONTACT: 'YES', LAB_EXPOSURE: 'YES' }),
}

describe('the score', () => {
  it.each<[string, ScoredCase, score: number]>([
    ['nothing recorded', {}, 0],
    ['a fever in Fahrenheit', { temperature_value: 101.3, temperature_unit: 'F' }, 12],
    ['a temperature that nobody survives', { temperature_value: 46 }, 0],
    ['hypothermia', { temperature_value: 34.9 }, 10],
    ['each vital sign by its first band', { oxygen_saturation: 92, pulse_rate: 125, bp_systolic: 95 }, 16],
    ['a vital sign that is no number', { pulse_rate: 'fast' }, 0],
    ['an unknown contact for less', { exposures: exposures({ KNOWN_CASE_CONTACT: 'UNKNOWN' }) }, 2],
    ['an exposure outside the table', { exposures: exposures({ VECTOR_TICK: 'YES' }) }, 3],
    ['exposures up to their ceiling', { exposures: GRAVEST.exposures }, 16],
    ['everything at once', GRAVEST, 100],
  ])('counts %s', (_name, open, score) => {
    expect(computeCaseRiskScore(open)).toBe(score)
  })

  it('says in its factors what it counted', () => {
    const open = {
      temperature_value: 101.3,
      temperature_unit: 'F',
      oxygen_saturation: 92,
      pulse_rate: 125,
      syndrome_classification: 'BLOODY_DIARRHEA',
      symptoms: [...symptoms('COUGH'), { symptom_code: 'RASH', is_present: 0 }],
      exposures: exposures({ KNOWN_CASE_CONTACT: 'YES', FUNERAL_BURIAL: 'UNKNOWN', LAB_EXPOSURE: 'NO' }),
    }
    expect(caseRiskBreakdown(open)).toEqual([
      { label: 'Temperature', score: 12, max: 20, pct: 60, color: '#D32F2F', note: 'Fever 38.5 C' },
      { label: 'Vital Signs', score: 8, max: 15, pct: 53, color: '#D32F2F', note: 'SpO2 92%, Pulse 125' },
      { label: 'Symptoms', score: 2, max: 12, pct: 17, color: '#388E3C', note: '1 symptom present' },
      {
        label: 'Exposure Risk',
        score: 10,
        max: 16,
        pct: 63,
        color: '#D32F2F',
        note: '1 positive (1 high-tier), 1 unknown (30% weight)',
      },
      { label: 'Syndrome', score: 7, max: 15, pct: 47, color: '#F57C00', note: 'BLOODY DIARRHEA' },
      { label: 'Emergency Signs', score: 0, max: 10, pct: 0, color: '#388E3C', note: null },
    ])
    expect([computeCaseRiskScore(null), caseRiskBreakdown(null), casePatternAlerts(null)]).toEqual([
      0,
      [],
      [],
    ])
  })
})

describe('the pattern alerts', () => {
  const unsure = { exposures: exposures({ KNOWN_CASE_CONTACT: 'UNKNOWN' }) }
  const feverish = { temperature_value: 38.9, syndrome_classification: 'VHF' }
  const funeral = exposures({ FUNERAL_BURIAL: 'YES' })
  const emergency = { emergency_signs_present: 1, case_status: 'CLOSED' }

  it.each<[string, ScoredCase, titles: string[]]>([
    ['a healthy traveller', {}, ['Non-Case Assessment']],
    ['one who is not sure', unsure, ['Non-Case Assessment', 'Asymptomatic uncertain-risk Contact']],
    ['the same, finished', { ...unsure, case_status: 'CLOSED' }, ['Non-Case Assessment']],
    ['influenza at 38.0 °C', { temperature_value: 38, syndrome_classification: 'ILI' }, []],
    [
      'influenza at 37.9 °C',
      { temperature_value: 37.9, syndrome_classification: 'ILI' },
      ['ILI Without Documented Fever'],
    ],
    [
      'haemorrhagic fever without a sign of it',
      { syndrome_classification: 'VHF' },
      ['VHF Classification Without Cardinal Signs'],
    ],
    [
      'haemorrhagic fever after a funeral',
      { ...feverish, exposures: funeral },
      ['Suspected VHF — Epidemiological Link'],
    ],
    [
      'the same with bleeding',
      { ...feverish, exposures: funeral, symptoms: symptoms('bleeding') },
      ['Probable VHF — Full Criteria Met'],
    ],
    [
      'haemorrhagic fever of one who is not sure',
      { ...feverish, ...unsure },
      ['Suspected VHF — Unconfirmed Epi Link'],
    ],
    [
      'an emergency that went to hospital',
      { ...emergency, final_disposition: 'REFERRED_HEALTH_FACILITY' },
      ['Emergency Signs Present'],
    ],
    [
      'an emergency handed to the response team',
      { ...emergency, final_disposition: 'REFERRED_DRRT' },
      ['Emergency Signs — No Referral on Closure', 'Emergency Signs Present'],
    ],
    [
      'failing vital signs, worst first in the order of the rules',
      {
        temperature_value: 40,
        oxygen_saturation: 85,
        bp_systolic: 80,
        pulse_rate: 140,
        respiratory_rate: 35,
      },
      [
        'High Fever (40.0 C)',
        'Critical Hypoxemia (SpO2 85%)',
        'Hypotension (BP 80 mmHg)',
        'Severe Tachycardia (140 bpm)',
        'Tachypnea (RR 35/min)',
      ],
    ],
    [
      'a critical case left open',
      { risk_level: 'CRITICAL', case_status: 'OPEN', temperature_value: 37.8 },
      ['Critical Case Not Dispositioned'],
    ],
    [
      'a critical case closed and forgotten',
      { risk_level: 'CRITICAL', case_status: 'CLOSED', temperature_value: 37.8, followup_required: 0 },
      ['Critical Case Closed — No Follow-up'],
    ],
  ])('for %s', (_name, open, titles) => {
    expect(casePatternAlerts(open).map(({ title }) => title)).toEqual(titles)
  })

  it('reads cases in the codes that the case form writes', () => {
    const open = asScored({
      syndrome_classification: 'SEVERE_ACUTE_RESPIRATORY_INFECTION',
      final_disposition: 'RELEASED_UNDER_FOLLOWUP',
      risk_level: 'CRITICAL',
      temperature_value: 38.2,
      oxygen_saturation: 91,
      symptoms: symptoms('cough', 'coryza'),
      exposures: exposures({ CONTACT_PERSON_INFECTIOUS: 'YES', CONTACT_DEAD_BODY: 'YES' }),
    })
    expect(casePatternAlerts(open)).toMatchObject([
      {
        title: 'Symptomatic High-Risk Contact Released',
        desc: expect.stringContaining(
          '2 exposures (including known case contact) and 2 symptoms but was RELEASED',
        ),
      },
      { title: 'Critical Risk Released' },
      { title: 'WHO SARI Case Definition Match', desc: expect.stringContaining('low SpO2 (91%)') },
      { title: 'Symptomatic Known Case Contact' },
    ])
    expect(computeCaseRiskScore(open)).toBe(6 + 8 + 4 + 13 + 8)
  })
})

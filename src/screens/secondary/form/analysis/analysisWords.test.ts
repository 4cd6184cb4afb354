import { describe, expect, it } from 'vitest'
import type { RiskLevel } from '@/db/recordTypes'
import { analyseTraveller } from '@/intelligence/analyseTraveller'
import type { DiagnosisCandidate, EnhancedScoreResult } from '@/intelligence/engine/engineTypes'
import { emptyCaseForm } from '../caseFormState'
import { ensureSymptomRows } from '../symptoms/symptomRows'
import {
  endemicZones,
  flagBanners,
  immediateActions,
  levelsToNotify,
  reasoningLines,
  tierTag,
} from './analysisWords'

function traveller(...present: string[]) {
  const state = emptyCaseForm()
  ensureSymptomRows(state)
  for (const code of present) state.symptoms[code]!.is_present = 1
  return state.symptoms
}
const result = analyseTraveller({
  symptoms: Object.values(traveller('fever', 'headache', 'bleeding')),
  exposures: [{ exposure_code: 'CONTACT_DEAD_BODY', response: 'YES' }],
  countries: [],
  vitals: { temperature_value: 38.9 },
})
const withReasons = (...reasoning: string[]): EnhancedScoreResult => ({
  ...result,
  ihr_risk: { ...result.ihr_risk, reasoning },
})

it('orders the haemorrhagic protocol only for a traveller who bleeds', () => {
  const flagged = {
    ...result,
    global_flags: ['UNKNOWN', 'VHF_PROTOCOL_ACTIVATED', 'NEEDS_IMMEDIATE_ISOLATION'],
  }
  expect(flagBanners(flagged, traveller('bleeding'))).toHaveLength(2)
  expect(flagBanners(flagged, traveller('fever'))).toEqual(['⚠ IMMEDIATE ISOLATION REQUIRED'])
})

it('speaks of haemorrhagic fevers only where somebody bleeds', () => {
  const reasons = withReasons(
    'Ebola contact',
    'Acute Haemorrhagic Fever',
    'RiftValley fever',
    'High fever',
    'Sick birds',
    'A cluster',
    'A fourth',
  )
  expect(reasoningLines(reasons, traveller('bleeding'))).toEqual([
    'Ebola contact',
    'Acute Haemorrhagic Fever',
    'RiftValley fever',
  ])
  expect(reasoningLines(reasons, traveller('cough'))).toEqual(['High fever', 'Sick birds', 'A cluster'])
})

it('names a disease that goes round once, whatever stands in brackets', () => {
  const outbreak_context_used = ['ebola_virus_disease', 'marburg_virus_disease', 'cholera']
  expect(endemicZones({ ...result, outbreak_context_used })).toEqual(['Viral Haemorrhagic Fever', 'Cholera'])
})

describe('what to do at once', () => {
  const found = (
    risk_level: RiskLevel,
    ...suspects: [id: string, points: number][]
  ): EnhancedScoreResult => ({
    ...result,
    global_flags: [],
    ihr_risk: { ...result.ihr_risk, risk_level, ihr_alert_required: false },
    top_diagnoses: suspects.map(
      ([disease_id, final_score]) => ({ disease_id, final_score }) as DiagnosisCandidate,
    ),
  })

  it('begins with what the risk demands, whatever the suspects add', () => {
    const orders = immediateActions(found('HIGH', ['measles', 60], ['cholera', 50], ['sari', 40]))
    expect(orders.slice(0, 3)).toEqual([
      'Apply infection prevention precautions.',
      'Refer to health facility for further assessment.',
      'AIRBORNE PRECAUTIONS',
    ])
    expect(orders).toHaveLength(8)
  })

  it('is nothing, and nobody is told, while no suspect is likely', () => {
    const cold = found('LOW', ['influenza_new_subtype_zoonotic', 24], ['polio', 12])
    expect([immediateActions(cold), levelsToNotify(cold)]).toEqual([[], []])
  })

  it.each<[string, string[], boolean]>([
    ['leprosy alone', immediateActions(found('LOW', ['leprosy', 32])), true],
    ['a critical risk', immediateActions(found('CRITICAL', ['leprosy', 32])), false],
    ['measles beside it', immediateActions(found('LOW', ['leprosy', 32], ['measles', 30])), false],
    ['a dangerous contact', immediateActions(found('LOW', ['leprosy', 32]), false), false],
  ])('lets a traveller go on for %s: %#', (_name, orders, mayGo) => {
    expect(orders.some((order) => /no isolation/i.test(order))).toBe(mayGo)
    expect(orders).toContain('Refer for free multidrug therapy')
  })
})

it('shortens a tier', () => expect(tierTag('tier_1_ihr_critical')).toBe('T1 ihr critical'))

import { expect, it } from 'vitest'
import { analyseTraveller } from '@/intelligence/analyseTraveller'
import type { EnhancedScoreResult } from '@/intelligence/engine/types'
import { emptyCaseForm } from '../caseFormState'
import { ensureSymptomRows } from '../symptoms/symptomRows'
import { endemicZones, flagBanners, immediateActions, reasoningLines, tierTag } from './analysisWords'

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

it('lists each action once, eight at most', () => {
  const actions = immediateActions(result)
  expect(new Set(actions).size).toBe(actions.length)
  expect(actions).toHaveLength(8)
  expect(immediateActions({ ...result, top_diagnoses: [] })).toEqual([
    'Initiate immediate isolation with full PPE.',
    'Notify national IHR focal point without delay.',
  ])
})

it('shortens a tier', () => expect(tierTag('tier_1_ihr_critical')).toBe('T1 ihr critical'))

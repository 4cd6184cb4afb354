import { expect, it } from 'vitest'
import { engineOver } from '../testing/smallBase'
import type { ReportedResult } from './reportInputs'

it('writes both reports on a result that an older version stored', () => {
  const stored = {
    top_diagnoses: [{ disease_id: 'cholera', name: 'Cholera', final_score: 72 }],
    ihr_risk: { risk_level: null, routing_level: null },
    syndrome: { syndrome: 'ACUTE_WATERY_DIARRHOEA' },
  } as unknown as ReportedResult
  const engine = engineOver('cholera')
  const audit = engine.buildClinicalReport(stored)
  expect([audit.alert_level, audit.summary.routing]).toEqual(['LOW', 'DISTRICT'])
  expect(audit.plain_text).not.toMatch(/undefined|null/)
  expect(engine.generateClinicalReport(stored)).toMatchObject({ verdict: 'CRITICAL_EMERGENCY' })
})

/*
 * Checks the built-in knowledge data against itself, without running the scoring engine. Ids used
 * in gates, weights, override rules and enrichment tables are looked up in the catalogues and
 * records, and counts, point ranges and text forms are compared with figures pinned here. The
 * constants above the suite split the records by category and build the id sets once; the tests
 * only read them. Many checks collect the offenders into a list and compare it with the expected
 * one, so a failure prints the ids or values at fault.
 */
import { describe, expect, it } from 'vitest'
import { SYMPTOM_CODES } from '@/records/symptomGroups'
import { ENGINE_TO_WHO_SYNDROME } from '../engine/syndromeRules'
import { builtinKnowledge } from './knowledgeBase'
import type { DiseaseRecord, EventRecord, Points } from './knowledgeTypes'

const {
  diseases: records,
  legacy_diseases: legacy,
  engine,
  endemicCountries,
  caseDefinitions,
} = builtinKnowledge
const diseases = records.filter((record): record is DiseaseRecord => record.category === 'disease')
const events = records.filter((record): record is EventRecord => record.category === 'event')
const recordIds = new Set(records.map((record) => record.id))
const symptomIds = new Set(builtinKnowledge.symptom_catalog.map((symptom) => symptom.id))
const exposureCodes = new Set(builtinKnowledge.exposure_catalog.map((exposure) => exposure.id))
const tierIds = Object.keys(builtinKnowledge.priority_tiers)

/**
 * The `!` only quiets the compiler: an id that no disease has gives undefined, and the test then
 * fails on the property access.
 */
const disease = (id: string) => diseases.find((record) => record.id === id)!

/** What is wrong with a map of points: too many or too few entries, or a value out of bounds. */
function misfits(points: Points, [fewest, most]: [number, number], [lowest, highest]: [number, number]) {
  const values = Object.values(points)
  // Both pairs of bounds are inclusive. With [1, 19] and [2, 45], an empty map gives ['0 entries']
  // and { a: 1, b: 2.5, c: 45 } gives [1, 2.5].
  return [
    ...(values.length < fewest || values.length > most ? [`${values.length} entries`] : []),
    ...values.filter((value) => !Number.isInteger(value) || value < lowest || value > highest),
  ]
}

/**
 * The first matching pattern wins, so the order counts. "1 confirmed case / HF / week" fits the
 * first two and is taken as a single case; the last pattern fits any text that isn't blank and has
 * to stay last.
 */
const THRESHOLD_FORMS: [string, RegExp][] = [
  ['single case', /^1\s+(suspected|confirmed)\s+case/i],
  ['per facility', /\d+\s+confirmed\s+cases?\s*\/\s*(district hospital|DH|HF)\s*\/\s*(month|week)/i],
  ['seasonal', /reported cases exceeding expected number/i],
  ['narrative', /\S/],
]

/**
 * Returns the counts in the order of THRESHOLD_FORMS. A blank text matches no form and is counted
 * nowhere, so the sum then falls short of the number of texts.
 */
function countForms(thresholds: string[]): number[] {
  const forms = thresholds.map((text) => THRESHOLD_FORMS.find(([, pattern]) => pattern.test(text))?.[0])
  return THRESHOLD_FORMS.map(([name]) => forms.filter((form) => form === name).length)
}

describe('built-in knowledge base', () => {
  it('holds every record once', () => {
    expect([diseases.length, events.length, legacy.length]).toEqual([53, 3, 11])
    // 53 + 3 + 11 = 67, so a retired disease can't share its id with a live record either.
    expect(new Set([...records, ...legacy].map((record) => record.id)).size).toBe(67)
  })

  it.each(diseases)('scores $id within bounds and on known signs', (record) => {
    const weighted = Object.keys(record.symptom_weights)
    const { required_all = [], required_any, hard_fail_if_absent } = record.gates
    // This checks one direction only: a gate or hallmark sign must carry a weight, but a weighted
    // sign needs no gate. `soft_require_any` is not compared; it can hold exposure codes, such as
    // tick_bite for cchf.
    expect(weighted).toEqual(
      expect.arrayContaining([...required_all, ...required_any, ...hard_fail_if_absent, ...record.hallmarks]),
    )
    expect(record.hallmarks).toEqual(expect.arrayContaining(Object.keys(record.absent_hallmark_penalties)))
    // A sign may count for a disease or against it, not both.
    expect(Object.keys(record.negative_weights).filter((id) => weighted.includes(id))).toEqual([])

    expect(misfits(record.symptom_weights, [1, 19], [2, 45])).toEqual([])
    expect(misfits(record.exposure_weights, [0, 8], [4, 32])).toEqual([])
    // These points are stored with their minus sign, so -16 is the lower bound. The
    // `penalize_diseases` of an override rule are positive numbers instead.
    expect(misfits(record.negative_weights, [0, 6], [-16, -2])).toEqual([])
    expect(misfits(record.onset_modifiers, [0, 1], [3, 6])).toEqual([])
    for (const key of Object.keys(record.onset_modifiers)) {
      expect(key).toMatch(/^days_since_onset_\d+_(to_\d+|or_more)$/)
    }

    const unknown = [
      ...[...weighted, ...Object.keys(record.negative_weights)].filter((id) => !symptomIds.has(id)),
      ...Object.keys(record.exposure_weights).filter((code) => !exposureCodes.has(code)),
    ]
    // An exact list of exceptions: the test fails when another unknown code turns up, and also
    // when one of these enters its catalogue and is no longer unknown.
    const beyondVocabulary: Record<string, string[]> = {
      typhoid_fever: ['constipation'],
      brucellosis: ['livestock_raw_dairy_abattoir'],
    }
    expect(unknown).toEqual(beyondVocabulary[record.id] ?? [])
  })

  it('weighs every sign that a case asks about', () => {
    const weighed = new Set(diseases.flatMap((record) => Object.keys(record.symptom_weights)))
    // A code is reported if the catalogue lacks it or if no disease gives it a positive weight; a
    // negative weight alone does not suffice here.
    expect(SYMPTOM_CODES.filter((code) => !symptomIds.has(code) || !weighed.has(code))).toEqual([])
  })

  it('names every symptom and exposure that the engine should weigh', () => {
    const named = new Set(
      diseases.flatMap((record) => Object.keys({ ...record.symptom_weights, ...record.negative_weights })),
    )
    // Negative weights do count as naming a symptom here. The list is exact and in catalogue
    // order, so weighting one of these four, or moving it in the catalogue, means changing it.
    expect([...symptomIds].filter((id) => !named.has(id))).toEqual([
      'retrosternal_pain',
      'pale_stools',
      'chest_tightness',
      'weight_loss',
    ])
    const weighed = new Set(diseases.flatMap((record) => Object.keys(record.exposure_weights)))
    expect([...exposureCodes].filter((code) => !weighed.has(code))).toEqual([
      'camel_exposure_or_mideast_healthcare',
    ])
  })

  it('keeps the weights that the override rules and guard rails rely on', () => {
    expect(disease('cchf').exposure_weights.tick_bite).toBe(20)
    expect(disease('cchf').gates.soft_require_any).toContain('tick_bite')
    expect(disease('brucellosis').exposure_weights.livestock_raw_dairy_abattoir).toBe(18)
    expect(disease('typhoid_fever').symptom_weights.constipation).toBe(8)
    const lassa = disease('lassa_fever')
    expect(lassa.symptom_weights.fever).toBeLessThan(14)
    // Bleeding may have no weight at all, hence the fallback to 0; fever has no fallback and must
    // be weighted.
    expect(lassa.symptom_weights.bleeding ?? 0).toBeLessThan(14)
    expect(lassa.exposure_weights.rodent_exposure).toBeGreaterThanOrEqual(14)
  })

  it.each(records)('gives officers whole texts for $id', (record) => {
    const [shortest, longest] = record.category === 'event' ? [66, 149] : [73, 275]
    expect(record.case_definition.suspected.length).toBeGreaterThanOrEqual(shortest)
    expect(record.case_definition.suspected.length).toBeLessThanOrEqual(longest)
    expect(tierIds).toContain(record.priority_tier)
    for (const syndrome of record.syndromes) expect(ENGINE_TO_WHO_SYNDROME).toHaveProperty(syndrome)
    // Events lack the fields checked below; the return also narrows `record` to a disease.
    if (record.category === 'event') return
    const counts = [record.key_distinguishers, record.recommended_tests, record.immediate_actions]
    // Index 0 is `key_distinguishers`, which needs 2 to 6 texts; the other two lists need 1 to 4.
    // Reordering `counts` would apply the wrong limits.
    for (const [index, texts] of counts.entries()) {
      expect(texts.length).toBeGreaterThanOrEqual(index === 0 ? 2 : 1)
      expect(texts.length).toBeLessThanOrEqual(index === 0 ? 6 : 4)
      expect(texts.every((text) => text.trim())).toBe(true)
    }
    expect(record.who_basis).toMatch(/\.$/)
    if (record.incubation_days) expect(record.incubation_days.typical).toMatch(/\d/)
  })

  it('words the thresholds so that they can be told apart', () => {
    // Each row adds up to 56, the 53 diseases and 3 events, so no threshold is blank.
    expect(countForms(records.map((record) => record.alert_threshold))).toEqual([37, 2, 6, 11])
    expect(countForms(records.map((record) => record.epidemic_threshold))).toEqual([30, 5, 5, 16])
    // The 3 events have null by type, which leaves 6 diseases without a range.
    expect(records.filter((record) => record.incubation_period_days === null)).toHaveLength(9)
    expect(diseases.filter((record) => /^IDSR Annex 1A — .+\.$/.test(record.who_basis))).toHaveLength(22)
  })

  it('writes override rules on known signs, exposures and diseases', () => {
    for (const { effect, ...rule } of engine.triage_overrides) {
      const signs = [...(rule.when_all ?? []), ...(rule.and_any ?? []), ...(rule.when_any ?? [])]
      expect(signs.filter((id) => !symptomIds.has(id) && !exposureCodes.has(id))).toEqual([])
      // The spread merely merges the keys of two optional maps. Targets may be events as well, but
      // not retired diseases, whose ids are not in `recordIds`.
      const targets = Object.keys({ ...effect.boost_diseases, ...effect.penalize_diseases })
      expect(targets.filter((id) => !recordIds.has(id))).toEqual([])
    }
  })

  it('enriches scored diseases only', () => {
    expect(
      Object.keys({ ...endemicCountries, ...caseDefinitions }).filter((id) => !recordIds.has(id)),
    ).toEqual([])
    expect(Object.keys(caseDefinitions)).toHaveLength(30)
    for (const codes of Object.values(endemicCountries)) {
      // Flags malformed codes and repeats: ['UG', 'KE', 'UG'] gives ['UG']. A double space in a
      // data row is caught too, since splitting on ' ' then yields an empty code.
      expect(
        codes.filter((code, index) => !/^[A-Z]{2}$/.test(code) || codes.indexOf(code) !== index),
      ).toEqual([])
    }
  })
})

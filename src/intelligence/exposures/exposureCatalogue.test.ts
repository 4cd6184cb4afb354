/*
 * Checks the exposure catalogue against its real question data, with no mocks, so a change to the
 * questionnaire can break these tests as well as a change to the code. The cases follow an
 * officer's answers from code lookup through engine codes and risk signals to the written summary.
 * The last two guard the data itself: the grouping into categories and the table of retired codes.
 */
import { describe, expect, it } from 'vitest'
import {
  buildExposureSummary,
  CATEGORY_LABELS,
  getAll,
  getByCode,
  getCategoryGroups,
  getHighRiskSignals,
  LEGACY_CODE_SHIMS,
  mapToEngineCodes,
} from './exposureCatalogue'

const yes = (exposure_code: string) => ({ exposure_code, response: 'YES' })

describe('exposure catalogue', () => {
  // The table covers a retired code with a successor, a current code, a retired one without a
  // successor and a wrong case. The name "constructor" exists on every plain object, so it shows
  // that the lookup doesn't pick up inherited properties.
  it.each([
    ['CAMEL_EXPOSURE', 'ANIMAL_LIVESTOCK_DOMESTIC'],
    ['VECTOR_TICK', 'VECTOR_TICK'],
    ['DATE_PALM_SAP', undefined],
    ['vector_tick', undefined],
    ['constructor', undefined],
    ['', undefined],
  ])('finds the question for code "%s"', (code, found) => {
    // getByCode returns null for an unknown code; the optional chaining turns that into undefined,
    // which is why the table expects undefined.
    expect(getByCode(code)?.code).toBe(found)
  })

  it('gives each engine code of the confirmed exposures once, in the order first met', () => {
    // Only two of these six rows can yield codes. The lower-case "yes" counts, but "Y" does not, a
    // row without a response is no answer, and SOIL_DUST_AEROSOL is confirmed but has no
    // successor.
    const answers = [
      { exposure_code: 'VECTOR_MOSQUITO', response: 'NO' },
      { exposure_code: 'CONTACT_BODY_FLUIDS', response: 'yes' },
      { exposure_code: 'UNSAFE_FOOD_WATER', response: 'Y' },
      { exposure_code: 'RODENT_EXPOSURE' },
      yes('CONTACT_DEAD_BODY'),
      yes('SOIL_DUST_AEROSOL'),
    ]
    expect(mapToEngineCodes(answers)).toEqual([
      'contact_body_fluids',
      'close_contact_case',
      'funeral_or_burial_exposure',
      'healthcare_exposure',
      'contact_dead_body',
    ])
    expect(mapToEngineCodes(undefined)).toEqual([])
  })

  it('puts very high risks first and leaves moderate ones out', () => {
    // The answers are given in the wrong order on purpose: the bite comes first here and must end
    // up behind the dead body.
    const signals = getHighRiskSignals([
      yes('ANIMAL_BITE_SCRATCH'),
      yes('VECTOR_TICK'),
      yes('CONTACT_DEAD_BODY'),
    ])
    expect(signals.map((question) => question.code)).toEqual(['CONTACT_DEAD_BODY', 'ANIMAL_BITE_SCRATCH'])
  })

  it('sums the answers up', () => {
    const summary = buildExposureSummary([
      yes('ANIMAL_BITE_SCRATCH'),
      { exposure_code: 'VECTOR_MOSQUITO', response: 'NO' },
    ])
    expect(summary).toMatchObject({ yes_count: 1, no_count: 1, unknown_count: 0 })
    // The exact text pins the punctuation: the narrative adds a full stop after the high risks but
    // none after the critical flags.
    expect(summary.clinical_narrative).toBe(
      '1 exposure(s) confirmed (YES). HIGH RISK: Bite, scratch, or lick from an animal (within the past 90 days). CRITICAL FLAGS: ANY animal bite in a rabies-endemic country requires PEP assessment — even if vaccinated. Ask for vaccination card.',
    )
    // A retired code must bring the flag of its successor. The expected text is read from the
    // catalogue, so a reworded message doesn't break this check.
    expect(buildExposureSummary([yes('POULTRY_BIRD_EXPOSURE')]).critical_flags).toEqual([
      getByCode('ANIMAL_LIVESTOCK_DOMESTIC')?.critical_message,
    ])
    // An empty list means that answers were recorded and none was a YES, while null means that no
    // record exists. The two must read differently.
    expect(buildExposureSummary([]).clinical_narrative).toBe('No exposures confirmed by officer assessment.')
    expect(buildExposureSummary(null).clinical_narrative).toBe('No exposures recorded.')
  })

  it('groups every question under a heading', () => {
    const groups = getCategoryGroups()
    // Comparing arrays of entries also fixes the order of the headings, which toEqual on plain
    // objects would ignore. The counts add up to 17 questions, so adding or moving one means
    // changing this list.
    expect(Object.entries(groups).map(([category, questions]) => [category, questions.length])).toEqual([
      ['travel_geographic', 1],
      ['person_contact', 4],
      ['healthcare', 2],
      ['animal_zoonotic', 4],
      ['food_water', 1],
      ['vector', 3],
      ['occupational', 1],
      ['community', 1],
    ])
    // Checked in one direction only: each category in use needs a label, but a label may stand
    // without a question, as environmental does.
    for (const category of Object.keys(groups)) expect(CATEGORY_LABELS).toHaveProperty(category)
  })

  it('maps retired codes to current questions only', () => {
    const current = new Set(getAll().map((question) => question.code))
    for (const [retired, successor] of Object.entries(LEGACY_CODE_SHIMS)) {
      // getByCode consults the retired codes first, so a current question whose code also stood in
      // that table could never be found under its own code.
      expect(current.has(retired)).toBe(false)
      if (successor) expect(current.has(successor)).toBe(true)
    }
  })
})

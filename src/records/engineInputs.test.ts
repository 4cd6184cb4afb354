import { describe, expect, it } from 'vitest'
import { collectEngineInputs, feverMarks, type EngineInputSources, type SymptomMark } from './engineInputs'

const marks = (entries: Record<string, SymptomMark['is_present']>): SymptomMark[] =>
  Object.entries(entries).map(([symptom_code, is_present]) => ({ symptom_code, is_present }))

const collect = (symptoms: SymptomMark[], vitals: EngineInputSources['vitals'] = {}) =>
  collectEngineInputs({ symptoms, exposures: [], countries: [], vitals })

describe('feverMarks', () => {
  it.each([
    [37.4, 0, 0],
    [37.5, 1, 0],
    [38.9, 1, 0],
    [39, 0, 1],
    [null, null, null],
  ])('%s °C: fever %s, high fever %s', (celsius, fever, high_fever) => {
    expect(feverMarks(celsius)).toEqual({ fever, high_fever })
  })
})

describe('collectEngineInputs', () => {
  it('passes a high fever as a fever too, and never as "fever ruled out"', () => {
    const { present, absent } = collect(
      marks({ fever: 0, stiff_neck: 1, cough: 0, chills: null, high_fever: 1 }),
      {
        temperature_value: 39.5,
        temperature_unit: 'C',
      },
    )
    expect(present).toEqual(['fever', 'stiff_neck', 'high_fever'])
    expect(absent).toEqual(['cough'])
  })

  it('derives the fever from a reading that nobody has turned into marks yet', () => {
    const unassessed = marks({ fever: null, cough: 1 })
    expect(collect(unassessed, { temperature_value: 38.2 })).toMatchObject({
      present: ['cough', 'fever'],
      absent: ['high_fever'],
    })
    expect(collect(unassessed, { temperature_value: '103.1', temperature_unit: 'F' }).present).toEqual([
      'cough',
      'fever',
      'high_fever',
    ])
    expect(collect(unassessed).absent).toEqual([])
  })

  it('keeps what the officer marked about the fever', () => {
    const reported = collect(marks({ fever: 1 }), { temperature_value: 36.6 })
    expect(reported).toMatchObject({ present: ['fever'], absent: [] })
    expect(collect(marks({ fever: 0 }), { temperature_value: 38 }).absent).toEqual(['fever'])
  })

  it('takes 0 and empty fields as not measured and Fahrenheit unrounded', () => {
    expect(
      collect([], { temperature_value: 0, pulse_rate: '', oxygen_saturation: '96', bp_systolic: 0 }).vitals,
    ).toEqual({
      temperature_c: null,
      oxygen_saturation: 96,
    })
    expect(collect([], { temperature_value: 101.3, temperature_unit: 'F' }).vitals.temperature_c).toBeCloseTo(
      38.5,
      10,
    )
  })

  it('hands on answered exposures and every visited country', () => {
    const inputs = collectEngineInputs({
      symptoms: [],
      vitals: {},
      exposures: [
        { exposure_code: 'VECTOR_TICK', response: 'YES' },
        { exposure_code: 'CONTACT_RASH_CASE', response: null },
      ],
      countries: [{ country_code: 'CD' }, { country_code: 'KE', travel_role: 'TRANSIT' }],
    })
    expect(inputs.exposures).toEqual([{ exposure_code: 'VECTOR_TICK', response: 'YES' }])
    expect(inputs.visited).toEqual([
      { country_code: 'CD', travel_role: 'VISITED' },
      { country_code: 'KE', travel_role: 'TRANSIT' },
    ])
  })
})

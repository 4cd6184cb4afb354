import { describe, expect, it } from 'vitest'
import { changedFields, contradictions, foundSince, isSame, merge, withArrived } from './merge'

const rows = (...codes: string[]) => codes.map((symptom_code) => ({ symptom_code, is_present: 1 }))

describe('merge', () => {
  const base = { phone: '1', notes: 'a', symptoms: rows('fever', 'cough'), place: null }

  it.each([
    ['an old copy takes nothing back', {}, { phone: '2', notes: 'b' }, { phone: '2', notes: 'b' }],
    ['both sides add something', { phone: '3' }, { notes: 'b' }, { phone: '3', notes: 'b' }],
    ['what was emptied stays empty', { phone: null }, { notes: 'b' }, { phone: null, notes: 'b' }],
    [
      'lists go row by row, whatever their keys',
      { symptoms: rows('fever', 'rash') },
      { symptoms: rows('fever', 'cough', 'bleeding').map((row, id) => ({ ...row, id })) },
      { symptoms: ['fever', 'rash', 'bleeding'] },
    ],
    [
      'an emptied list keeps what came since',
      { symptoms: null },
      { symptoms: rows('fever', 'cough', 'rash') },
      { symptoms: ['rash'] },
    ],
  ])('%s', (_name, mine, theirs, expected) => {
    const merged: Record<string, unknown> = merge(base, { ...base, ...mine }, { ...base, ...theirs })
    if (Array.isArray(merged.symptoms) && 'symptoms' in expected)
      merged.symptoms = (merged.symptoms as ReturnType<typeof rows>).map((row) => row.symptom_code)
    expect(merged).toMatchObject(expected)
  })

  it('keeps together what says something only together', () => {
    const place = { district_code: 'A', poe_code: null }
    expect(merge(place, { ...place, district_code: 'B' }, place)).toEqual({ ...place, district_code: 'B' })
    const measured = { temperature_value: 38, temperature_unit: 'C' }
    const there = { temperature_value: 99, temperature_unit: 'F' }
    expect(merge(measured, { ...measured, temperature_value: 39 }, there)).toEqual({
      temperature_value: 39,
      temperature_unit: 'C',
    })
  })

  it('keeps two visits to one country apart', () => {
    const visits = ['March', 'May'].map((arrival_date) => ({
      country_code: 'QL',
      travel_role: 'VISITED',
      arrival_date,
    }))
    expect(merge({ visits: [] }, { visits }, { visits: [] }).visits).toHaveLength(2)
  })
})

/** Present or absent; nothing where nobody has assessed it. */
const assessed = (symptom_code: string, is_present: number | null) => ({
  symptoms: is_present === null ? [] : [{ symptom_code, is_present }],
})

it.each([
  ['an older "No" deletes no finding', 'bleeding', null, 0, 1, 1],
  ['nor does taking back the older "No"', 'bleeding', 0, null, 1, 1],
  ['a finding replaces a "No"', 'bleeding', null, 1, 0, 1],
  ['whoever has seen a finding may take it back', 'bleeding', 1, 0, 1, 0],
  ['and may no longer say anything of it', 'bleeding', 1, null, 1, null],
  ['fever marks go with the reading', 'high_fever', null, 0, 1, 0],
])('%s', (_name, sign, was, own, other, expected) => {
  const [base, mine, theirs] = [was, own, other].map((answer) => assessed(sign, answer))
  const merged = merge(base, mine!, theirs!)
  expect(merged).toEqual(assessed(sign, expected))
  const isOwnGone = own === 0 && expected === 1
  expect(foundSince(mine!, merged)).toEqual(isOwnGone ? [sign] : [])
  expect(contradictions(base, mine!, theirs!)).toEqual(
    own === expected && was !== other && own !== other ? ['symptoms'] : [],
  )
})

it.each(['a case', 'a form'])(
  'lets no reading of a colleague decide about the fever of another in %s',
  (where) => {
    const read = (temperature_value: number, is_present: number) => {
      const mark = { symptom_code: 'fever', is_present }
      return where === 'a case'
        ? { temperature_value, symptoms: [mark] }
        : { vitals: { temperature_value }, symptoms: { fever: mark } }
    }
    expect(merge(read(38.2, 1), read(38.6, 1), read(36.8, 0))).toEqual(read(38.6, 1))
  },
)

it('knows what was changed, and where two changed the same', () => {
  const base = { name: 'A', phone: '', symptoms: rows('fever') }
  const mine = { name: 'B', phone: null, symptoms: rows('fever', 'rash') }
  expect(changedFields(base, mine)).toEqual(['name', 'symptoms'])
  expect(contradictions(base, mine, { ...base, name: 'C', symptoms: rows('fever', 'cough') })).toEqual([
    'name',
  ])
  expect(contradictions(base, mine, { ...base, name: 'B' })).toEqual([])
})

it('knows what has arrived without an answer', () => {
  const base = { name: 'A', phone: '', notes: '', symptoms: rows('fever', 'cough') }
  const sent = { ...base, name: 'B', phone: '1', symptoms: rows('fever', 'rash') }
  const there = { ...base, name: 'C', phone: '1', symptoms: rows('cough', 'rash') }
  expect(withArrived(base, sent, there)).toEqual({
    ...base,
    phone: '1',
    symptoms: rows('fever', 'rash', 'cough'),
  })
  expect(withArrived(base, sent, base)).toEqual(base)
})

it.each([
  [null, '', true],
  [undefined, [], true],
  [{ a: 1, b: 2 }, { b: 2, a: 1 }, true],
  [rows('a', 'b'), rows('b', 'a'), true],
  [['a', 'b'], ['b', 'a'], false],
  [0, null, false],
])('compares %j with %j', (one, other, expected) => expect(isSame(one, other)).toBe(expected))

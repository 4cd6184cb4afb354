/*
 * Checks the boarding pass reader by feeding it texts built from one valid header and one valid
 * leg. Each case changes a single part of that text, so a failure points at the field concerned.
 * The clock is faked before each test because flight dates are resolved against the current day,
 * and the date cases then move it further.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { iataToCountry, parseBCBP } from './bcbp'

/** The one-leg example of the IATA implementation guide, and the same traveller's onward flight. */
const HEADER = 'M1DESMARAIS/LUC       E'
const LEG = 'ABC123 YULFRAAC 0834 226F001A0025 100'
const ONWARD = 'DEF456 FRAGVALH 3664 227C012C0002 100'
/**
 * Overwrites characters at an offset without changing the leg's length of 37, so the fields behind
 * stay in place. Offset 7 is the departure airport, 16 the flight number, 21 the day.
 */
const withLeg = (from: number, text: string) =>
  HEADER + LEG.slice(0, from) + text + LEG.slice(from + text.length)

beforeEach(() => {
  // Months count from zero, so this is 1 September 2025. Day 226 lies 18 days back and resolves to
  // 14 August 2025.
  vi.useFakeTimers({ now: Date.UTC(2025, 8, 1) })
})
afterEach(() => {
  vi.useRealTimers()
})

describe('parseBCBP', () => {
  it('reads a pass of one leg', () => {
    expect(parseBCBP(HEADER + LEG)).toEqual({
      ok: true,
      data: { pax_name: 'LUC DESMARAIS', pax_name_raw: 'DESMARAIS/LUC', n_legs: 1, e_ticket: true },
      legs: [
        {
          pnr: 'ABC123',
          from_iata: 'YUL',
          to_iata: 'FRA',
          carrier: 'AC',
          flight_number: '834',
          flight_date: '2025-08-14',
          compartment: 'F',
          seat: '001A',
          sequence: '0025',
          pax_status: '1',
          cond_field_len: 0,
        },
      ],
    })
  })

  it("skips a leg's conditional field, whose size is hexadecimal", () => {
    // Hexadecimal 1A is 26, so the second leg starts at 23 + 37 + 26 = 86. The count in the header
    // has to say 2, or the second leg would not be read.
    const text = `${HEADER.replace('M1', 'M2')}${LEG.slice(0, -2)}1A${'x'.repeat(26)}${ONWARD}`
    expect(parseBCBP(text)).toMatchObject({
      legs: [{ cond_field_len: 26 }, { from_iata: 'FRA', to_iata: 'GVA' }],
    })
  })

  it.each([
    ['00123', '123'],
    ['00000', '0'],
  ])('reads a flight number that fills its field: %s', (field, flight_number) => {
    // Five digits leave no blank at the end of the field. For 00000 the removal of leading zeros
    // leaves nothing, and the fallback gives 0.
    expect(parseBCBP(withLeg(16, field))).toMatchObject({ legs: [{ flight_number }] })
  })

  // The shortest pass has 23 + 37 = 60 characters, so 59 are refused. In the last row the lost
  // blank shifts the airports to ULF and RAA, which still look like codes; only the check of the
  // flight number's place catches it.
  it.each([
    [undefined, 'not-a-string'],
    [(HEADER + LEG).slice(0, 59), 'too-short'],
    [`X${(HEADER + LEG).slice(1)}`, 'not-bcbp'],
    [HEADER.replace('M1', 'M0') + LEG, 'invalid-leg-count'],
    [HEADER.replace('M1', 'M5') + LEG, 'invalid-leg-count'],
    [`M1${' '.repeat(20)}E${LEG}`, 'no-name'],
    [HEADER.replace('M1', 'M2') + LEG, 'leg-2-truncated'],
    [withLeg(7, 'Y1L'), 'leg-1-invalid-iata'],
    [`${HEADER}${LEG.replace('123 ', '123')}>5180`, 'leg-1-truncated'],
  ])('refuses %j: %s', (text, reason) => {
    expect(parseBCBP(text)).toEqual({ ok: false, reason })
  })

  // AMR keeps its ending because just one letter precedes MR, where a glued title needs three. A
  // field without a slash counts as surname only.
  it.each([
    ['DOE/JANE ANN MRS.', 'JANE ANN DOE'],
    ['DOE/DRAGAN', 'DRAGAN DOE'],
    ['DOE/MR', 'DOE'],
    ['DOE/JANEMRS', 'JANE DOE'],
    ['DOE/TOM CHD', 'TOM DOE'],
    ['HASSAN/AMR', 'AMR HASSAN'],
    ['JANE DOE', 'JANE DOE'],
  ])('names the passenger of %s', (nameField, name) => {
    expect(parseBCBP(`M1${nameField.padEnd(20)}E${LEG}`)).toMatchObject({ data: { pax_name: name } })
  })

  // Day 366 seen from January 2025 belongs to 2024, a leap year. Blank and out-of-range days give
  // null while the pass itself is still accepted.
  it.each([
    ['2026-01-05', '350', '2025-12-16'],
    ['2025-01-05', '366', '2024-12-31'],
    ['2026-01-05', '030', '2026-01-30'],
    ['2025-12-20', '005', '2026-01-05'],
    ['2026-01-05', '   ', null],
    ['2026-01-05', '367', null],
  ])('on %s dates day %j as %s', (today, day, date) => {
    vi.setSystemTime(`${today}T12:00:00Z`)
    expect(parseBCBP(withLeg(21, day))).toMatchObject({ legs: [{ flight_date: date }] })
  })
})

it('finds the country of an airport', () => {
  expect(['cdg', 'XXX', 7].map(iataToCountry)).toEqual(['FR', null, null])
})

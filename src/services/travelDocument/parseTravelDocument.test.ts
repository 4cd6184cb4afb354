/*
 * Tests parseTravelDocument from end to end, along with the helpers that split names and date six
 * digits. The zone tests damage or rewrap a few specimens and expect the same holder, ANNA, to
 * come out. Later groups cover the check digits and repair of three-line cards, then payloads,
 * plain names and printed text. The clock is fixed for all tests, because the century of a birth
 * date depends on today.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { mrzCheckDigit } from './checkDigits'
import { mrzDateToIso, splitMrzName } from './mrzFields'
import { tidyName } from './identity'
import { parseTravelDocument } from './parseTravelDocument'

/** The specimens that ICAO publishes for each size of document. */
const PASSPORT = [
  'P<UTOERIKSSON<<ANNA<MARIA<<<<<<<<<<<<<<<<<<<',
  'L898902C36UTO7408122F1204159ZE184226B<<<<<10',
] as const
const TWO_LINE_CARD = [
  'I<UTOERIKSSON<<ANNA<MARIA<<<<<<<<<<<',
  'D231458907UTO7408122F1204159<<<<<<<6',
] as const
const CARD = [
  'I<UTOD231458907<<<<<<<<<<<<<<<',
  '7408122F1204159UTO<<<<<<<<<<<6',
  'ERIKSSON<<ANNA<MARIA<<<<<<<<<<',
] as const

/**
 * What the specimens have in common; the document number differs between passport and cards, so
 * each row brings its own. The birth year is 1974 because 2074 lies after the fixed clock.
 */
const ANNA = {
  name: 'Anna Maria Eriksson',
  surname: 'Eriksson',
  given: 'Anna Maria',
  sex: 'FEMALE',
  dob_iso: '1974-08-12',
  nationality_iso3: 'UTO',
  expiry_iso: '2012-04-15',
}

const lines = (...text: string[]) => text.join('\n')
const zone = (text: string, width: number) => text.padEnd(width, '<')

beforeEach(() => {
  // Noon on 10 March 2026 in local time, since the month counts from 0. The rows 260310 and 260311
  // below sit on either side of this day.
  vi.useFakeTimers({ now: new Date(2026, 2, 10, 12) })
})
afterEach(() => {
  vi.useRealTimers()
})

describe('machine-readable zones', () => {
  // Wrapping 88 characters at 30 leaves lines of 30, 30 and 28, widths that the three-line card
  // reader accepts as well, so that row relies on the passport reader going first. The passport
  // cut to 40 and 41 characters is still above the limit of 38 and gets padded back to 44. In the
  // uneven card only one line has exactly 30 characters, so lines of 28 to 32 are let in.
  it.each([
    ['passport', lines(...PASSPORT), 'TD3', 'L898902C3'],
    [
      'passport in small letters with stray blanks',
      `  ${PASSPORT.join(' \r\n ').toLowerCase()}`,
      'TD3',
      'L898902C3',
    ],
    ['passport without its line break', PASSPORT.join(''), 'TD3', 'L898902C3'],
    ['passport wrapped at 30 characters', PASSPORT.join('').replace(/.{30}/g, '$&\n'), 'TD3', 'L898902C3'],
    [
      'passport cut short by recognition',
      lines(PASSPORT[0].slice(0, 40), PASSPORT[1].slice(0, 41)),
      'TD3',
      'L898902C3',
    ],
    [
      'passport of a two-letter kind under its page heading, run together',
      `PASSPORT UTOPIA ${PASSPORT.join('').replace('P<', 'PP')}`,
      'TD3',
      'L898902C3',
    ],
    ['two-line card', lines(TWO_LINE_CARD[0], 'Signature of holder', TWO_LINE_CARD[1]), 'TD2', 'D23145890'],
    ['three-line card', lines(...CARD), 'TD1', 'D23145890'],
    [
      'three-line card, uneven lines',
      lines(CARD[0].slice(0, 29), `${CARD[1]}<`, CARD[2]),
      'TD1',
      'D23145890',
    ],
  ])('reads a %s', (_, text, format, number) => {
    // The raw text must come back untouched, even where reading it needed capitals or dropped
    // blanks.
    expect(parseTravelDocument(text)).toMatchObject({
      ...ANNA,
      format,
      source: 'MRZ',
      passport_no: number,
      raw: text,
    })
  })

  it('takes a card from a country whose code begins with P for a card', () => {
    // The letters matter: "P" followed by "OLAB" looks like the start of a passport. From that P
    // exactly 88 of the card's 90 characters remain, enough for a passport, and the window is
    // turned down only because position 21 of its second half is the second "O" of ERIKSSON's
    // line, not a sex.
    const number = 'ABA300000'
    const first = zone(`I<POL${number}${mrzCheckDigit(number)}`, 30)
    const text = lines(first, CARD[1].replace('UTO', 'POL'), CARD[2])
    expect(parseTravelDocument(text)).toMatchObject({ ...ANNA, format: 'TD1', nationality_iso3: 'POL' })
  })

  it('falls back to the issuing state, and leaves an unstated sex empty', () => {
    // The first "F" in this line is the sex, so the second replacement touches nothing else.
    const second = PASSPORT[1].replace('UTO', '<<<').replace('F', '<')
    expect(parseTravelDocument(lines(PASSPORT[0], second))).toMatchObject({
      nationality_iso3: 'UTO',
      sex: '',
    })
  })

  // The second row is one character below the limit of 38, and its 78 characters run together are
  // fewer than the 88 that a passport needs.
  it.each([
    ['a name field without names', lines(zone('P<UTO', 44), PASSPORT[1])],
    ['lines too short for a passport', lines(PASSPORT[0].slice(0, 37), PASSPORT[1].slice(0, 41))],
  ])('reads nobody from %s', (_, text) => {
    expect(parseTravelDocument(text)).toBeNull()
  })

  // A double filler parts surname from given names, which keeps GARCIA<LOPEZ whole; without one
  // the first single filler does. "O" is too short a surname for both rules and is caught by the
  // last resort, splitting at every filler.
  it.each([
    ['NGUYEN<<VAN<ANH<<<<', ['Nguyen', 'Van Anh']],
    ['GARCIA<LOPEZ<<MARIA', ['Garcia Lopez', 'Maria']],
    ['ARKFREITH<<<<<<<<<<', ['Arkfreith', '']],
    ['ERIKSSON<ANNA<MARIA', ['Eriksson', 'Anna Maria']],
    ['O<<JAN<<<<<<<<<<<<<', ['O', 'Jan']],
    ['<<<<<<<<<<<<<<<<<<<', ['', '']],
  ])('parts the names of %s', (nameField, names) => {
    expect(splitMrzName(nameField).map(tidyName)).toEqual(names)
  })

  // A birth date of today stays in this century and tomorrow's goes back a hundred years, while an
  // expiry stays in this century even at 2074. Month 13, day 0 and a letter O give an empty
  // string.
  it.each([
    ['740812', false, '1974-08-12'],
    ['240105', false, '2024-01-05'],
    ['260310', false, '2026-03-10'],
    ['260311', false, '1926-03-11'],
    ['740812', true, '2074-08-12'],
    ['741312', false, ''],
    ['740800', false, ''],
    ['74O812', false, ''],
  ])('dates %s (expiry: %s) as "%s"', (digits, isExpiry, date) => {
    expect(mrzDateToIso(digits, isExpiry)).toBe(date)
  })
})

describe('check digits of a three-line card', () => {
  it('trusts a card whose digits all verify', () => {
    expect(parseTravelDocument(lines(...CARD))).toMatchObject({
      checksums: { documentNo: true, dob: true, expiry: true, composite: true, valid: true },
      confidence: 100,
      warnings: [],
      repaired: false,
    })
  })

  it.each([
    ['birth date', [CARD[0], CARD[1].replace('7408', '74O8'), CARD[2]]],
    ['expiry date', [CARD[0], CARD[1].replace('F120', 'FI20'), CARD[2]]],
    ['document number', [CARD[0].replace('D23', 'DZ3'), CARD[1], CARD[2]]],
  ])('puts one misread character of the %s right', (_, card) => {
    expect(parseTravelDocument(lines(...card))).toMatchObject({
      ...ANNA,
      document_number: 'D23145890',
      confidence: 100,
      repaired: true,
    })
  })

  it('names every digit that fails and lowers its trust', () => {
    // Neither X nor 7 has a lookalike that may be tried here, so nothing is repaired. With no
    // digit verified, the 10 points for an unrepaired card are all that is left.
    const text = lines('I<UTOXXXXXXXXX1<<<<<<<<<<<<<<<', '7777771F7777771UTO<<<<<<<<<<<1', CARD[2])
    expect(parseTravelDocument(text)).toMatchObject({
      confidence: 10,
      repaired: false,
      warnings: [
        'TD1: document-number check digit failed',
        'TD1: DOB check digit failed',
        'TD1: expiry check digit failed',
        'TD1: composite check digit failed',
      ],
    })
  })

  it('leaves a number without a check digit as it is', () => {
    // A filler in place of the digit counts as null, not as failed, so no repair is tried.
    const text = lines(CARD[0].replace('8907', '890<'), CARD[1], CARD[2])
    expect(parseTravelDocument(text)).toMatchObject({
      document_number: 'D23145890',
      checksums: { documentNo: null, dob: true, expiry: true },
      repaired: false,
    })
  })
})

describe('other texts', () => {
  // "name: Jane Doe" is also a valid URL with the scheme "name", but one without parameters, so
  // the key-value reader still gets its turn. In the printed text UTOPIAN drops out as a single
  // word and the heading as a label.
  it.each([
    [
      'JSON',
      '{"given_name":"JANE","surname":"DOE","sex":"f","passport":"ab123","dob":"1990-01-02"}',
      {
        name: 'Jane Doe',
        surname: 'Doe',
        given: 'Jane',
        sex: 'FEMALE',
        passport_no: 'AB123',
        dob_iso: '1990-01-02',
      },
    ],
    ['JSON', '{"given_names":"JANE ANN","surname":"DOE"}', { name: 'Jane Ann Doe' }],
    ['URL', 'https://id.example/t?n=JANE+DOE&nationality=uto', { name: 'Jane Doe', nationality_iso3: 'UTO' }],
    ['KV', 'Full Name : JANE DOE;sex=M', { name: 'Jane Doe', sex: 'MALE' }],
    ['KV', 'name: Jane Doe\r\nPassport No: x1\r\n__proto__: y', { name: 'Jane Doe', passport_no: 'X1' }],
    ['PLAIN', " JOSÉ O'NEIL-MÜLLER ", { name: "José O'Neil-Müller", surname: '' }],
    ['PLAIN', 'a'.repeat(150), {}],
    [
      'OCR_RESCUE',
      'REPUBLIC OF UTOPIA\nSURNAME / NOM\nUTOPIAN\nDOE JANE ANN\nIssued by the ministry of travel 4',
      { name: 'Jane Ann Doe', surname: 'Doe', given: 'Jane Ann' },
    ],
  ])('reads %s: %s', (format, text, expected) => {
    expect(parseTravelDocument(text)).toMatchObject({ format, ...expected })
  })

  it('does not take ordinary text for a zone', () => {
    // Flattened to zone characters, this holds several words with a P, digits and a "<", the
    // things the passport reader searches for.
    const payload = JSON.stringify({
      full_name: 'JANE DOE',
      passport: 'ORTK7654321',
      sex: 'F',
      date_of_birth: '1990-01-02',
      issued_by: 'Ministry of travel & transport, passport office <north>',
      nationality: 'UTO',
    })
    expect(parseTravelDocument(payload)).toMatchObject({ format: 'JSON', name: 'Jane Doe' })
    // Every line starts with P as a passport does, but none has a filler.
    const prose = lines(
      'Please keep this letter with you on the way',
      'Please show it to the officer at the gate now',
      'Present it with your passport if asked to.',
    )
    // Only the zone is ruled out: the rescue reader does take one of these lines for a name.
    expect(parseTravelDocument(prose)?.source).not.toBe('MRZ')
  })

  // The last text is one letter over the limit for a plain name and too long for a printed line.
  it.each([null, undefined, '', '   ', '...', '12345678', '{"sex":"F"}', 'a'.repeat(151)])(
    'reads nobody from %j',
    (text) => {
      expect(parseTravelDocument(text)).toBeNull()
    },
  )
})

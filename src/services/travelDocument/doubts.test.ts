/*
 * Runs whole texts through parseTravelDocument and compares only which fields it doubts, so the
 * readers, the card repair and the doubt rules are tested together. The zone rows start from a
 * passport or card that raises no doubt and change one thing in it.
 */
import { expect, it } from 'vitest'
import { parseTravelDocument } from './parseTravelDocument'

const passport = (first: string, second: string) => `${first.padEnd(44, '<')}\n${second}`
const SECOND = 'L898902C36UTO7408122F1204159ZE184226B<<<<<10'
const CARD = [
  'I<UTOD231458907<<<<<<<<<<<<<<<',
  '7408122F1204159UTO<<<<<<<<<<<6',
  'ERIKSSON<<ANNA<MARIA<<<<<<<<<<',
]
/**
 * Applies each change to the first match in its own line only; replacements keep the length, since
 * fields are found by position.
 */
const card = (...changes: [line: 0 | 1 | 2, from: string, to: string][]) =>
  CARD.map((text, at) =>
    changes.reduce((line, [where, from, to]) => (where === at ? line.replace(from, to) : line), text),
  ).join('\n')

// In 7408132 the date 740813 sums to 123 and calls for a 3, not the 2 behind it. The digit over
// all fails too, but passport_no takes the blame for that only while all three fields hold.
it.each([
  ['a clean passport', passport('P<UTOERIKSSON<<ANNA', SECOND), []],
  ['a clean card', card(), []],
  [
    'a misread birth date',
    passport('P<UTOERIKSSON<<ANNA', SECOND.replace('7408122', '7408132')),
    ['dob_iso'],
  ],
  ['a misread digit over all', passport('P<UTOERIKSSON<<ANNA', `${SECOND.slice(0, -1)}7`), ['passport_no']],
  ['a digit in a name', passport('P<UTOER1KSSON<<ANNA', SECOND), ['name']],
  [
    'a country that is none',
    passport('P<UTOERIKSSON<<ANNA', SECOND.replace('UTO', 'UT0')),
    ['nationality_iso3'],
  ],
  ['a name that fills its line', passport(`P<UTOERIKSSON<<ANNA<${'M'.repeat(24)}`, SECOND), ['name']],
  ['a repaired card', card([1, '7408', '74O8']), ['dob_iso']],
  [
    'a card number too long for its field',
    card([0, 'D231458907<<<<<<<<<<<<<<<', 'D23145890<7349<<<<<<<<<<<']),
    ['passport_no'],
  ],
  ['printed text', 'REPUBLIC OF UTOPIA\nDOE JANE ANN\nIssued by the ministry of travel 4', ['name']],
  ['a date in words', '{"name": "Jane Doe", "dob": "spring 1980"}', ['dob_iso']],
])('%s: %j', (_, text, doubtful) => {
  expect(Object.keys(parseTravelDocument(text)?.doubts ?? {}).sort()).toEqual(doubtful)
})

it('does not take an old French identity card for another one', () => {
  // Both lines have 36 characters, the width of a two-line card, so only the opening IDFRA keeps
  // that reader away.
  const text = 'IDFRABERTHIER<<<<<<<<<<<<<<<<<<<<<<<\n8806923102858CORINNE<<<<<<<6512068F6'
  expect(parseTravelDocument(text)).toBeNull()
})

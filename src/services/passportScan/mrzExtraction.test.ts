/*
 * Runs recognised lines through extractDocument, so that the search for the zone and its parsing
 * are tested together. The samples are a passport of two 44-character lines and a card of three
 * 30-character lines for the same person, which lets the successful cases share one expected name
 * and birth date.
 */
import { expect, it } from 'vitest'
import { extractDocument } from './extractDocument'

const PASSPORT = [
  'P<UTOERIKSSON<<ANNA<MARIA<<<<<<<<<<<<<<<<<<<',
  'L898902C36UTO7408122F1204159ZE184226B<<<<<10',
]
const CARD = [
  'I<UTOD231458907<<<<<<<<<<<<<<<',
  '7408122F1204159UTO<<<<<<<<<<<6',
  'ERIKSSON<<ANNA<MARIA<<<<<<<<<<',
]
const PAGE = ['PASSPORT', 'Republic of Utopia', 'Eriksson', 'Anna Maria', '12 AUG 1974']

/**
 * By default the text repeats the lines, so each line arrives twice and has to be merged.
 */
const read = (lines: string[], text = lines.join('\n')) =>
  extractDocument({ ok: true, lines, text, blocks: 1 })

it.each([
  ['a passport page', [...PAGE, ...PASSPORT], 'TD3'],
  ['lines with blanks and small letters', PASSPORT.map((line) => line.replace('UTO', ' uto ')), 'TD3'],
  ['fillers read as other signs', PASSPORT.map((line) => line.replace('<<', '«—')), 'TD3'],
  ['lines a character short', PASSPORT.map((line) => line.slice(0, -1)), 'TD3'],
  ['a card, all three lines of it', ['IDENTITY CARD', ...CARD], 'TD1'],
])('finds the zone in %s', (_, lines, format) => {
  expect(read(lines)).toMatchObject({
    ok: true,
    doc: { format, name: 'Anna Maria Eriksson', dob_iso: '1974-08-12' },
  })
})

it('reads the text when the list of lines is empty', () => {
  expect(read([], PASSPORT.join('\r\n'))).toMatchObject({ ok: true, mrz: PASSPORT.join('\n') })
})

// The long heading has 34 letters without its blanks, near enough to 36 to be picked as a zone
// line, and the single passport line is picked too. Both are turned down only in parsing.
it.each([
  ['a page whose zone was not recognised', [...PAGE, 'UNITED KINGDOM OF GREAT UTOPIA AND ISLES']],
  ['one line of the zone', PASSPORT.slice(0, 1)],
  ['nothing', []],
])('finds no document in %s', (_, lines) => {
  expect(read(lines)).toMatchObject({ ok: false })
})

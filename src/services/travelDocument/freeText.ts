/*
 * Reads a name from text that has no structure, as the last two readers that parseTravelDocument
 * tries. parsePlainName accepts a text only when all of it could be a name; rescueNameFromOcr
 * scores line by line and marks its pick as doubtful. Both fill the remaining fields with empty
 * strings through nameOnly.
 */
import { PRINTED_NAME } from './doubts'
import type { IdentityReading } from './document'
import { fullName, tidyName } from './identity'

const nameOnly = (format: IdentityReading['format'], surname: string, given: string, name: string) => ({
  format,
  name,
  surname,
  given,
  sex: '' as const,
  dob_iso: '',
  nationality_iso3: '',
  passport_no: '',
  expiry_iso: '',
})

/** A name and nothing else. */
export function parsePlainName(text: string): IdentityReading | null {
  const name = text.trim()
  // The second test turns away punctuation alone, such as "...", which the first lets through.
  const isName = name.length <= 150 && /^[\p{L}\p{M}' .,-]+$/u.test(name) && /\p{L}/u.test(name)
  return isName ? nameOnly('PLAIN', '', '', tidyName(name)) : null
}

const PRINTED_LABEL =
  /^(?:SURNAME|GIVEN|NAMES?|NATIONALITY|SEX|DATE|TYPE|CODE|PASSPORT|REPUBLIC|REPUBLIQUE)\b/i

function nameTokens(line: string): string[] {
  // An empty list rules the line out, because the caller asks for at least two tokens.
  if (line.length < 4 || line.length > 80 || /[\d</]/.test(line) || PRINTED_LABEL.test(line)) return []
  return line.split(/\s+/).filter((token) => token.length >= 2 && /^[\p{L}'-]+$/u.test(token))
}

/** Documents print names in capitals, so a line of capitals counts ten times. */
function likeness(line: string, tokens: string[]): number {
  const inCapitals = tokens.every((token) => token === token.toUpperCase())
  // "DOE JANE ANN" scores 10 * 3 + 1.2 = 31.2, the same words in mixed case 4.2.
  return (inCapitals ? 10 : 1) * tokens.length + line.length / 10
}

/** The most name-like line of text that was read off a document. */
export function rescueNameFromOcr(text: string): IdentityReading | null {
  let best: { score: number; tokens: string[] } | null = null
  for (const line of text.split('\n').map((printed) => printed.trim())) {
    const tokens = nameTokens(line)
    const score = likeness(line, tokens)
    // Of lines with equal scores the first stays.
    if (tokens.length >= 2 && score > (best?.score ?? 0)) best = { score, tokens }
  }
  if (!best) return null
  // The first word is taken for the surname: "DOE JANE ANN" gives "Jane Ann Doe".
  const [surname = '', ...others] = best.tokens.map(tidyName)
  const given = others.join(' ')
  return { ...nameOnly('OCR_RESCUE', surname, given, fullName(given, surname)), doubts: PRINTED_NAME }
}

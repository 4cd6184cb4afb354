import { mrzCheckDigit, verifyCheckDigit } from './checkDigits'
import { field } from './mrzFields'
import { td1CheckDigits } from './td1CheckDigits'

/** What text recognition takes for one another on cards, in the order to try. */
const LOOKALIKES_OF_DIGITS: Record<string, string> = {
  0: 'ODQ',
  1: 'ILT',
  2: 'Z',
  3: 'E',
  4: 'A',
  5: 'S',
  6: 'G',
  7: 'T',
  8: 'B',
  9: 'PG',
}
const LOOKALIKES_OF_LETTERS: Record<string, string> = {
  O: '0DQ',
  I: '1L',
  L: '1I',
  B: '8',
  S: '5',
  Z: '2',
  G: '6',
  D: '0O',
  Q: '0O',
  T: '17',
}

function lookalikesOf(character: string, digitsOnly: boolean): string[] {
  const all = LOOKALIKES_OF_LETTERS[character] ?? (digitsOnly ? '' : LOOKALIKES_OF_DIGITS[character]) ?? ''
  return Array.from(all).filter((candidate) => !digitsOnly || /\d/.test(candidate))
}

/** The field with the first single change that satisfies its check digit; null when none does or none is needed. */
function repairMrzField(text: string, checkDigit: string, digitsOnly: boolean): string | null {
  if (verifyCheckDigit(text, checkDigit) !== false) return null
  for (const [i, character] of Array.from(text).entries()) {
    for (const candidate of lookalikesOf(character, digitsOnly)) {
      const changed = text.slice(0, i) + candidate + text.slice(i + 1)
      if (mrzCheckDigit(changed) === Number(checkDigit)) return changed
    }
  }
  return null
}

/** Puts single misread characters right in a card's number, birth date and expiry date. */
export function repairTd1Lines(
  first: string,
  second: string,
): { repaired: boolean; lines: [string, string] } {
  if (td1CheckDigits(first, second).valid) return { repaired: false, lines: [first, second] }
  const number = repairMrzField(field(first, 6, 14), field(first, 15), false)
  const birth = repairMrzField(field(second, 1, 6), field(second, 7), true)
  const expiry = repairMrzField(field(second, 9, 14), field(second, 15), true)
  return {
    repaired: Boolean(number ?? birth ?? expiry),
    lines: [
      field(first, 1, 5) + (number ?? field(first, 6, 14)) + first.slice(14),
      (birth ?? field(second, 1, 6)) +
        field(second, 7, 8) +
        (expiry ?? field(second, 9, 14)) +
        second.slice(14),
    ],
  }
}

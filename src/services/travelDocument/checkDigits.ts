/**
 * Weighs each character by its position, adds up the products and keeps the last digit, to compare
 * with the one printed in the zone.
 */
const WEIGHTS = [7, 3, 1] as const

function valueOf(character: string): number {
  if (/\d/.test(character)) return Number(character)
  // A counts as 10 and Z as 35; fillers add nothing.
  return /[A-Z]/.test(character) ? character.charCodeAt(0) - 55 : 0
}

/**
 * 740812 gives 49 + 12 + 0 + 56 + 3 + 2 = 122, so its digit is 2.
 */
export const mrzCheckDigit = (text: string): number =>
  Array.from(text, (character, i) => valueOf(character) * WEIGHTS[i % 3]!).reduce(
    (sum, part) => sum + part,
    0,
  ) % 10

/** Null when there is no digit to compare with. */
export const verifyCheckDigit = (text: string, digit: string): boolean | null =>
  /^\d$/.test(digit) ? mrzCheckDigit(text) === Number(digit) : null

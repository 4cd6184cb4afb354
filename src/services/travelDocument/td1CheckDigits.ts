/*
 * Verifies each digit against the characters it covers, for the repair and the final reading
 * alike.
 */
import { verifyCheckDigit } from './checkDigits'
import type { Td1Checksums } from './document'
import { field } from './mrzFields'

/** The four check digits of a card's first two lines. */
export function td1CheckDigits(first: string, second: string): Td1Checksums {
  // Leaves out the sex, the nationality and the digit itself: 25 + 7 + 7 + 11 = 50 characters.
  const covered = field(first, 6, 30) + field(second, 1, 7) + field(second, 9, 15) + field(second, 19, 29)
  const documentNo = verifyCheckDigit(field(first, 6, 14), field(first, 15))
  const dob = verifyCheckDigit(field(second, 1, 6), field(second, 7))
  const expiry = verifyCheckDigit(field(second, 9, 14), field(second, 15))
  const composite = verifyCheckDigit(covered, field(second, 30))
  // A null for an absent digit makes the card not valid.
  return { documentNo, dob, expiry, composite, valid: Boolean(documentNo && dob && expiry && composite) }
}

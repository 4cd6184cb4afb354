/*
 * Reads a three-line card by position. The lines are picked by length and brought to 30
 * characters, the first two go through the repair, and the check digits and fields are then taken
 * from the repaired lines. The recognised lines are kept beside them, because the doubts depend on
 * what was changed.
 */
import type { Td1Checksums, Td1Reading } from './document'
import { cardDoubts, zoneDoubts } from './doubts'
import { normaliseSex } from './identity'
import { code, field, isNameField, mrzDateToIso, mrzLines, readMrzNames } from './mrzFields'
import { td1CheckDigits } from './td1CheckDigits'
import { repairTd1Lines } from './td1Repair'

const WARNINGS = Object.freeze({
  documentNo: 'TD1: document-number check digit failed',
  dob: 'TD1: DOB check digit failed',
  expiry: 'TD1: expiry check digit failed',
  composite: 'TD1: composite check digit failed',
})
/**
 * Sets the order of the warnings and the number of checks that the confidence is divided by.
 */
const CHECKS = Object.keys(WARNINGS) as (keyof typeof WARNINGS)[]

function cardLines(text: string): string[] {
  const nearly = mrzLines(text).filter((line) => line.length >= 28 && line.length <= 32)
  const exact = nearly.filter((line) => line.length === 30)
  // Three exact lines push out near misses such as a printed caption; otherwise 29, 31 and 30
  // characters will do.
  return exact.length >= 3 ? exact : nearly
}

const toCardWidth = (line: string) => line.padEnd(30, '<').slice(0, 30)

function confidenceIn(checksums: Td1Checksums, repaired: boolean): number {
  if (checksums.valid) return 100
  const verified = CHECKS.filter((check) => checksums[check]).length
  // Three of four digits give 53, plus 10 if nothing was guessed. A missing digit counts as not
  // verified.
  return Math.round((verified / CHECKS.length) * 70) + (repaired ? 0 : 10)
}

/** Identity card: three lines of 30 characters. */
export function parseMrzTd1(text: string): Td1Reading | null {
  const [first, second, third] = cardLines(text)
  const names = third && isNameField(third) && readMrzNames(toCardWidth(third))
  if (!first || !second || !names) return null

  const recognised = [toCardWidth(first), toCardWidth(second)] as const
  const { repaired, lines } = repairTd1Lines(...recognised)
  const [numberLine, dateLine] = lines
  const checksums = td1CheckDigits(numberLine, dateLine)
  const issuer = code(field(numberLine, 3, 5))
  const nationality = code(field(dateLine, 16, 18))
  const documentNumber = code(field(numberLine, 6, 14))
  // Works only because the repair swaps characters one for one and so keeps positions.
  const changed = (line: 0 | 1, from: number, to: number) =>
    field(recognised[line], from, to) !== field(lines[line], from, to)
  // No digit over all is passed, so its failure shows in the warnings and the confidence, not in
  // the doubts.
  const doubts = zoneDoubts({
    nameField: toCardWidth(third),
    nationality: nationality || issuer,
    checked: {
      passport_no: [field(numberLine, 6, 14), field(numberLine, 15)],
      dob_iso: [field(dateLine, 1, 6), field(dateLine, 7)],
      expiry_iso: [field(dateLine, 9, 14), field(dateLine, 15)],
    },
  })
  return {
    format: 'TD1',
    ...names,
    sex: normaliseSex(field(dateLine, 8)),
    dob_iso: mrzDateToIso(field(dateLine, 1, 6), false),
    nationality_iso3: nationality || issuer,
    passport_no: documentNumber,
    expiry_iso: mrzDateToIso(field(dateLine, 9, 14), true),
    issuing_country: issuer || nationality,
    document_number: documentNumber,
    checksums,
    confidence: confidenceIn(checksums, repaired),
    warnings: CHECKS.filter((check) => !checksums[check]).map((check) => WARNINGS[check]),
    repaired,
    doubts: cardDoubts(doubts, {
      repaired: {
        passport_no: changed(0, 6, 14),
        dob_iso: changed(1, 1, 6),
        expiry_iso: changed(1, 9, 14),
      },
      lines: recognised,
    }),
  }
}

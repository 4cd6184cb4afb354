import { alpha3ToAlpha2 } from '../countries/countries'
import type { Doubts } from './document'
import { verifyCheckDigit } from './checkDigits'
import { code, field } from './mrzFields'

const MISREAD = 'The check digit does not fit: compare with the document'
const GUESSED = 'One character was misread and guessed: compare with the document'
const INCOMPLETE = 'The document has no room for all of it'
const ORDER = 'The lines were not in their usual order'

/** Codes of documents that name no country: refugees, stateless persons, staff of organisations, specimens. */
const WITHOUT_COUNTRY = /^(?:X..|UN.|EUE|IAO|UTO)$/

export const PRINTED_NAME: Doubts = { name: 'Guessed from printed text: compare with the document' }

/** The zone fills what is left of a field; a name to its very end may go on. */
function doubtName(nameField: string): string | undefined {
  if (/\d/.test(nameField)) return 'A name holds no digits: compare with the document'
  return nameField.endsWith('<') ? undefined : INCOMPLETE
}

const doubtNationality = (code3: string): string | undefined =>
  !code3 || alpha3ToAlpha2(code3) || WITHOUT_COUNTRY.test(code3) ? undefined : 'No country has this code'

const withReasons = (doubts: Doubts): Doubts =>
  Object.fromEntries(Object.entries(doubts).filter(([, reason]) => reason))

export interface ZoneFields {
  nameField: string
  nationality: string
  /** Each field that a check digit follows, with that digit. */
  checked: Record<'passport_no' | 'dob_iso' | 'expiry_iso', readonly [text: string, digit: string]>
  /** The digit over all of them. */
  composite?: readonly [text: string, digit: string]
}

/** What the check digits and the codes of a zone leave open. */
export function zoneDoubts({ nameField, nationality, checked, composite }: ZoneFields): Doubts {
  const misread = ([text, digit]: readonly [string, string]) =>
    // An absent number has neither characters nor a digit.
    !code(text) || verifyCheckDigit(text, digit) ? undefined : MISREAD
  const doubts: Doubts = {
    name: doubtName(nameField),
    nationality_iso3: doubtNationality(nationality),
    passport_no: misread(checked.passport_no),
    dob_iso: misread(checked.dob_iso),
    expiry_iso: misread(checked.expiry_iso),
  }
  const isUndone = composite && verifyCheckDigit(...composite) === false
  // Two errors can make up for each other within a field, but hardly over all of them.
  if (isUndone && !doubts.passport_no && !doubts.dob_iso && !doubts.expiry_iso) doubts.passport_no = MISREAD
  return withReasons(doubts)
}

export interface CardDoubts {
  repaired: Record<'passport_no' | 'dob_iso' | 'expiry_iso', boolean>
  /** The card's first two lines as they were recognised. */
  lines: readonly [string, string]
}

/** What a small card adds: guesses at misread characters, numbers too long for their field, swapped lines. */
export function cardDoubts(doubts: Doubts, { repaired, lines: [first, second] }: CardDoubts): Doubts {
  const all = { ...doubts }
  for (const name of ['passport_no', 'dob_iso', 'expiry_iso'] as const)
    if (repaired[name]) all[name] = GUESSED
  if (field(first, 15) === '<' && field(first, 16) !== '<') all.passport_no = INCOMPLETE
  if (!/^[ACI]/.test(first) || !/^[\dA-Z]{6}[\d<][MFX<]/.test(second))
    for (const name of ['passport_no', 'dob_iso', 'expiry_iso', 'sex', 'nationality_iso3'] as const)
      all[name] = ORDER
  return all
}

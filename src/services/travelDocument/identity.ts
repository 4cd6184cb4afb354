/*
 * Brings names and sexes from every kind of source into one form, without state.
 */
import type { Sex } from './document'

/**
 * Gets one run of letters at a time, so O'NEIL becomes O'Neil; "McDonald" has a small second
 * letter and stays.
 */
const lowerTail = (word: string) =>
  word.replace(/^(\p{Lu})([\p{Lu}\p{M}]+)/u, (_, first: string, rest: string) => first + rest.toLowerCase())

/** "DOE<<JEAN-PAUL" becomes "Doe Jean-Paul"; mixed case stays as it was typed. */
export const tidyName = (text: string): string =>
  text
    .replaceAll('<', ' ')
    .replace(/\s+/g, ' ')
    .trim()
    .replace(/[\p{L}\p{M}\p{N}_]+/gu, lowerTail)

export const fullName = (given: string, surname: string): string => [given, surname].filter(Boolean).join(' ')

const SEXES = new Map<string, Sex>([
  ['M', 'MALE'],
  ['MALE', 'MALE'],
  ['F', 'FEMALE'],
  ['FEMALE', 'FEMALE'],
  ['X', 'OTHER'],
  ['O', 'OTHER'],
  ['UNSPECIFIED', 'OTHER'],
])

/**
 * Unknown words and the filler "<" give an empty string.
 */
export const normaliseSex = (text: string): Sex => SEXES.get(text.trim().toUpperCase()) ?? ''

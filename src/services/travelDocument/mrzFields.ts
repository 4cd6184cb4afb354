import { localDay } from '@/core/recordTime'
import { fullName, tidyName } from './identity'

const onlyMrzCharacters = (text: string) => text.toUpperCase().replace(/[^A-Z0-9<]/g, '')

export const mrzLines = (text: string): string[] => text.split('\n').map(onlyMrzCharacters)

export const flatMrz = onlyMrzCharacters

/** Characters `first` to `last` of a line, counted from 1 as the document standard does. */
export const field = (line: string, first: number, last = first): string => line.slice(first - 1, last)

export const code = (text: string): string => text.replaceAll('<', '')

/** Every zone parts or fills its names with "<"; a line of ordinary text holds none. */
export const isNameField = (text: string): boolean => text.includes('<')

const withoutLeadingFillers = (text: string) => text.replace(/^<+/, '')
const hasLetters = (text: string, least: number) => (text.match(/[A-Z]/g)?.length ?? 0) >= least

/** Surname and given names, fillers still in them. */
export function splitMrzName(nameField: string): [surname: string, given: string] {
  const [first = '', ...others] = nameField.split('<<')
  if (others.length && hasLetters(first, 2)) return [first, withoutLeadingFillers(others.join('<<'))]

  const filler = nameField.indexOf('<')
  if (filler > 0) {
    const surname = nameField.slice(0, filler)
    const given = withoutLeadingFillers(nameField.slice(filler))
    if (hasLetters(surname, 2) && hasLetters(given, 1)) return [surname, given]
  }

  const [word = '', ...rest] = nameField.split(/[<\s]+/).filter(Boolean)
  return rest.length || word.length >= 2 ? [word, rest.join(' ')] : ['', '']
}

/** The names of a zone, or null when its name field holds none. */
export function readMrzNames(nameField: string) {
  const [surname, given] = splitMrzName(nameField).map(tidyName) as [string, string]
  return surname || given ? { name: fullName(given, surname), surname, given } : null
}

/** Zones write two digits for the year: a birth lies in the past, an expiry in this century. */
export function mrzDateToIso(sixDigits: string, isExpiry: boolean): string {
  const parts = /^(\d\d)(\d\d)(\d\d)$/.exec(sixDigits)
  if (!parts) return ''
  const [, year, month, day] = parts as unknown as [string, string, string, string]
  if (+month < 1 || +month > 12 || +day < 1 || +day > 31) return ''
  const thisCentury = `20${year}-${month}-${day}`
  return isExpiry || thisCentury <= localDay(new Date()) ? thisCentury : `19${year}-${month}-${day}`
}

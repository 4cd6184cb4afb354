import { formatCalendarDate } from '@/core/recordTime'
import { t, tWith } from '@/i18n/displayLanguage'
import { genderLabel } from '@/records/primaryLabels'
import { alpha3ToAlpha2, countryNamed } from '@/services/countries/countries'
import type { ParsedTravelDocument } from '@/services/travelDocument/parseTravelDocument'

/** Whom a form is about, as far as it says. */
export interface EnteredTraveller {
  name?: string | null
  sex?: string | null
  /** The first of January where only the age or the year was entered. */
  born?: string | null
  /** Two letters. */
  nationality?: string | null
}

const wordsOf = (name: string): string[] =>
  name
    .normalize('NFD')
    .replace(/[\p{M}'’]/gu, '')
    .toUpperCase()
    .split(/\P{L}+/u)
    .filter(Boolean)

/** "A. Okello" is Amina Grace Okello, in any order; a document may cut a long name off. */
function isSameName(one: string, other: string): boolean {
  const [few, many] = [wordsOf(one), wordsOf(other)].sort((a, b) => a.length - b.length) as [
    string[],
    string[],
  ]
  return few.every((word) => many.some((each) => each.startsWith(word) || word.startsWith(each)))
}

const isYearOnly = (day: string) => day.endsWith('-01-01')

/** An age tells the year of birth but for one. */
const isSameBirth = (entered: string, found: string): boolean =>
  isYearOnly(entered)
    ? Math.abs(Number(entered.slice(0, 4)) - Number(found.slice(0, 4))) <= 1
    : entered === found

const birthInWords = (day: string) => (isYearOnly(day) ? day.slice(0, 4) : formatCalendarDate(day))

/** Other answers say nothing. */
const maleOrFemale = (sex: string | null | undefined) => (sex === 'MALE' || sex === 'FEMALE' ? sex : '')

/** What a document says else than what was entered, each in a line; it may be a companion's. */
export function contradictions(entered: EnteredTraveller, document: ParsedTravelDocument): string[] {
  const compared = [
    { label: 'Name', is: entered.name, found: document.name, isSame: isSameName },
    {
      label: 'Sex',
      is: maleOrFemale(entered.sex),
      found: maleOrFemale(document.sex),
      inWords: (sex: string) => t(genderLabel(sex)),
    },
    {
      label: 'Born',
      is: entered.born,
      found: /^\d{4}-\d\d-\d\d/.exec(document.dob_iso)?.[0],
      isSame: isSameBirth,
      inWords: birthInWords,
    },
    {
      label: 'Nationality',
      is: entered.nationality,
      found: alpha3ToAlpha2(document.nationality_iso3),
      inWords: countryNamed,
    },
  ]
  return compared.flatMap(({ label, is, found, isSame = Object.is, inWords = String }) =>
    is && found && !isSame(is, found)
      ? [
          tWith('{label}: {found}, not {entered}', {
            label: t(label),
            found: inWords(found),
            entered: inWords(is),
          }),
        ]
      : [],
  )
}

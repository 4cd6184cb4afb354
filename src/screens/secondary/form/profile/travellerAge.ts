import { parseRecordTime } from '@/core/recordTime'

export const OLDEST = 130
const FIRST_BIRTH_YEAR = 1900

/** How old the traveller is, as the profile holds it. Either box fills the other. */
export interface AgeFields {
  traveler_age_years: number | null
  _birth_year: number | null
  /** Counted below the first birthday only. */
  _age_months: number | null
  traveler_dob?: string | null
}

export interface AgeChange {
  fields: Partial<AgeFields>
  /** Whether the age is to be asked in months from now on; left out where that stays as it is. */
  isInfant?: boolean
}

const NO_CHANGE: AgeChange = { fields: {} }

/** Completed months from one day to another, never below 0; null without a valid day to count from. */
export function monthsBetween(date: unknown, now?: Date): number | null {
  const from = parseRecordTime(date)
  if (!from) return null
  const to = parseRecordTime(now) ?? new Date()
  const months = (to.getFullYear() - from.getFullYear()) * 12 + to.getMonth() - from.getMonth()
  return Math.max(0, months - (to.getDate() < from.getDate() ? 1 : 0))
}

const yearsFrom = (months: number): number => Math.min(OLDEST, Math.floor(months / 12))
const yearOf = (day: string | null | undefined): number => Number(day?.slice(0, 4))
const newYear = (year: number): string => `${String(year).padStart(4, '0')}-01-01`

/** What a number box holds: a whole number or nothing. */
export function wholeNumber(typed: string | number | null): number | null {
  const number = typed === null || typed === '' ? NaN : Math.trunc(Number(typed))
  return Number.isFinite(number) ? number : null
}

/** After an age in years was entered. A date of birth that it agrees with stays. */
export function afterAge(held: AgeFields, now = new Date()): AgeChange {
  const age = wholeNumber(held.traveler_age_years)
  if (age === null) return NO_CHANGE
  if (age < 0) return { fields: { traveler_age_years: 0 } }
  if (age > OLDEST) return { fields: { traveler_age_years: OLDEST } }
  const months = monthsBetween(held.traveler_dob, now)
  const agrees = months !== null && yearsFrom(months) === age
  const year = agrees ? yearOf(held.traveler_dob) : now.getFullYear() - age
  const isInfant = age < 1
  return {
    fields: {
      traveler_age_years: age,
      _birth_year: year,
      _age_months: isInfant ? 0 : null,
      traveler_dob: yearOf(held.traveler_dob) === year ? held.traveler_dob : newYear(year),
    },
    isInfant,
  }
}

/** Whether somebody alive can be born in that year; half-typed years are not. */
export const isBirthYear = (year: number | null, now = new Date()): year is number =>
  year !== null && year >= FIRST_BIRTH_YEAR && year <= now.getFullYear()

/** After a year of birth was entered. */
export function afterBirthYear(held: AgeFields, now = new Date()): AgeChange {
  const year = wholeNumber(held._birth_year)
  // The date that it stood for is in sight nowhere else.
  if (year === null) return { fields: { traveler_dob: null } }
  if (!isBirthYear(year, now)) return NO_CHANGE
  const born = yearOf(held.traveler_dob) === year ? held.traveler_dob! : newYear(year)
  const months = monthsBetween(born, now) ?? (now.getFullYear() - year) * 12
  const isInfant = months < 12
  return {
    fields: {
      traveler_age_years: yearsFrom(months),
      _age_months: isInfant ? months : null,
      traveler_dob: born,
    },
    isInfant,
  }
}

/** After an infant's age in months was chosen or typed. */
export function afterMonths(typed: string | number | null): AgeChange {
  const months = wholeNumber(typed)
  if (months === null || months < 1 || months > 12) return NO_CHANGE
  return { fields: { _age_months: months, traveler_age_years: Math.round((months / 12) * 100) / 100 } }
}

/** The age is to be entered anew; what the mistaken one had derived goes with it. */
export const notAnInfant = (): AgeChange => ({
  fields: { _age_months: null, traveler_age_years: null, _birth_year: null, traveler_dob: null },
  isInfant: false,
})

/** An age in words, an infant's by its months; empty without one. */
export function ageHint({ traveler_age_years, _age_months }: AgeFields): string {
  const age = traveler_age_years ?? 0
  const months = _age_months || Math.round(age * 12)
  if (!(months > 0)) return ''
  const inWords = (count: number) => `${count} month${count === 1 ? '' : 's'} old`
  if (months < 12) return inWords(months)
  if (months < 24) return months === 12 ? '1 year old' : `1 year ${inWords(months - 12)}`
  return `${Math.floor(age)} years old`
}

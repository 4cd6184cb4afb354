/*
 * Turns the text of a boarding pass into a record, or into a reason why it could not be read. The
 * text is checked from the outside in: type, length, first letter, leg count and name, then leg
 * after leg, and the first failure ends the reading, so no partial result is returned. Legs are
 * cut by fixed widths, and each leg states how much extra text follows it, which decides where the
 * next one begins. Apart from the clock, which settles the year of a flight, nothing outside the
 * text influences the parsing.
 */
import { DAY_MS } from '@/core/durations'
import { IATA_COUNTRY } from './iataCountries'

interface BoardingPassLeg {
  pnr: string
  from_iata: string
  to_iata: string
  carrier: string
  flight_number: string
  /**
   * Null when the day is blank or outside 1 to 366; the leg is kept all the same.
   */
  flight_date: string | null
  compartment: string
  seat: string
  sequence: string
  pax_status: string
  cond_field_len: number
}

export interface ParsedBoardingPass {
  ok: true
  data: { pax_name: string; pax_name_raw: string; n_legs: number; e_ticket: boolean }
  legs: BoardingPassLeg[]
}

export interface UnreadBoardingPass {
  ok: false
  reason: string
}

const HEADER_LENGTH = 23
/**
 * Must equal the sum of the widths that readLeg takes: 7+3+3+3+5+3+1+4+5+1+2.
 */
const LEG_LENGTH = 37

/**
 * Needs a blank or the start of the text before the title, so DRAGAN keeps its letters and a given
 * name of just MR becomes empty.
 */
const TITLE = /(?:^|\s)(?:MR|MRS|MS|MISS|MSTR|CHD|INF|DR|PROF)\.?$/i
/** Many airlines leave no blank before it. Short names that merely end alike keep their letters. */
const GLUED_TITLE = /(?<=\S{3})(?:MRS|MR|MISS|MSTR|CHD)$/i

/** "DOE/JANE MRS" becomes "JANE DOE". */
function formatPaxName(nameField: string): string {
  const [surname = '', given = ''] = nameField.trim().split('/')
  const names = given.trim()
  // The glued form is tried only when no separate title was found, so at most one title is
  // removed.
  const untitled = TITLE.test(names) ? names.replace(TITLE, '') : names.replace(GLUED_TITLE, '')
  return `${untitled.trim()} ${surname.trim()}`.trim()
}

/** A pass gives the day of the year only; the nearest such day is meant, also across the turn of the year. */
function julianToIso(dayText: string, now: number): string | null {
  const day = /^\d{1,3}$/.test(dayText.trim()) ? Number(dayText) : 0
  if (day < 1 || day > 366) return null
  const year = new Date(now).getUTCFullYear()
  // Date.UTC carries surplus days into later months, so day 226 of January comes out as 14 August
  // in a common year.
  const thisYear = Date.UTC(year, 0, day)
  const ahead = (thisYear - now) / DAY_MS
  // On 5 January 2026 day 350 would be some 344 days ahead, so it is taken from 2025: 16 December.
  const date = ahead > 180 ? Date.UTC(year - 1, 0, day) : ahead < -180 ? Date.UTC(year + 1, 0, day) : thisYear
  return new Date(date).toISOString().slice(0, 10)
}

/**
 * Anything but one or two hexadecimal digits counts as 0, so the next leg is then expected right
 * behind this one.
 */
const hexNumber = (text: string) => (/^[\da-f]{1,2}$/i.test(text.trim()) ? Number.parseInt(text, 16) : 0)

function readLeg(text: string): BoardingPassLeg {
  let position = 0
  // The start is evaluated before the assignment moves the position on. Each call therefore
  // continues where the last one stopped, and the properties below must stay in the order of the
  // fields.
  const next = (length: number) => text.slice(position, (position += length))
  return {
    pnr: next(7).trim(),
    from_iata: next(3).trim(),
    to_iata: next(3).trim(),
    carrier: next(3).trim(),
    flight_number: next(5).trim().replace(/^0+/, '') || '0',
    flight_date: julianToIso(next(3), Date.now()),
    compartment: next(1).trim(),
    seat: next(4).trim(),
    sequence: next(5).trim(),
    pax_status: next(1).trim(),
    cond_field_len: hexNumber(next(2)),
  }
}

/** Where the number and the day of the flight belong; letters there mean that a blank has been lost before them. */
const isInPlace = (leg: string) => /^(?:\d{4}[A-Z\d ]|\s{5})(?:\d{3}|\s{3})/.test(leg.slice(16))

const isAirport = (code: string) => /^[A-Z]{3}$/.test(code)

const unread = (reason: string): UnreadBoardingPass => ({ ok: false, reason })

/** Reads the text of an IATA bar-coded boarding pass (Resolution 792). */
export function parseBCBP(barcode: unknown): ParsedBoardingPass | UnreadBoardingPass {
  if (typeof barcode !== 'string') return unread('not-a-string')
  const pass = barcode.replaceAll('\r', '')
  if (pass.length < HEADER_LENGTH + LEG_LENGTH) return unread('too-short')
  if (!pass.startsWith('M')) return unread('not-bcbp')
  if (!/[1-4]/.test(pass.charAt(1))) return unread('invalid-leg-count')

  const legCount = Number(pass.charAt(1))
  const nameField = pass.slice(2, 22)
  const name = formatPaxName(nameField)
  if (!name) return unread('no-name')

  const legs: BoardingPassLeg[] = []
  let start = HEADER_LENGTH
  for (let n = 1; n <= legCount; n += 1) {
    // Only the fixed part has to be present; the start may already lie past the end after a long
    // conditional field, which makes the difference negative.
    if (pass.length - start < LEG_LENGTH) return unread(`leg-${n}-truncated`)
    const text = pass.slice(start, start + LEG_LENGTH)
    const leg = readLeg(text)
    if (!isAirport(leg.from_iata) || !isAirport(leg.to_iata)) return unread(`leg-${n}-invalid-iata`)
    // Comes after the airport check, so a leg that fails both is reported as invalid-iata.
    if (!isInPlace(text)) return unread(`leg-${n}-truncated`)
    legs.push(leg)
    start += LEG_LENGTH + leg.cond_field_len
  }
  return {
    ok: true,
    data: {
      pax_name: name,
      pax_name_raw: nameField.trim(),
      n_legs: legCount,
      e_ticket: pass.charAt(22) === 'E',
    },
    legs,
  }
}

/**
 * Ignores case, and gives null both for values that are not text and for codes absent from the
 * table.
 */
export const iataToCountry = (code: unknown): string | null =>
  typeof code === 'string' ? (IATA_COUNTRY[code.toUpperCase()] ?? null) : null

import { IATA_COUNTRY } from './iataCountries'

export interface BoardingPassLeg {
  pnr: string
  from_iata: string
  to_iata: string
  carrier: string
  flight_number: string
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
const LEG_LENGTH = 37
const DAY_MS = 86_400_000

const TITLE = /(?:^|\s)(?:MR|MRS|MS|MISS|DR|PROF)\.?$/i

/** "DOE/JANE MRS" becomes "JANE DOE". */
function formatPaxName(nameField: string): string {
  const [surname = '', given = ''] = nameField.trim().split('/')
  return `${given.trim().replace(TITLE, '').trim()} ${surname.trim()}`.trim()
}

/** A pass gives the day of the year only. One far ahead of today was last year's. */
function julianToIso(dayText: string, now: number): string | null {
  const day = /^\d{1,3}$/.test(dayText.trim()) ? Number(dayText) : 0
  if (day < 1 || day > 366) return null
  const year = new Date(now).getUTCFullYear()
  const thisYear = Date.UTC(year, 0, day)
  const date = thisYear - now > 180 * DAY_MS ? Date.UTC(year - 1, 0, day) : thisYear
  return new Date(date).toISOString().slice(0, 10)
}

const hexNumber = (text: string) => (/^[\da-f]{1,2}$/i.test(text.trim()) ? Number.parseInt(text, 16) : 0)

function readLeg(text: string): BoardingPassLeg {
  let position = 0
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

const isAirport = (code: string) => /^[A-Z]{3}$/.test(code)

const unread = (reason: string): UnreadBoardingPass => ({ ok: false, reason })

/** Reads the text of an IATA bar-coded boarding pass (Resolution 792). */
export function parseBCBP(text: unknown): ParsedBoardingPass | UnreadBoardingPass {
  if (typeof text !== 'string') return unread('not-a-string')
  const pass = text.replaceAll('\r', '')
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
    if (pass.length - start < LEG_LENGTH) return unread(`leg-${n}-truncated`)
    const leg = readLeg(pass.slice(start, start + LEG_LENGTH))
    if (!isAirport(leg.from_iata) || !isAirport(leg.to_iata)) return unread(`leg-${n}-invalid-iata`)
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

export const iataToCountry = (code: unknown): string | null =>
  typeof code === 'string' ? (IATA_COUNTRY[code.toUpperCase()] ?? null) : null

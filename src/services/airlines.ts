/** The airlines that fly to this country; others are written out as a charter. */
export const AIRLINES: readonly string[] = [
  'Air Tanzania',
  'Airlink',
  'EgyptAir',
  'Emirates',
  'Ethiopian Airlines',
  'flydubai',
  'Kenya Airways',
  'Proflight Zambia',
  'Qatar Airways',
  'RwandAir',
  'South African Airways',
  'Turkish Airlines',
]

export const CHARTER = '__CHARTER__'

/** What the list of airlines shows for a stored name. */
export function airlineChoiceOf(airline: string | null | undefined): string {
  if (!airline) return ''
  return AIRLINES.includes(airline) ? airline : CHARTER
}

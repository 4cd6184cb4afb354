export type Sex = 'MALE' | 'FEMALE' | 'OTHER' | ''

/** What a reader found in a text. Empty text where it found nothing. */
export interface IdentityReading {
  format: 'TD3' | 'TD2' | 'TD1' | 'JSON' | 'URL' | 'KV' | 'PLAIN' | 'OCR_RESCUE'
  name: string
  surname: string
  given: string
  sex: Sex
  /** A calendar date from a machine-readable zone; copied as found from other texts. */
  dob_iso: string
  nationality_iso3: string
  passport_no: string
  expiry_iso: string
  /** What should be compared with the document, and why. */
  doubts?: Doubts
}

/** Why a value should be compared with the document, by field. What is certain has no entry. */
export type Doubts = Partial<Record<Exclude<keyof IdentityReading, 'format' | 'doubts'>, string>>

/** Each true or false as the check digit says, null when the digit itself can't be read. */
export interface Td1Checksums {
  documentNo: boolean | null
  dob: boolean | null
  expiry: boolean | null
  composite: boolean | null
  valid: boolean
}

export interface Td1Reading extends IdentityReading {
  format: 'TD1'
  issuing_country: string
  document_number: string
  checksums: Td1Checksums
  /** Trust in the reading, 0 to 100. */
  confidence: number
  warnings: string[]
  /** A misread character was put right with the help of its check digit. */
  repaired: boolean
}

export interface ParsedTravelDocument
  extends IdentityReading, Partial<Omit<Td1Reading, keyof IdentityReading>> {
  source: 'MRZ' | 'STRUCTURED' | 'TEXT' | 'OCR_RESCUE'
  raw: string
}

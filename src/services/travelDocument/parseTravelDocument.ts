import type { IdentityReading, ParsedTravelDocument } from './document'
import { parsePlainName, rescueNameFromOcr } from './freeText'
import { parseStructuredPayload } from './structuredPayload'
import { parseMrzTd1 } from './td1'
import { parseMrzTd2, parseMrzTd3 } from './twoLineZones'

export type { ParsedTravelDocument } from './document'

type Reader = (text: string) => IdentityReading | null

/** From the most certain reading to the least. */
const READERS: readonly (readonly [ParsedTravelDocument['source'], Reader])[] = [
  ['MRZ', parseMrzTd3],
  ['MRZ', parseMrzTd2],
  ['MRZ', parseMrzTd1],
  ['STRUCTURED', parseStructuredPayload],
  ['TEXT', parsePlainName],
  ['OCR_RESCUE', rescueNameFromOcr],
]

/** Who a pasted or recognised text names; null when nobody can be read from it. */
export function parseTravelDocument(text: unknown): ParsedTravelDocument | null {
  if (text == null) return null
  const raw = String(text)
  for (const [source, reader] of READERS) {
    const reading = reader(raw)
    if (reading) return { ...reading, source, raw }
  }
  return null
}

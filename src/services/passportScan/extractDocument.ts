import { messageOf } from '@/core/errors'
import { parseTravelDocument, type ParsedTravelDocument } from '../travelDocument/parseTravelDocument'
import { extractMrz } from './mrzExtraction'
import type { Recognition, RecognizedText } from './recognizer'

export interface ExtractedDocument {
  ok: true
  mrz: string
  doc: ParsedTravelDocument
  candidates: string[]
  strategy: string
}
export type Extraction = ExtractedDocument | { ok: false; reason: string }

/** The document whose machine-readable zone stands in a recognised text. */
export function extractDocument(recognition: Recognition): Extraction {
  if (!recognition.ok) return { ok: false, reason: 'no-ocr-result' }
  try {
    const { mrz, candidates, strategy } = extractMrz(recognition.lines, recognition.text)
    if (!mrz) return { ok: false, reason: 'no-mrz-found' }
    const doc = parseTravelDocument(mrz)
    // A page heading alone also parses, as somebody's plain name.
    if (!doc?.name || doc.source !== 'MRZ') return { ok: false, reason: 'parse-failed' }
    return { ok: true, mrz, doc, candidates, strategy }
  } catch (error) {
    return { ok: false, reason: `extract-throw:${messageOf(error)}` }
  }
}

const mrzLength = (line: string) => line.match(/[A-Z0-9<]/g)?.length ?? 0

/** What was probably wrong with a photo whose text gave no document. */
export function classifyOcrFailure({ text, lines }: RecognizedText): string {
  const hasFillers = text.includes('<')
  if (lines.length < 3 && text.length < 30) return 'ocr-dark'
  if (lines.length > 10 && !hasFillers) return 'ocr-cropped'
  if (hasFillers && lines.every((line) => mrzLength(line) < 20)) return 'ocr-blurry'
  return 'no-mrz-found'
}

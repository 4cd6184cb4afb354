/*
 * Reads one photo repeatedly until its text yields a document: first as taken, then as four
 * processed copies, each at six rotations. Every recognised text goes to extractDocument, and the
 * first success ends the sweep. A failed pass normally leads to the next; only a recogniser that
 * is absent or paused stops everything. One result object carries the last verdict, the last text
 * and the pass count through both loops.
 */
import { messageOf } from '@/core/errors'
import { classifyOcrFailure, extractDocument, type ExtractedDocument } from './extractDocument'
import { _enhanceVariant, type CopyVariant } from './photoCopies'
import type { Progress } from './progress'
import { isRecognizerPaused, recognizeJpeg, recognizePhoto, type Recognition } from './recognizer'

/**
 * Tried in this order, with the untouched photo first, as it needs no copy. The ids stay literal
 * types, from which ScanVariant is derived.
 */
const SCAN_VARIANTS = [
  { id: 'native', label: 'native scan' },
  { id: 'crop-bottom', label: 'MRZ crop' },
  { id: 'contrast', label: 'contrast' },
  { id: 'grayscale', label: 'grayscale' },
  { id: 'binarize', label: 'binarize' },
] as const satisfies readonly { id: 'native' | CopyVariant; label: string }[]
const SCAN_ROTATIONS = [0, 90, 180, 270, 45, 315]
const TOTAL_PASSES = SCAN_VARIANTS.length * SCAN_ROTATIONS.length

export type ScanVariant = (typeof SCAN_VARIANTS)[number]['id']

export interface Photo {
  /** What the recogniser opens. */
  path: string
  /** What the processed copies are drawn from. */
  image: string
}

/**
 * Test `found` first: on success `reason` still holds the verdict of an earlier pass, or the
 * initial one.
 */
export interface SweepResult {
  found: (ExtractedDocument & { rotation: number; variant: ScanVariant }) | null
  /** Why the last readable pass gave no document. */
  reason: string
  /** The recogniser isn't there, so that another photo can't help. */
  isHopeless: boolean
  /**
   * The text of the last pass, empty when that pass failed.
   */
  text: string
  passes: number
}

/** Why another pass or photo can't help either, if so. A single failed pass says nothing of the next. */
function reasonToStop(failure: string): string | null {
  if (failure === 'unbundled') return failure
  return isRecognizerPaused() ? 'ocr-not-available' : null
}

type Recognise = (rotation: number) => Promise<Recognition>

async function recogniserOf(photo: Photo, variant: ScanVariant): Promise<Recognise | null> {
  if (variant === 'native') return (rotation) => recognizePhoto(photo.path, rotation)
  // The copy is made once, and the returned function reuses it for all six rotations.
  const copy = await _enhanceVariant(photo.image, variant)
  return copy === null ? null : (rotation) => recognizeJpeg(copy, rotation)
}

/** Reads one photo and its processed copies at every rotation, until a pass yields a document. */
export async function runOcrSweep(photo: Photo, progress: Progress): Promise<SweepResult> {
  const result: SweepResult = { found: null, reason: 'no-mrz-found', isHopeless: false, text: '', passes: 0 }

  for (const { id: variant, label } of SCAN_VARIANTS) {
    if (variant !== 'native') {
      progress('ocr-pass', {
        passNum: result.passes + 1,
        totalPasses: TOTAL_PASSES,
        label: `Preparing ${label}`,
      })
    }
    const recognise = await recogniserOf(photo, variant)
    if (!recognise) {
      // A copy that can't be made still uses up its six numbers. If contrast is skipped after pass
      // 12, grayscale starts at 19 and the total of 30 stays right.
      result.passes += SCAN_ROTATIONS.length
      continue
    }

    for (const rotation of SCAN_ROTATIONS) {
      result.passes += 1
      const pass = { passNum: result.passes, rotation, variant }
      progress('ocr-pass', { ...pass, totalPasses: TOTAL_PASSES, label: `${label} ${rotation}°` })
      // Without this catch, one throwing pass would end the whole sweep.
      const recognition = await recognise(rotation).catch((error: unknown): Recognition => ({
        ok: false,
        reason: `ocr-throw:${messageOf(error)}`,
      }))
      const lines = recognition.ok ? recognition.lines.length : 0
      progress('ocr-done', { ...pass, ok: recognition.ok, lines })
      result.text = recognition.ok ? recognition.text : ''

      if (!recognition.ok) {
        // When the sweep goes on, `reason` keeps what the last readable pass said.
        const reason = reasonToStop(recognition.reason)
        if (reason) return { ...result, reason, isHopeless: true }
        continue
      }
      // Has to come before the classification, which would call no lines and no characters
      // 'ocr-dark'.
      if (!recognition.text && !lines) {
        result.reason = 'ocr-empty'
        continue
      }
      const extraction = extractDocument(recognition)
      if (extraction.ok) return { ...result, found: { ...extraction, rotation, variant } }
      result.reason = classifyOcrFailure(recognition)
    }
  }
  return result
}

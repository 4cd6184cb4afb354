/*
 * Takes a photo, has it read in a sweep of passes, and repeats this with up to four photos until a
 * document is found. A call first passes the feature switch and the lock that admits one scan at a
 * time; then either the sample or a real scan answers. Helpers report trouble as a plain reason
 * string, which becomes a failure with its hint and ends the scan. A sweep that fails without
 * being hopeless hands its reason to the next photo as guidance. Anything thrown on the way is
 * turned into a failure at the outermost level.
 */
import { messageOf } from '@/core/errors'
import { CAPABILITY_KEYS, isTavrinFeatureOn } from '@/plugins/capabilities'
import { isNative } from '@/plugins/platform'
import { isScanMocked } from '../scanMock'
import { loadCamera, requestCameraAccess, takePhoto, type PhotoSource } from './camera'
import { extractDocument, type ExtractedDocument } from './extractDocument'
import { hintFor, retryGuidance } from './failureHints'
import { runOcrSweep, type ScanVariant } from './ocrSweep'
import { shielded, type Progress } from './progress'
import { isRecognizerAvailable } from './recognizer'

interface PhotoAttempt {
  attempt: number
  passes: number
}

interface PassportFound extends Pick<ExtractedDocument, 'ok' | 'doc' | 'mrz'> {
  raw_text?: string
  attempts?: PhotoAttempt[]
  attempt?: number
  rotation?: number
  variant?: ScanVariant
}

interface PassportNotFound {
  ok: false
  reason: string
  /** What to tell the officer; null when nothing is to be said. */
  hint: string | null
  settingsUrl?: string | null
  attempts?: PhotoAttempt[]
  raw_text?: string
}

export type PassportScan = PassportFound | PassportNotFound

const MOST_PHOTOS = 4
const SAMPLE = [
  'P<UTOERIKSSON<<ANNA<MARIA<<<<<<<<<<<<<<<<<<<',
  'L898902C36UTO7408122F1204159ZE184226B<<<<<10',
]

/**
 * The details are spread last, so they can replace the hint that belongs to the reason.
 */
const failure = (reason: string, details: Partial<PassportNotFound> = {}): PassportNotFound => ({
  ok: false,
  reason,
  hint: hintFor(reason),
  ...details,
})

function readSample(): PassportScan {
  const sample = extractDocument({ ok: true, text: SAMPLE.join('\n'), lines: SAMPLE, blocks: 1 })
  return sample.ok ? sample : failure(sample.reason)
}

async function scan(source: PhotoSource, progress: Progress): Promise<PassportScan> {
  progress('permission-check')
  const camera = await loadCamera()
  if (typeof camera === 'string') return failure(camera)
  // Pictures from the gallery skip this step and never ask for camera access.
  if (source === 'camera') {
    progress('permission-check', { phase: 'requesting' })
    const refusal = await requestCameraAccess(camera)
    if (refusal === 'permission-permanent') {
      return failure(refusal, { settingsUrl: isNative() ? 'app-settings:' : null })
    }
    if (refusal) return failure(refusal)
  }

  const canRead = await isRecognizerAvailable()
  const attempts: PhotoAttempt[] = []
  // Stays null for the first photo, so guidance starts with the second.
  let lastReason: string | null = null
  let text = ''
  for (let attempt = 1; attempt <= MOST_PHOTOS; attempt += 1) {
    if (lastReason) progress('retry-guidance', { attempt, guidance: retryGuidance(lastReason) })
    progress('photo-start', { attempt, source })
    const photo = await takePhoto(camera, source, lastReason)
    if (typeof photo === 'string') return failure(photo)
    progress('photo-done', { attempt })
    if (!canRead) return failure('ocr-not-available')

    progress('ocr-start', { attempt, rotation: 0 })
    const sweep = await runOcrSweep(photo, progress)
    attempts.push({ attempt, passes: sweep.passes })
    // Overwritten by each photo, so the final failure carries the text of the last one only.
    text = sweep.text
    if (sweep.found) {
      const { doc, mrz, rotation, variant } = sweep.found
      return { ok: true, doc, mrz, raw_text: text, attempts, rotation, variant, attempt }
    }
    // Another photo would not change this outcome, so the remaining ones are not asked for.
    if (sweep.isHopeless) return failure(sweep.reason)
    lastReason = sweep.reason
  }
  return failure('all-attempts-failed', { attempts, raw_text: text })
}

let isScanning = false

/** Reads a passport or identity card from up to four photos. Always answers, never rejects. */
export async function scanPassport({
  source = 'camera',
  onProgress,
}: { source?: PhotoSource; onProgress?: Progress } = {}): Promise<PassportScan> {
  if (!isTavrinFeatureOn(CAPABILITY_KEYS.MRZ)) return failure('disabled')
  if (isScanning) return failure('scan-in-progress')
  // No await lies between the test above and this line, so two calls can't both get past it.
  isScanning = true
  try {
    // The await matters: a bare return would release the lock while the scan still runs and let
    // its rejection slip past the catch.
    return isScanMocked() ? readSample() : await scan(source, shielded(onProgress))
  } catch (error) {
    console.error('[passportScan] orchestrator threw:', messageOf(error))
    return failure(`orchestrator-error:${messageOf(error) || 'unknown'}`)
  } finally {
    isScanning = false
  }
}

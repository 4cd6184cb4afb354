/** What the officer reads when a scan ends without a document. A cancelled photo needs no words. */
const FAILURE_HINTS = Object.freeze({
  disabled: 'Passport scanning is turned off. Enable it in Settings → Capabilities.',
  'ocr-not-available': 'Text recogniser is unavailable on this device — paste the MRZ or type the name.',
  unbundled: 'OCR is not available in this build — paste the two MRZ lines or type the name.',
  'camera-import-failed': 'Camera plugin missing in this build — paste the MRZ or type the name.',
  'camera-not-available': 'No camera is available on this device — paste the MRZ or type the name.',
  'permission-denied': 'Camera permission denied. Tap "Try again" and allow camera access when prompted.',
  'permission-permanent': 'Camera access is blocked. Open Settings → App → Permissions and enable Camera.',
  'photo-cancelled': null,
  'photo-failed': 'Could not take the photo — try again, or pick from gallery.',
  'no-photo-path': 'Photo capture returned no file — try again, or pick from gallery.',
  'ocr-empty':
    'No text detected. Move closer, add light, hold steady — or pick a clearer photo from gallery.',
  'ocr-dark': 'The photo is too dark. Move to a brighter area, turn on flash, or pick from gallery.',
  'ocr-blurry':
    'The image is blurry. Tap the screen to focus and hold steady — or pick a sharper photo from gallery.',
  'ocr-cropped':
    'The bottom of the passport is cut off. Move the camera lower so the full MRZ strip is visible.',
  'ocr-failed': 'Text recogniser failed — try again with better lighting, or pick a photo from gallery.',
  'ocr-timeout':
    'Text recognition is taking too long. Try again, or pick a smaller / clearer photo from gallery.',
  'no-mrz-found':
    "Couldn't find the passport code (MRZ). Keep the bottom strip with <<< fully in frame, well-lit, and sharp.",
  'parse-failed':
    'MRZ detected but could not be read clearly. Try a brighter photo or paste the two MRZ lines.',
  'all-attempts-failed':
    'Scanning failed after several attempts. Pick from gallery, paste the MRZ, or type the name.',
  'scan-in-progress': 'A scan is already in progress. Please wait.',
  'orchestrator-error': 'Internal error during scanning. Pick from gallery, paste the MRZ, or type the name.',
})

/**
 * Taken from the table's keys, so a new entry is recognised without further change, and removing
 * one that knownReason falls back on fails the type check.
 */
type Reason = keyof typeof FAILURE_HINTS

/** A reason may carry details behind a colon or hyphen: "orchestrator-error:out of memory". */
function knownReason(reason: string): Reason {
  // No key is another key plus a hyphen, so at most one can match. A new key that broke this would
  // make the result depend on the order of the table.
  const reasons = Object.keys(FAILURE_HINTS) as Reason[]
  // The separator has to follow the key: 'ocr-dark:12' finds 'ocr-dark', but 'ocr-darkness'
  // doesn't and drops to the rules below.
  const known = reasons.find(
    (key) => reason === key || reason.startsWith(`${key}:`) || reason.startsWith(`${key}-`),
  )
  // Has to precede the prefix rule, which would turn 'ocr-dark' into 'ocr-failed'.
  if (known) return known
  // Catches codes without an entry of their own, such as 'ocr-error' or 'ocr-throw:out of memory'.
  if (reason.startsWith('ocr-')) return 'ocr-failed'
  // The 'extract-throw:…' that extractDocument builds becomes 'parse-failed'. Anything still
  // unknown, such as 'not-native', ends as 'orchestrator-error', so the lookup in hintFor can't
  // miss.
  return /^(?:parser|extract)-/.test(reason) ? 'parse-failed' : 'orchestrator-error'
}

/**
 * Null comes back for 'photo-cancelled' alone and means that nothing should be shown. A reason
 * that isn't a string gets the text for an internal error.
 */
export const hintFor = (reason: unknown): string | null =>
  FAILURE_HINTS[typeof reason === 'string' ? knownReason(reason) : 'orchestrator-error']

/**
 * Looked up by the exact reason, without the prefix matching of knownReason; others get the
 * general advice in retryGuidance. A Map finds no inherited names, as a plain object would for
 * 'constructor'. The camera prompt puts the text behind 'Try again — ', so each entry has to read
 * well after a dash.
 */
const GUIDANCE = new Map<string, string>([
  ['ocr-dark', 'Add more light or move to a brighter spot, then try again.'],
  ['ocr-blurry', 'Tap the screen to focus before shooting and hold the device still.'],
  ['ocr-cropped', 'Move the camera lower so the entire bottom strip (<<<) fits in the frame.'],
  [
    'no-mrz-found',
    'Position the passport so the two machine-readable lines at the bottom are fully visible.',
  ],
  ['ocr-empty', 'Ensure the passport data page is fully in the frame with good lighting.'],
  ['parse-failed', 'The MRZ strip was detected but unclear. Try better lighting and a steady hand.'],
])

/** What to do better in the next photo. */
export const retryGuidance = (reason: string): string =>
  GUIDANCE.get(reason) ?? 'Adjust the angle, ensure good lighting, and try again.'

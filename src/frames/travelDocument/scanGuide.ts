/** How to photograph a document so that it can be read. */
export const SCAN_GUIDE: readonly {
  tag: string
  title: string
  numbered?: boolean
  lines: readonly string[]
}[] = Object.freeze([
  {
    tag: 'DO',
    title: 'Best results',
    lines: [
      'Open the passport flat at the data page.',
      'Frame the whole MRZ strip: the two lines with <<<.',
      'Use bright, even light.',
      'Hold the phone 15–25 cm away and tap to focus.',
      'Keep the phone parallel to the page and steady for a second.',
      'For national IDs (TD1 format), photograph the back of the card.',
    ],
  },
  {
    tag: "DON'T",
    title: 'What breaks the scan',
    lines: [
      'No direct flash on glossy pages.',
      'No tilt: the MRZ’s OCR-B characters read only head-on.',
      'Do not crop the bottom strip.',
      'No plastic sleeves, laminate covers or wet pages.',
      'No movement during capture.',
      'Damaged or worn passport? Paste the MRZ instead.',
    ],
  },
  {
    tag: 'HOW',
    title: 'What the scanner does in the background',
    numbered: true,
    lines: [
      'Takes one high-quality photo (2400 px wide, JPEG quality 90).',
      'Recognises Latin text on the device at 6 rotations: 0°, 90°, 180°, 270°, 45° and 315°.',
      'If that fails, tries four processed copies of the photo at every rotation: MRZ-only crop, contrast boost, grayscale, adaptive black-and-white.',
      'Verifies candidates against the ICAO 9303 check digits.',
      'Asks for up to 4 fresh photos, with guidance between them.',
    ],
  },
  {
    tag: 'LIMITS',
    title: 'Honest limitations',
    lines: [
      'About 85–94 % of first, well-lit photos are read correctly.',
      'When the MRZ cannot be read, paste the two lines or type the name: the form still saves.',
      'The NFC chip is not read, only the printed MRZ.',
      'Damaged, faded or pre-2005 passports without an MRZ cannot be scanned.',
      'The scanner sends nothing anywhere.',
    ],
  },
  {
    tag: 'IF IT FAILS',
    title: 'Fallback paths (every screening can still be saved)',
    lines: [
      'Pick a sharper photo from the gallery.',
      'Paste the MRZ lines copied from a reader app, NFC tool or another phone.',
      'Close this panel and type the name.',
    ],
  },
])

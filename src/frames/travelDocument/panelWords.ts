import { genderLabel } from '@/records/primaryLabels'
import type { IconName } from '@/ui/icons'

/** What the panel says, and which ways to a document it offers: screens put it in their own words. */
export interface PanelWords {
  title: string
  menu: { title: string; about: string; choose?: string }
  choices: readonly {
    title: string
    about: string
    icon: IconName
    way: 'camera' | 'gallery' | 'paste' | 'close'
  }[]
  /** How to photograph a document stands under the choices. */
  isGuided?: boolean
  /** Where no photo can be read; without it the scanner says so itself. */
  unavailable?: { title: string; lines: readonly string[]; paste: string }
  /** In `about` here and below, what stands between backticks is emphasised. */
  paste: { title: string; about: string; empty: string; nameless: string; unreadable: string }
  /** `title` has a place for the kind of document: "Parsed from {format}". */
  result: { title: string; about: string; apply: string; back: string }
  facts: readonly {
    label: string
    field: 'name' | 'sex' | 'dob_iso' | 'nationality_iso3' | 'passport_no' | 'expiry_iso'
    /** Shown even without a value. */
    always?: boolean
    word?: (value: string) => string
  }[]
}

/** Those of the first screening. */
export const CAPTURE_WORDS: PanelWords = {
  title: 'Passport / ID Entry',
  menu: {
    title: 'Scan a passport or national ID',
    about: 'On-device OCR with 6-rotation × 5-variant retry. Works fully offline. No data leaves the device.',
    choose: 'Choose a capture method',
  },
  choices: [
    {
      title: 'Passport',
      about: 'Photograph the passport data page — we read the MRZ at the bottom',
      icon: 'camera',
      way: 'camera',
    },
    {
      title: 'National ID',
      about: 'Photograph the back of the ID card — we read the machine-readable zone',
      icon: 'id-card',
      way: 'camera',
    },
    {
      title: 'Pick a photo from gallery',
      about: "Use a photo you already have — we'll OCR every rotation and crop until the MRZ reads",
      icon: 'folder',
      way: 'gallery',
    },
    {
      title: 'Paste MRZ text or QR payload',
      about: 'Use this when you copy the two MRZ lines from an NFC reader or another app',
      icon: 'clipboard',
      way: 'paste',
    },
    {
      title: 'Type the name manually',
      about: 'Close this panel and type directly into the name field',
      icon: 'edit',
      way: 'close',
    },
  ],
  isGuided: true,
  paste: {
    title: 'Paste MRZ, QR payload, or full name',
    about:
      'Examples accepted: the two 44-character passport MRZ lines, a QR payload with `name=...`, JSON with `"name"`, or a plain printable name.',
    empty: 'Paste an MRZ line, QR payload, or a full name first.',
    nameless:
      'Could not find a name in that text. Paste either the two MRZ lines from a passport, a QR payload, or just the traveller name.',
    unreadable: 'Could not read that text. Try pasting just the name.',
  },
  result: {
    title: 'Parsed from {format}',
    about: 'Review before applying. Only fields with values will be filled; manual edits still win.',
    apply: 'Apply to form',
    back: '← Back',
  },
  facts: [
    { label: 'Name', field: 'name', always: true },
    { label: 'Sex', field: 'sex', word: genderLabel },
    { label: 'DOB', field: 'dob_iso' },
    { label: 'Nationality', field: 'nationality_iso3' },
    { label: 'Passport No.', field: 'passport_no' },
    { label: 'Expiry', field: 'expiry_iso' },
  ],
}

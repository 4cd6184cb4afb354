import type { PanelWords } from '@/frames/travelDocument/panelWords'

/** The document panel in the case form: shorter, since whoever opens it has the traveller beside him. */
export const DOCUMENT_WORDS: PanelWords = {
  title: 'Scan passport or national ID',
  menu: {
    title: 'What are you scanning?',
    about: "Take a photo and we'll fill the form. Works without network.",
  },
  choices: [
    {
      title: 'Passport',
      about: 'Photograph the data page — we read the MRZ at the bottom',
      icon: 'camera',
      way: 'camera',
    },
    {
      title: 'National ID',
      about: 'Photograph the front of the ID card — reads the TD1 MRZ (3 lines × 30 chars) or barcode',
      icon: 'id-card',
      way: 'camera',
    },
    {
      title: 'Pick a photo from gallery',
      about: 'Use a photo that you already have',
      icon: 'folder',
      way: 'gallery',
    },
    {
      title: 'Paste MRZ text or QR payload',
      about: 'Use this when you copy the MRZ from another app',
      icon: 'clipboard',
      way: 'paste',
    },
    {
      title: 'Type the name manually',
      about: 'Close this panel and type directly into the form',
      icon: 'edit',
      way: 'close',
    },
  ],
  unavailable: {
    title: 'Scan document',
    lines: ['Live document scanner is unavailable in this build.', 'Use the manual paste flow instead.'],
    paste: 'Enter MRZ manually',
  },
  paste: {
    title: 'Paste MRZ, QR payload, or full name',
    about:
      'Examples accepted: the two 44-character passport MRZ lines, a QR with `name=...`, JSON with `"name"`, or a plain printable name.',
    empty: 'Paste an MRZ line, QR payload, or a full name first.',
    nameless:
      'Could not find a name in that text. Paste either the two MRZ lines, a QR payload, or just the traveller name.',
    unreadable: 'Could not read that text. Try pasting just the name.',
  },
  result: {
    title: 'Scan complete — review and apply',
    about: 'Check the values below; tap `Apply` to fill the form, or scan again.',
    apply: 'Apply',
    back: '← Scan again',
  },
  facts: [
    { label: 'Name', field: 'name' },
    { label: 'Gender', field: 'sex' },
    { label: 'Nationality', field: 'nationality_iso3' },
    { label: 'Document', field: 'passport_no' },
  ],
}

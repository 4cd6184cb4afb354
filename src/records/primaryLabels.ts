import { codeText } from '@/core/text'
import type { PrimaryScreening, TravelDirection } from '@/db/recordTypes'
import type { CardinalSign } from './primaryScreening'

export const DIRECTION_LABELS: Readonly<Record<TravelDirection, string>> = Object.freeze({
  ENTRY: 'Entry',
  EXIT: 'Exit',
  TRANSIT: 'Transit',
})

export const DIRECTION_ARROWS: Readonly<Record<TravelDirection, string>> = Object.freeze({
  ENTRY: '→',
  EXIT: '←',
  TRANSIT: '⇌',
})

export const GENDER_LABELS: Readonly<Record<string, string>> = Object.freeze({
  MALE: 'Male',
  FEMALE: 'Female',
  OTHER: '—',
  UNKNOWN: '—',
})

export const GENDER_SYMBOLS: Readonly<Record<string, string>> = Object.freeze({
  MALE: '♂',
  FEMALE: '♀',
  OTHER: '?',
  UNKNOWN: '?',
})

export const CARDINAL_SIGN_LABELS: Readonly<Record<CardinalSign, string>> = Object.freeze({
  temperature: 'Temperature (fever)',
  vomiting: 'Vomiting',
  diarrhea: 'Diarrhea',
  bleeding_bruising: 'Bleeding / bruising',
  confusion_recent_onset: 'Confusion of recent onset',
  skin_rash: 'Skin rash',
  cough: 'Cough',
  obviously_unwell: 'Obviously Unwell',
})

const labelIn =
  (labels: Readonly<Record<string, string>>) =>
  (code: unknown): string => {
    const key = String(code ?? '').toUpperCase()
    return Object.hasOwn(labels, key) ? labels[key]! : codeText(code) || '—'
  }

/** "Entry"; a code that is not known as it stands, "—" for none. */
export const directionLabel = labelIn(DIRECTION_LABELS)
export const genderLabel = labelIn(GENDER_LABELS)

/** The ticked signs of a stored screening, as words: "skin rash". A text that is no list has none. */
export function tickedSigns(screening: Partial<Pick<PrimaryScreening, 'quick_symptoms_json'>>): string[] {
  try {
    const codes: unknown = JSON.parse(screening.quick_symptoms_json ?? '[]')
    return Array.isArray(codes) ? codes.map((code) => codeText(code).replace(/^cardinal:/, '')) : []
  } catch {
    return []
  }
}

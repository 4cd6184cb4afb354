import { parseRecordTime } from '@/core/recordTime'
import type { EnteredTraveller } from '@/frames/travelDocument/contradictions'
import { t } from '@/i18n/displayLanguage'
import { alpha3ToAlpha2 } from '@/services/countries/countries'
import type { ParsedTravelDocument } from '@/services/travelDocument/parseTravelDocument'
import { NAME_MAX_LENGTH, type CaptureForm } from './captureForm'

const DOCUMENT_NUMBER_MAX_LENGTH = 60

/** The calendar day that a document names; other texts than machine-readable zones may hold anything. */
function birthDay(text: string): string | null {
  const day = text.trim().slice(0, 10)
  return /^\d{4}-\d{2}-\d{2}$/.test(day) && parseRecordTime(day) ? day : null
}

/** Completed years; null for a date that can't be read or lies ahead. */
export function ageFromBirthDate(birthDate: string, today = new Date()): number | null {
  const born = parseRecordTime(birthDate)
  if (!born) return null
  const months = today.getMonth() - born.getMonth()
  const hadBirthday = months > 0 || (months === 0 && today.getDate() >= born.getDate())
  const age = today.getFullYear() - born.getFullYear() - (hadBirthday ? 0 : 1)
  return age < 0 ? null : age
}

/** Takes off what a document filled in. What the officer has changed since stays. */
export function removeScannedDocument({ values, choose }: CaptureForm): void {
  const { scanned } = values
  if (scanned?.name && values.name === scanned.name) choose('name', '')
  if (scanned?.gender && values.gender === scanned.gender) choose('gender', null)
  values.document = {}
  values.scanned = null
}

/** In the order in which they are read out; what the form does not take over needs no second look. */
const TAKEN_OVER = [
  ['name', 'Name'],
  ['sex', 'Sex'],
  ['dob_iso', 'DOB'],
  ['nationality_iso3', 'Nationality'],
  ['passport_no', 'Passport No.'],
] as const

export const enteredTraveller = ({ values }: CaptureForm): EnteredTraveller => ({
  name: values.name,
  sex: values.gender,
  born: values.document.traveler_dob,
  nationality: values.document.traveler_nationality_country_code,
})

/**
 * Fills the form from a document in place of the one before. A sex that the officer chose stays, unless the
 * document `isReplacing` what was entered.
 */
export function applyScannedDocument(
  form: CaptureForm,
  found: ParsedTravelDocument,
  isReplacing = false,
): void {
  removeScannedDocument(form)
  const { values, choose } = form
  if (isReplacing) choose('gender', null)
  const name = found.name.slice(0, NAME_MAX_LENGTH)
  if (name) choose('name', name)
  const gender = !values.gender && (found.sex === 'MALE' || found.sex === 'FEMALE') ? found.sex : undefined
  if (gender) choose('gender', gender)

  const nationality = alpha3ToAlpha2(found.nationality_iso3)
  const number = found.passport_no.slice(0, DOCUMENT_NUMBER_MAX_LENGTH)
  const born = birthDay(found.dob_iso)
  const age = born === null ? null : ageFromBirthDate(born)
  values.document = {
    ...(nationality && { traveler_nationality_country_code: nationality }),
    ...(number && { travel_document_number: number }),
    travel_document_type: found.format === 'TD1' ? 'NATIONAL_ID' : 'PASSPORT',
    ...(born && { traveler_dob: born }),
    ...(age !== null && { traveler_age_years: age }),
  }
  const { doubts = {} } = found
  values.scanned = {
    name,
    gender,
    doubts: TAKEN_OVER.flatMap(([field, label]) =>
      doubts[field] ? [`${t(label)}: ${t(doubts[field])}`] : [],
    ),
  }
}

import { parseRecordTime } from '@/core/recordTime'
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

/** Fills the form from a document. What the document does not say stays, and so does a chosen sex. */
export function applyScannedDocument({ values, choose }: CaptureForm, found: ParsedTravelDocument): void {
  if (found.name) choose('name', found.name.slice(0, NAME_MAX_LENGTH))
  if (!values.gender && (found.sex === 'MALE' || found.sex === 'FEMALE')) choose('gender', found.sex)

  const number = found.passport_no.slice(0, DOCUMENT_NUMBER_MAX_LENGTH)
  // Two documents are never mixed: the first may have been somebody else's.
  if (number && number !== values.document.travel_document_number) values.document = {}
  const { document } = values
  const nationality = alpha3ToAlpha2(found.nationality_iso3)
  if (nationality) document.traveler_nationality_country_code = nationality
  if (number) document.travel_document_number = number
  document.travel_document_type = found.format === 'TD1' ? 'NATIONAL_ID' : 'PASSPORT'
  const born = birthDay(found.dob_iso)
  if (!born) return
  document.traveler_dob = born
  const age = ageFromBirthDate(born)
  if (age !== null) document.traveler_age_years = age
}

import type { SecondaryCase } from '@/db/recordTypes'
import { CASE_FIELD_NAMES, shownEntry, storedEntry, type CaseField } from '@/records/caseFields'
import { internationalPhone, nextOfKinPhone } from '@/records/phoneNumbers'
import { airlineChoiceOf } from '@/services/airlines'
import type { CaseFormState } from '../caseFormState'
import { emptyProfile, type ProfileForm } from './profileForm'
import { PURPOSES } from './travelChoices'

/** What a traveller's profile and readings are in the form, and what they are in the case. */

const isInProfile = (field: CaseField, profile: ProfileForm): field is CaseField & keyof ProfileForm =>
  Object.hasOwn(profile, field)

/** The last word is the surname, as travellers here write their names. */
function splitFullName(fullName: string): Pick<SecondaryCase, 'surname' | 'first_names'> {
  const words = fullName.trim().split(/\s+/)
  const surname = words.pop()
  return { surname: surname || null, first_names: words.join(' ') || null }
}

export function profileToCase({
  profile,
  otherPurpose,
}: Pick<CaseFormState, 'profile' | 'otherPurpose'>): Partial<SecondaryCase> {
  const fields = CASE_FIELD_NAMES.filter((field) => isInProfile(field, profile))
  const { purpose_of_travel: purpose, arrival_datetime_input: arrival } = profile
  return {
    ...(Object.fromEntries(
      fields.map((field) => [field, storedEntry(field, profile[field])]),
    ) as Partial<SecondaryCase>),
    ...splitFullName(profile.traveler_full_name),
    traveler_gender: profile.traveler_gender,
    traveler_age_years: profile.traveler_age_years || null,
    phone_number: internationalPhone(profile.phone_number) || null,
    next_of_kin_phone: nextOfKinPhone(profile.next_of_kin_phone) || null,
    arrival_datetime: arrival ? `${arrival.replace('T', ' ')}:00` : null,
    purpose_of_travel: (purpose === 'OTHER' && otherPurpose.trim()) || purpose || null,
  }
}

/** The year at the start of a date, which may be all that is known of it. */
export const yearOf = (date: string | null | undefined): number | null =>
  Number(String(date ?? '').slice(0, 4)) || null

/** Whoever saves a profile has looked at all of it. Only that splits the name. */
export const isProfileSaved = ({ surname }: SecondaryCase): boolean => Boolean(surname)

/** What the case says goes before what the first screening proposes, which counts until the profile is saved. */
export function caseToProfile(state: CaseFormState, record: SecondaryCase): void {
  const { profile } = state
  const proposed = isProfileSaved(record) ? emptyProfile() : { ...profile }
  for (const field of CASE_FIELD_NAMES)
    if (isInProfile(field, profile))
      Object.assign(profile, { [field]: shownEntry(field, record[field] || proposed[field]) })
  const age = Number(profile.traveler_age_years) || null
  profile.traveler_age_years = age
  // Twelve months are stored as one year, and so is a child of one year.
  if (age && age !== 1) state.infantMode = age < 1
  profile._age_months = age && state.infantMode ? Math.round(age * 12) : null
  profile.traveler_dob = record.traveler_dob || proposed.traveler_dob
  profile._birth_year = yearOf(profile.traveler_dob)
  profile.national_notified_at = record.national_notified_at || null
  profile.arrival_datetime_input = (record.arrival_datetime ?? '').slice(0, 16).replace(' ', 'T')

  const purpose = record.purpose_of_travel ?? ''
  const isListed = !purpose || Object.hasOwn(PURPOSES, purpose)
  profile.purpose_of_travel = isListed ? purpose : 'OTHER'
  state.otherPurpose = isListed ? '' : purpose
  state.airlineChoice = airlineChoiceOf(profile.airline)
}

const reading = (value: unknown): number | null =>
  value === null || value === '' || !Number.isFinite(Number(value)) ? null : Number(value)

/** The only reading that this form takes; the others stay as they are stored. */
export function temperatureToCase({ vitals }: Pick<CaseFormState, 'vitals'>): Partial<SecondaryCase> {
  const temperature_value = reading(vitals.temperature_value)
  return {
    temperature_value,
    temperature_unit: temperature_value === null ? null : vitals.temperature_unit,
  }
}

/** Without a temperature of its own the case keeps the first screening's. */
export function caseToVitals({ vitals }: CaseFormState, record: SecondaryCase): void {
  if (record.temperature_value != null)
    Object.assign(vitals, {
      temperature_value: record.temperature_value,
      temperature_unit: record.temperature_unit || vitals.temperature_unit,
    })
  Object.assign(vitals, {
    pulse_rate: record.pulse_rate ?? null,
    respiratory_rate: record.respiratory_rate ?? null,
    bp_systolic: record.bp_systolic ?? null,
    bp_diastolic: record.bp_diastolic ?? null,
    oxygen_saturation: record.oxygen_saturation ?? null,
    triage_category: record.triage_category || '',
    emergency_signs_present: record.emergency_signs_present ?? 0,
    general_appearance: record.general_appearance || '',
  })
}

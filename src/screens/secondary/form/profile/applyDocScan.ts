import { messageOf } from '@/core/errors'
import type { EnteredTraveller } from '@/frames/travelDocument/contradictions'
import { parseRecordTime } from '@/core/recordTime'
import { alpha3ToAlpha2 } from '@/services/countries/countries'
import { resolveOwnCountryCode } from '@/core/deployment'
import type { ParsedTravelDocument } from '@/services/travelDocument/parseTravelDocument'
import type { CaseFormState } from '../caseFormState'
import { emptyProfile, type ProfileForm } from './profileForm'
import { monthsBetween, OLDEST } from './travellerAge'

/** What a travel document or a boarding pass says about the traveller. */
export type DocScan =
  | { kind: 'passport'; doc: ParsedTravelDocument; isReplacing?: boolean }
  | {
      kind: 'bcbp'
      name: string
      origin_country: string | null
      first_leg: { carrier?: string | null; flight_number?: string | null } | null
    }

export const enteredTraveller = (profile: ProfileForm): EnteredTraveller => ({
  name: profile.traveler_full_name,
  sex: profile.traveler_gender,
  born: profile.traveler_dob,
  nationality: profile.traveler_nationality_country_code,
})

const NAME_MAX = 150
const FLIGHT_MAX = 40
/** What machine-readable zones say of their holder beside the name. */
const IDENTITY = [
  'traveler_gender',
  'traveler_age_years',
  'traveler_dob',
  '_birth_year',
  '_age_months',
  'travel_document_type',
  'travel_document_number',
  'traveler_nationality_country_code',
] as const satisfies (keyof ProfileForm)[]

/** What the officer entered stays. Says whether something was written. */
function fillIfEmpty<Field extends keyof ProfileForm>(
  profile: ProfileForm,
  field: Field,
  value: ProfileForm[Field] | undefined,
): boolean {
  if (value === null || value === undefined || value === '' || profile[field]) return false
  profile[field] = value
  return true
}

const isMachineRead = ({ format, source }: ParsedTravelDocument): boolean =>
  source === 'MRZ' || /^TD[123]$/.test(format)

/** Months since a believable date of birth, else null. */
function monthsOld(born: string, now: Date): number | null {
  const day = parseRecordTime(born)
  if (!day || day > now) return null
  const months = monthsBetween(born, now) ?? 0
  return months <= OLDEST * 12 ? months : null
}

type Fill = <Field extends keyof ProfileForm>(field: Field, value: ProfileForm[Field] | undefined) => boolean

function fillAge(state: CaseFormState, fill: Fill, born: string): void {
  const months = monthsOld(born, new Date())
  if (months === null) return
  const isNew = fill('traveler_age_years', Math.floor(months / 12))
  fill('_birth_year', Number(born.slice(0, 4)))
  fill('traveler_dob', born)
  if (!isNew || months >= 12) return
  state.infantMode = true
  state.profile._age_months = months
}

function fillFromDocument(state: CaseFormState, fill: Fill, doc: ParsedTravelDocument): void {
  fill('traveler_full_name', doc.name.slice(0, NAME_MAX))
  // Other texts may hold anything; only a machine-readable zone is checked.
  if (!isMachineRead(doc)) return
  if (doc.sex === 'MALE' || doc.sex === 'FEMALE') fill('traveler_gender', doc.sex)
  const nationality = alpha3ToAlpha2(doc.nationality_iso3)
  fill('traveler_nationality_country_code', nationality)
  const number = doc.passport_no.replace(/[<\s]/g, '')
  if (/^[a-z\d]{4,15}$/i.test(number)) fill('travel_document_number', number)
  fill('travel_document_type', /^TD[12]$/.test(doc.format) ? 'TRAVEL_DOCUMENT' : 'PASSPORT')
  if (doc.dob_iso) fillAge(state, fill, doc.dob_iso)
  if (nationality !== resolveOwnCountryCode()) fill('journey_start_country_code', nationality)
}

/** Takes out who the traveller is, as far as the document tells it instead. */
function forgetTraveller(state: CaseFormState, doc: ParsedTravelDocument): void {
  state.profile.traveler_full_name = ''
  if (!isMachineRead(doc)) return
  // Foreigners were taken to come from home.
  const { traveler_nationality_country_code: home, journey_start_country_code: start } = state.profile
  if (start === home && home !== resolveOwnCountryCode()) state.profile.journey_start_country_code = ''
  const blank = emptyProfile()
  for (const field of IDENTITY) Object.assign(state.profile, { [field]: blank[field] })
  state.infantMode = false
}

/** Fills what is still empty in the traveller's profile. Says whether there was anything to fill. */
export function applyDocScanResult(state: CaseFormState, scan: DocScan): boolean {
  let written = 0
  const fill: Fill = (field, value) => {
    const isWritten = fillIfEmpty(state.profile, field, value)
    if (isWritten) written += 1
    return isWritten
  }
  try {
    if (scan.kind === 'passport') {
      if (scan.isReplacing) forgetTraveller(state, scan.doc)
      fillFromDocument(state, fill, scan.doc)
    } else {
      fill('traveler_full_name', scan.name.slice(0, NAME_MAX))
      if (scan.origin_country?.length === 2) fill('journey_start_country_code', scan.origin_country)
      if (scan.first_leg) {
        const { carrier, flight_number } = scan.first_leg
        fill('conveyance_type', 'AIR')
        const flight = `${carrier ?? ''}${flight_number ?? ''}`.trim().toUpperCase()
        fill('conveyance_identifier', flight.slice(0, FLIGHT_MAX))
      }
    }
  } catch (error) {
    console.debug('[secondary-doc-scan] result mapping failed:', messageOf(error))
    return false
  }
  return written > 0
}

import { AIRLINES, CHARTER } from '@/services/airlines'
import type { CaseFormState } from '../caseFormState'

/** What a traveller's journey can be, as the profile offers it. */
export const TRANSPORT_MODES = Object.freeze({ LAND: 'Land', AIR: 'Air', SEA: 'Water' })

const DOCUMENT_TYPES = Object.freeze({
  PASSPORT: 'Passport',
  BORDER_PASS: 'Border Pass',
  TRAVEL_DOCUMENT: 'Travel Document',
})

export const PURPOSES = Object.freeze({
  TOURISM: 'Tourism / Holiday',
  BUSINESS: 'Business',
  VISITING_FAMILY: 'Visiting family / friends',
  RETURNING_RESIDENT: 'Returning resident',
  WORK: 'Work / Employment',
  STUDY: 'Study / Education',
  MEDICAL: 'Medical / Health',
  OFFICIAL: 'Official / Government',
  CONFERENCE: 'Conference / Meeting',
  TRANSIT: 'Transit',
  OTHER: 'Other',
})

type Journey = Pick<CaseFormState, 'profile' | 'airlineChoice'>

/** A border pass takes nobody onto an aircraft. */
export function documentTypes(mode: string): Readonly<Record<string, string>> {
  const { BORDER_PASS: _pass, ...others } = DOCUMENT_TYPES
  return mode === 'AIR' ? others : DOCUMENT_TYPES
}

/** What only the former means of transport had goes with it. */
export function changeTransport(journey: Journey, mode: string): void {
  const { profile } = journey
  profile.conveyance_type = mode
  if (mode === 'AIR') {
    profile.vehicle_reg = ''
    if (profile.travel_document_type === 'BORDER_PASS') profile.travel_document_type = ''
  } else {
    profile.airline = ''
    journey.airlineChoice = ''
  }
}

export function changeAirline(journey: Journey, choice: string): void {
  const { profile } = journey
  journey.airlineChoice = choice
  if (AIRLINES.includes(choice)) profile.airline = choice
  // A charter that was typed before is still there when it is chosen again.
  else if (choice === CHARTER && AIRLINES.includes(profile.airline)) profile.airline = ''
}

import { deployment } from '@/core/deployment'
import { localMinute } from '@/core/recordTime'
import { isNextOfKinPhone } from '@/records/phoneNumbers'
import { latestNow } from '@/sync/serverTime'
import type { ProfileFaults, ProfileField, ProfileForm } from './profileForm'
import { isBirthYear } from './travellerAge'

type Rule = readonly [field: ProfileField, isMissing: (profile: ProfileForm) => boolean, message: string]

const brokenRules = (rules: readonly Rule[], profile: ProfileForm): readonly Rule[] =>
  rules.filter(([, isMissing]) => isMissing(profile))

const messagesOf = (rules: readonly Rule[], profile: ProfileForm): string[] =>
  brokenRules(rules, profile).map(([, , message]) => message)

const IDENTITY: readonly Rule[] = [
  [
    'traveler_full_name',
    ({ traveler_full_name }) => traveler_full_name.trim().length < 2,
    'Traveller full name is required (minimum 2 characters).',
  ],
  [
    'traveler_gender',
    ({ traveler_gender }) => !['MALE', 'FEMALE'].includes(traveler_gender),
    'Traveller gender (Male or Female) is required.',
  ],
  [
    'traveler_age_or_dob',
    ({ traveler_age_years, _birth_year, traveler_dob }) =>
      !traveler_age_years && !isBirthYear(_birth_year) && !traveler_dob,
    'Age or date of birth is required.',
  ],
  [
    'traveler_nationality_country_code',
    ({ traveler_nationality_country_code: code }) => !code,
    'Nationality is required.',
  ],
]

const JOURNEY: readonly Rule[] = [
  [
    'arrival_datetime_input',
    ({ arrival_datetime_input }) => !arrival_datetime_input,
    'Arrival date & time is required.',
  ],
  [
    'arrival_datetime_input',
    ({ arrival_datetime_input }) => arrival_datetime_input > localMinute(latestNow()),
    'Arrival date & time lies in the future.',
  ],
  [
    'conveyance_type',
    ({ conveyance_type }) => !conveyance_type,
    'Conveyance type (Flight, Vehicle, etc.) is required.',
  ],
  [
    'conveyance_identifier',
    ({ conveyance_type, conveyance_identifier }) =>
      conveyance_type === 'AIR' && !conveyance_identifier.trim(),
    'Flight number is required.',
  ],
  [
    'conveyance_identifier',
    ({ conveyance_type, conveyance_identifier }) =>
      conveyance_type === 'SEA' && !conveyance_identifier.trim(),
    'Vessel name is required.',
  ],
  [
    'journey_start_country_code',
    ({ journey_start_country_code }) => !journey_start_country_code,
    'Journey-start country is required.',
  ],
  [
    'next_of_kin_phone',
    ({ next_of_kin_phone }) => !isNextOfKinPhone(next_of_kin_phone),
    `Next of kin phone must be a Quelarian number (${deployment.diallingCode} / 0…).`,
  ],
]

/** Who the traveller is. Each message names what is missing; none, and all is there. */
export const validateIdentity = (profile: ProfileForm): string[] => messagesOf(IDENTITY, profile)

export const validateJourney = (profile: ProfileForm): string[] => messagesOf(JOURNEY, profile)

export const profileFaults = (profile: ProfileForm): ProfileFaults =>
  Object.fromEntries(
    brokenRules([...IDENTITY, ...JOURNEY], profile).map(([field, , message]) => [field, message]),
  )

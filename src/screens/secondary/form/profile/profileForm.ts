import type { Flag } from '@/db/recordTypes'

type PlaceId = number | string | null

/** The fields of the case as they are typed, and three that only the form knows. */
export interface ProfileForm {
  traveler_full_name: string
  traveler_gender: string
  traveler_age_years: number | null
  /** "YYYY-MM-DD". */
  traveler_dob: string | null
  _birth_year: number | null
  _age_months: number | null
  travel_document_type: string
  travel_document_number: string
  traveler_nationality_country_code: string
  residence_country_code: string
  phone_number: string
  journey_start_country_code: string
  conveyance_type: string
  conveyance_identifier: string
  /** Local time, "YYYY-MM-DDTHH:MM". */
  arrival_datetime_input: string
  purpose_of_travel: string
  destination_district_code: string
  airline: string
  vehicle_reg: string
  next_of_kin_name: string
  next_of_kin_phone: string
  closest_landmark: string
  current_district_id: PlaceId
  current_ta_id: PlaceId
  current_village_id: PlaceId
  home_district_id: PlaceId
  home_ta_id: PlaceId
  home_village_id: PlaceId
  vax_yellow_fever: string
  vax_covid: string
  vax_polio: string
  origin_onboard: Flag
  onboard_notified_by: string
  onboard_response_team: string
  national_notified_at: string | null
}

export const emptyProfile = (): ProfileForm => ({
  traveler_full_name: '',
  traveler_gender: '',
  traveler_age_years: null,
  traveler_dob: null,
  _birth_year: null,
  _age_months: null,
  travel_document_type: '',
  travel_document_number: '',
  traveler_nationality_country_code: '',
  residence_country_code: '',
  phone_number: '',
  journey_start_country_code: '',
  conveyance_type: '',
  conveyance_identifier: '',
  arrival_datetime_input: '',
  purpose_of_travel: '',
  destination_district_code: '',
  airline: '',
  vehicle_reg: '',
  next_of_kin_name: '',
  next_of_kin_phone: '',
  closest_landmark: '',
  current_district_id: null,
  current_ta_id: null,
  current_village_id: null,
  home_district_id: null,
  home_ta_id: null,
  home_village_id: null,
  vax_yellow_fever: 'UNKNOWN',
  vax_covid: 'UNKNOWN',
  vax_polio: 'UNKNOWN',
  origin_onboard: 0,
  onboard_notified_by: '',
  onboard_response_team: '',
  national_notified_at: null,
})

export type ProfileField = keyof ProfileForm | 'traveler_age_or_dob'

/** What is missing or wrong, beside the field that it is about. */
export type ProfileFaults = Partial<Record<ProfileField, string>>

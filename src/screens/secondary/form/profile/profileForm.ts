import type { Flag } from '@/db/recordTypes'

type PlaceId = number | string | null

/** The fields of the case as they are typed, and three that only the form knows. */
export const emptyProfile = () => ({
  traveler_full_name: '',
  traveler_gender: '',
  traveler_age_years: null as number | null,
  /** "YYYY-MM-DD". */
  traveler_dob: null as string | null,
  _birth_year: null as number | null,
  _age_months: null as number | null,
  travel_document_type: '',
  travel_document_number: '',
  traveler_nationality_country_code: '',
  residence_country_code: '',
  phone_number: '',
  journey_start_country_code: '',
  conveyance_type: '',
  conveyance_identifier: '',
  /** Local time, "YYYY-MM-DDTHH:MM". */
  arrival_datetime_input: '',
  purpose_of_travel: '',
  destination_district_code: '',
  airline: '',
  vehicle_reg: '',
  next_of_kin_name: '',
  next_of_kin_phone: '',
  closest_landmark: '',
  current_district_id: null as PlaceId,
  current_ta_id: null as PlaceId,
  current_village_id: null as PlaceId,
  home_district_id: null as PlaceId,
  home_ta_id: null as PlaceId,
  home_village_id: null as PlaceId,
  vax_yellow_fever: 'UNKNOWN',
  vax_covid: 'UNKNOWN',
  vax_polio: 'UNKNOWN',
  origin_onboard: 0 as Flag,
  onboard_notified_by: '',
  onboard_response_team: '',
  national_notified_at: null as string | null,
})
export type ProfileForm = ReturnType<typeof emptyProfile>

export type ProfileField = keyof ProfileForm | 'traveler_age_or_dob'

/** What is missing or wrong, beside the field that it is about. */
export type ProfileFaults = Partial<Record<ProfileField, string>>

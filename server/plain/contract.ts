/*
 * What clients of the REST server may count on, at a glance: its requests, what their query may say, and what their
 * answers tell. Nothing else is promised.
 */

const PLACE = 'country_code province_code pheoc_code district_code'

const SCREENING = `id client_uuid idempotency_key captured_by_user_id gender traveler_full_name
  traveler_direction quick_symptoms_json temperature_value temperature_unit temperature_c temperature_flag
  symptoms_present referral_created captured_at captured_timezone poe_code ${PLACE} record_status void_reason
  server_received_at record_version reference_data_version device_id platform app_version created_at updated_at
  screener_name screener_role screener_username screener_phone notification_id notification_uuid
  notification_status notification_priority secondary_case_id secondary_case_status secondary_risk_level
  secondary_syndrome secondary_disposition can_void`

const CASE = `id client_uuid case_status risk_level syndrome_classification final_disposition
  triage_category followup_required followup_assigned_level emergency_signs_present traveler_full_name
  traveler_gender traveler_age_years traveler_nationality_country_code temperature_value temperature_unit poe_code
  ${PLACE} opened_at dispositioned_at closed_at created_at updated_at server_received_at opened_by_user_id
  opener_name opener_role opener_username opener_phone opener_email opened_timezone notification_id
  notification_status notification_priority notification_reason_code notification_reason_text
  notification_opened_at notification_closed_at notification_assigned_role primary_screening_id primary_temp_value
  primary_symptoms_present primary_referral_created primary_captured_timezone primary_poe_code primary_sync_status
  top_disease alert actions_done_count officer_notes disposition_details reference_data_version device_id platform
  app_version sync_attempt_count record_version journey_start_country_code`

const WHOLE_CASE = `${CASE} traveler_dob travel_document_type travel_document_number
  residence_country_code phone_number conveyance_type conveyance_identifier arrival_datetime purpose_of_travel
  destination_district_code surname first_names airline vehicle_reg next_of_kin_name next_of_kin_phone
  closest_landmark current_district_id current_ta_id current_village_id home_district_id home_ta_id
  home_village_id vax_covid vax_yellow_fever vax_polio origin_onboard onboard_notified_by onboard_response_team
  national_notified_at pulse_rate respiratory_rate bp_systolic bp_diastolic oxygen_saturation general_appearance
  symptoms exposures actions samples travel_countries suspected_diseases notification primary_screening
  symptoms_summary sync_status`

const QUEUED_REFERRAL = `notification_uuid notification_id notification_status priority reason_code
  reason_text notification_created_at notification_updated_at updated_at notification_opened_at opened_at
  notification_closed_at closed_at primary_uuid primary_screening_id gender traveler_direction temperature_value
  temperature_unit traveler_full_name captured_at screener_name is_voided_primary record_version poe_code ${PLACE}
  assigned_role_key assigned_user_id`

const REFERRAL = `client_uuid id status poe_code priority primary_screening_id gender record_version
  notification_type reason_code reason_text opened_at closed_at created_at updated_at temperature_value
  temperature_unit traveler_full_name traveler_direction captured_at screener_name ${PLACE}`

const ALERT = `id client_uuid alert_code alert_title alert_details syndrome top_suspected_disease
  top_disease_name top_disease_confidence ihr_tier risk_level status routed_to_level generated_from created_at
  hours_since_creation overdue_24h acknowledged_at acknowledged_by_name acknowledged_by_user_id closed_at
  close_category close_reason_text poe_code ${PLACE} traveler_full_name traveler_name traveler_label
  traveler_initials traveler_nationality_country_code traveler_nationality traveler_age_or_dob traveler_age_years
  traveler_gender temperature_value temperature_unit secondary_screening_id secondary_case
  secondary_case_client_uuid current_owner_user_id record_version deleted_at`

const ACCOUNT = `id role_key country_code full_name name username email phone is_active last_login_at
  created_at updated_at assignment poe_code district_code pheoc_code province_code`

const REPORT = `client_uuid id period_start period_end total_screened total_male total_female
  total_symptomatic total_asymptomatic notes sync_status synced_at created_at updated_at record_version platform
  app_version poe_code district_code pheoc_code country_code submitted_by_name user_full_name`

type Told = (data: unknown) => unknown
type Row = Record<string, unknown>

const isRow = (data: unknown): data is Row => data !== null && typeof data === 'object'

/** Of one row, of a list, or of a page of rows. */
const eachRow =
  (change: (row: Row) => Row): Told =>
  (data) => {
    if (!isRow(data)) return data
    if (Array.isArray(data)) return data.map(eachRow(change))
    return Array.isArray(data.items) ? { ...data, items: data.items.map(eachRow(change)) } : change(data)
  }

/** Only the fields of these names. */
function only(text: string): Told {
  const names = new Set(text.split(/\s+/))
  return eachRow((row) => Object.fromEntries(Object.entries(row).filter(([name]) => names.has(name))))
}

/** Fields of these names are null in one row and missing in the next. */
function withGaps(text: string): Told {
  const names = text.split(/\s+/)
  return eachRow((row) => {
    const changed = { ...row }
    const isNull = Number(row.id ?? row.notification_id) % 2 === 1
    for (const name of names)
      if (!isNull) delete changed[name]
      else if (name in row) changed[name] = null
    return changed
  })
}

const within = (name: string, told: Told): Told =>
  eachRow((row) => (name in row ? { ...row, [name]: told(row[name]) } : row))

const steps =
  (...each: Told[]): Told =>
  (data) =>
    each.reduce((told, step) => step(told), data)

const number = only('id')
const nothing: Told = () => null

const screening = steps(
  only(SCREENING),
  withGaps(`${PLACE} captured_timezone created_at updated_at server_received_at idempotency_key
    captured_by_user_id temperature_c temperature_flag platform app_version device_id reference_data_version`),
)
const caseItem = steps(
  only(CASE),
  withGaps(`${PLACE} opened_timezone created_at updated_at server_received_at app_version device_id platform
    reference_data_version actions_done_count primary_captured_timezone primary_poe_code primary_sync_status
    sync_attempt_count`),
)
const queuedReferral = steps(
  only(QUEUED_REFERRAL),
  withGaps(`${PLACE} reason_code reason_text assigned_role_key assigned_user_id notification_opened_at
    notification_updated_at screener_name`),
)
const alert = steps(
  only(ALERT),
  withGaps(`${PLACE} ihr_tier hours_since_creation overdue_24h routed_to_level top_suspected_disease traveler_label
    traveler_initials secondary_screening_id secondary_case_client_uuid record_version
    current_owner_user_id`),
)
const account = steps(
  only(ACCOUNT),
  withGaps('country_code last_login_at name province_code pheoc_code district_code'),
)
const report = steps(only(REPORT), withGaps('district_code pheoc_code platform app_version updated_at'))

interface Rule {
  /** What the query may say beside who asks; whatever else it says is not heeded. */
  query: string
  told: Told
  /** Whoever asks need not say who he is. */
  isOpen: boolean
  /** Values come in the form in which the stand-in keeps them. */
  isFixed: boolean
}

/** A number is no name. */
const PARTS: Record<string, string> = { n: '\\d+', uuid: '(?!\\d+$)[^/]+' }

const rule =
  (defaults: Partial<Rule>) =>
  (request: string, own: Partial<Rule> = {}): [request: RegExp, rule: Rule] => [
    new RegExp(`^${request.replace(/\{(\w+)\}/g, (_part, name: string) => PARTS[name] ?? '[^/]+')}$`),
    { query: '', told: (data) => data, isOpen: false, isFixed: false, ...defaults, ...own },
  ]
const read = rule({})
const write = rule({ told: nothing, isOpen: true })
const open = rule({ isOpen: true })

const PERIOD = 'page per_page date_from date_to'

export const REQUESTS = [
  open('POST /auth/login', { isFixed: true }),
  open('POST /auth/password/(forgot|verify-code|reset)'),
  open('GET /poes/bundle', { isFixed: true }),
  open('GET /geo/tree(/version)?'),
  open('(GET|HEAD) /v1/(healthz|admin/apps)', { isFixed: true }),

  write('POST /primary-screenings', {
    told: steps(only('id notification'), within('notification', number)),
  }),
  read('GET /primary-screenings', { query: 'notification_id per_page', told: screening }),
  read('GET /primary-records', {
    query: `${PERIOD} sort_by sort_dir record_status gender symptoms_present referral_created sync_status temp_min
      search updated_after`,
    told: screening,
  }),
  read('GET /primary-records/stats', { query: PERIOD }),
  read('GET /primary-records/trend', { query: 'days' }),
  // It tells of the referral, but not its number.
  read('GET /primary-records/{n}', {
    told: steps(
      only(`${SCREENING} notification secondary_case alert`),
      within('notification', only('client_uuid status priority opened_at closed_at')),
    ),
  }),
  write('PATCH /primary-records/{n}/void'),
  read('GET /home/(summary|live)'),
  read('GET /(dashboard/trend|home/activity)', { query: 'days limit' }),

  read('GET /referral-queue', { query: 'page per_page updated_after', told: queuedReferral }),
  write('PATCH /referral-queue/{n}/cancel'),
  read('GET /notifications/by-uuid/{uuid}', {
    told: steps(
      only('notification primary_screening'),
      within('notification', only(REFERRAL)),
      within('primary_screening', only(SCREENING)),
    ),
  }),
  read('GET /secondary-screenings/by-notification/{uuid}', { told: only(WHOLE_CASE) }),
  read('GET /screening-records', {
    query: `${PERIOD} case_status risk_level syndrome final_disposition search sync_status updated_after`,
    told: caseItem,
  }),
  read('GET /screening-records/{n}', { told: only(WHOLE_CASE) }),
  write('POST /secondary-screenings', { told: number }),
  write('POST /secondary-screenings/{n}/sync', { told: only('id case_status record_version') }),
  read('GET /secondary-screenings/{n}', {
    told: only('id case_status final_disposition dispositioned_at closed_at notification sync_status'),
  }),
  read('GET /secondary-screenings/{n}/verify'),
  write('POST /traced-contacts', { told: number }),

  write('POST /alerts', { told: number }),
  read('GET /alerts', { query: PERIOD, told: alert, isFixed: true }),
  read('GET /alerts/{n}', {
    told: steps(only('secondary_case'), within('secondary_case', only('client_uuid'))),
    isFixed: true,
  }),
  read('GET /alerts/{n}/(case-file|advisor)', { isFixed: true }),
  write('PATCH /alerts/{n}/(acknowledge|close)'),
  write(
    'POST /alerts/{n}/(reopen|reassign|escalate|pheic-declare|case-outcome|comments|evidence|breach-report)',
  ),
  write('POST /alerts/{n}/followups', { told: number }),
  write('PATCH /alert-followups/{n}'),
  write('POST /alert-followups/{n}/resolve-blocker'),
  read('GET /poe-contacts'),
  read('GET /poe-contacts/system-users', { query: 'district_code poe_code' }),
  write('POST /poe-contacts', { told: number }),
  write('(PATCH|DELETE) /poe-contacts/{n}'),

  open('GET /public/self-screen/verify/{token}'),
  read('GET /self-screenings', { query: `${PERIOD} risk pass_status flagged_only suspected_only q` }),
  read('GET /self-screenings/{reference}'),
  write('POST /self-screenings/{reference}/(route|pass|alert)'),

  read('GET /aggregated-templates/published', { query: 'country_code' }),
  read('GET /aggregated-templates', { query: 'country_code status include_columns' }),
  read('GET /aggregated-templates/{n}'),
  write('POST /aggregated-templates', { told: number }),
  write('PATCH /aggregated-templates/{n}'),
  write('POST /aggregated-templates/{n}/(publish|retire|lock|columns)'),
  write('DELETE /aggregated-templates/{n}', { query: 'cascade' }),
  write('(PATCH|DELETE) /aggregated-template-columns/{n}'),
  read('GET /aggregated', { query: PERIOD, told: report }),
  write('POST /aggregated', { told: number }),

  read('GET /users', {
    query: 'page per_page poe_code role_key search',
    told: account,
  }),
  write('(POST|PATCH) /users(/{n})?', { told: number }),
  write('PATCH /users/{n}/(status|notification-prefs)'),
  open('GET /geo/(provinces|districts|hospitals|poes)', { query: 'country' }),
  write('(POST|PATCH) /geo/poes(/{n})?', { told: only('external_id') }),
  write('DELETE /geo/poes/{n}'),
  write('POST /geo/(districts|hospitals)'),
]

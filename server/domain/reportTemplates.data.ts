/** What a point of entry can be asked to count: by category, key and label; a number unless a type is named. */
type Question = readonly [key: string, label: string, type?: string, choices?: readonly string[]]

/**
 * prepareTemplates walks this in written order, and that order becomes display_order: total_male,
 * after the four CORE rows, is number 5 in the weekly template but number 2 in the daily one. Keys
 * are matched as text against DAILY_KEYS and CORE_KEYS, so one renamed only here drops out of the
 * daily template or stops being required. A question without a type is an INTEGER and is summed.
 * Choices come fourth, so they need a type before them, as network_quality shows. Edits reach only
 * a database that has no templates yet.
 */
export const BASELINE: Readonly<Record<string, readonly Question[]>> = {
  CORE: [
    ['total_screened', 'Total screened'],
    ['arrivals_screened', 'Arrivals screened'],
    ['departures_screened', 'Departures screened'],
    ['crew_screened', 'Crew members screened'],
  ],
  GENDER: [
    ['total_male', 'Total male'],
    ['total_female', 'Total female'],
  ],
  AGE: [
    ['age_under_5', 'Under 5 years'],
    ['age_5_to_14', '5 to 14 years'],
    ['age_15_to_49', '15 to 49 years'],
    ['age_50_to_64', '50 to 64 years'],
    ['age_65_and_over', '65 years and over'],
  ],
  SYMPTOMS: [
    ['total_symptomatic', 'Total symptomatic'],
    ['total_asymptomatic', 'Total asymptomatic'],
    ['fever_above_38', 'Fever ≥ 38 °C'],
    ['with_cough', 'Cough or difficult breathing'],
    ['with_diarrhoea', 'Diarrhoea or vomiting'],
    ['with_rash', 'Rash'],
    ['with_bleeding', 'Unexplained bleeding'],
    ['with_jaundice', 'Yellow eyes or skin'],
  ],
  DISEASE: [
    ['suspected_cholera', 'Suspected cholera'],
    ['suspected_measles', 'Suspected measles'],
    ['suspected_meningitis', 'Suspected meningitis'],
    ['suspected_mpox', 'Suspected mpox'],
    ['suspected_polio', 'Suspected polio (acute flaccid paralysis)'],
    ['suspected_influenza', 'Suspected new influenza'],
    ['suspected_vhf', 'Suspected viral haemorrhagic fever'],
    ['suspected_yellow_fever', 'Suspected yellow fever'],
  ],
  OUTCOMES: [
    ['ill_travellers_detected', 'Ill travellers detected'],
    ['referred_to_secondary', 'Referred to secondary screening'],
    ['travellers_isolated', 'Travellers isolated'],
    ['taken_to_hospital', 'Taken to hospital'],
    ['travel_refused', 'Travel refused or postponed'],
    ['contacts_listed', 'Contacts listed'],
    ['deaths', 'Deaths on arrival or at the post'],
  ],
  TRAVEL: [
    ['from_affected_areas', 'Travellers from affected areas'],
    ['in_transit', 'Travellers in transit'],
    ['main_origin', 'Most frequent country of origin', 'TEXT'],
  ],
  CONVEYANCE: [
    ['conveyances_inspected', 'Conveyances inspected'],
    ['conveyances_with_ill', 'Conveyances with ill travellers'],
    ['health_declarations', 'Health declarations received'],
    ['disinsection_certificates', 'Disinsection certificates checked'],
  ],
  ENVIRONMENT: [
    ['water_samples', 'Drinking-water samples taken'],
    ['vector_inspections', 'Inspections for mosquitoes and rodents'],
    ['sanitation_in_order', 'Toilets and hand washing in order', 'BOOLEAN'],
  ],
  VACCINE: [
    ['vaccination_cards_checked', 'Yellow fever cards checked'],
    ['vaccination_cards_missing', 'Travellers without a valid card'],
    ['vaccinated_here', 'Travellers vaccinated at the post'],
  ],
  LAB: [
    ['samples_taken', 'Samples taken'],
    ['samples_positive', 'Samples found positive'],
  ],
  QUALITY: [
    ['officers_on_duty', 'Health officers on duty'],
    ['thermometers_working', 'Working thermometers'],
    ['isolation_room_ready', 'Isolation room ready', 'BOOLEAN'],
    ['days_without_supplies', 'Days without protective equipment'],
    ['forms_complete', 'Share of complete forms', 'PERCENT'],
    ['last_supervision', 'Last supervision visit', 'DATE'],
  ],
  CUSTOM: [
    ['network_quality', 'Network at the post', 'SELECT', ['Good', 'Comes and goes', 'None']],
    ['main_difficulty', 'Main difficulty of the period', 'TEXT'],
  ],
}

/** Enough for one day at a busy counter. */
export const DAILY_KEYS: readonly string[] = [
  'total_screened',
  'total_male',
  'total_female',
  'total_symptomatic',
  'total_asymptomatic',
  'fever_above_38',
  'ill_travellers_detected',
  'referred_to_secondary',
  'travellers_isolated',
]

import { codeText, isFlagSet } from '@/core/text'
import type { CaseFile, CaseFileScreening, CaseFileTravel } from '@/records/caseFile'
import type { Fact } from '@/ui/FactList.vue'
import { shownDate, shownTime } from '../times'

/** A part of the case file. Its summary stands for it while it is folded. */
export interface CaseSection {
  title: string
  facts: Fact[]
  summary?: string
  note?: string | null
}

const isPresent = (value: unknown) => value !== null && value !== undefined && value !== '' && value !== false

/** Only what is known; a second line belongs to the first. */
const known = (...facts: [label: string, value: unknown, more?: unknown, look?: Partial<Fact>][]): Fact[] =>
  facts.flatMap(([label, value, more, look]) =>
    isPresent(value)
      ? { label, value: [value, more].filter(isPresent).join(' · '), verbatim: true, ...look }
      : [],
  )

const CLOCK_TIME = /^\d{4}-\d{2}-\d{2}[ T](\d{2}:\d{2})/
/** Entered by the officer as the clock at the border showed it, so it never moves. */
const enteredTime = (text: string | null | undefined): string =>
  text ? [shownDate(text), CLOCK_TIME.exec(text)?.[1]].filter(Boolean).join(', ') : ''

const when = (text: string | null | undefined) => (text ? shownTime(text) : '')

function journey(s: CaseFileScreening): CaseSection | null {
  if (!s.embarkation_port_city && !s.conveyance_type && !s.arrival_datetime && !s.purpose_of_travel)
    return null
  const stay = s.planned_length_of_stay_days
  return {
    title: 'Journey & Itinerary',
    summary: [s.embarkation_port_city || s.journey_start_country_code, enteredTime(s.arrival_datetime)]
      .filter(Boolean)
      .join(' → '),
    facts: known(
      ['Origin', s.journey_start_country_code],
      ['Embarkation', s.embarkation_port_city],
      ['Conveyance', codeText(s.conveyance_type), s.conveyance_identifier],
      ['Seat', s.seat_number],
      ['Arrival', enteredTime(s.arrival_datetime)],
      ['Departure', enteredTime(s.departure_datetime)],
      ['Purpose', codeText(s.purpose_of_travel)],
      ['Stay', isPresent(stay) && `${stay} days`],
    ),
  }
}

function demographics(s: CaseFileScreening): CaseSection | null {
  const nationality = s.traveler_nationality_country_code || s.traveler_nationality
  const isKnown =
    s.traveler_full_name ||
    s.traveler_dob ||
    s.traveler_occupation ||
    s.traveler_nationality_country_code ||
    s.traveler_gender
  if (!isKnown) return null
  const age = isPresent(s.traveler_age_years) ? `${s.traveler_age_years} years` : ''
  return {
    title: 'Traveler Demographics',
    summary: [s.traveler_full_name, age].filter(Boolean).join(' · '),
    facts: known(
      ['Full name', s.traveler_full_name],
      ['Initials', s.traveler_initials],
      ['Date of birth', s.traveler_dob && shownDate(s.traveler_dob)],
      ['Age', age],
      ['Gender', s.traveler_gender],
      ['Nationality', nationality],
      ['Occupation', s.traveler_occupation],
    ),
  }
}

function identity(s: CaseFileScreening): CaseSection | null {
  if (!s.travel_document_number && !s.phone_number && !s.email && !s.residence_address_text) return null
  const residence = s.residence_address_text || s.residence_country_code
  return {
    title: 'Identity & Contact',
    summary: [s.travel_document_number, s.phone_number].filter(Boolean).join(' · '),
    facts: known(
      ['Travel Document', s.travel_document_number, codeText(s.travel_document_type)],
      ['Phone', s.phone_number, s.alternative_phone && `Alt · ${s.alternative_phone}`],
      ['Email', s.email],
      ['Residence', residence, s.residence_address_text && s.residence_country_code],
      ['Destination', s.destination_address_text, s.destination_district_code],
      ['Emergency Contact', s.emergency_contact_name, s.emergency_contact_phone],
    ),
  }
}

function assessment(s: CaseFileScreening): CaseSection | null {
  if (!s.triage_category && !s.officer_notes && !s.final_disposition && !s.case_status) return null
  const signs = s.emergency_signs_present == null ? null : isFlagSet(s.emergency_signs_present)
  return {
    title: 'Officer Assessment',
    summary: [s.triage_category, s.final_disposition].filter(Boolean).map(codeText).join(' · '),
    facts: known(
      ['Case status', codeText(s.case_status)],
      [
        'Triage',
        codeText(s.triage_category),
        null,
        s.triage_category === 'EMERGENCY' ? { tone: 'critical' } : {},
      ],
      [
        'Emergency signs',
        signs === null ? null : signs ? 'PRESENT' : 'None',
        null,
        signs ? { tone: 'critical' } : {},
      ],
      ['Disposition', codeText(s.final_disposition)],
      ['Outcome', codeText(s.screening_outcome)],
      ['Follow-up', isFlagSet(s.followup_required) && 'Required', s.followup_assigned_level],
      ['Details', s.disposition_details],
    ),
    note: s.officer_notes,
  }
}

function scoring(s: CaseFileScreening): CaseSection | null {
  const { concordance_score, scoring_engine_version } = s
  const isOverridden = isFlagSet(s.override_applied)
  if (!isPresent(concordance_score) && !scoring_engine_version && !isOverridden) return null
  return {
    title: 'Risk Scoring',
    facts: known(
      ['Concordance', isPresent(concordance_score) && `${Math.round(Number(concordance_score) * 100)}%`],
      ['Engine', scoring_engine_version],
      ['Override Applied', isOverridden && 'YES', s.override_reason, { tone: 'warning' }],
    ),
  }
}

function encounter(s: CaseFileScreening): CaseSection | null {
  if (!s.opened_at && !s.dispositioned_at && !s.closed_at && !s.device_id) return null
  return {
    title: 'Encounter Metadata',
    summary: when(s.opened_at),
    facts: known(
      ['Opened', when(s.opened_at)],
      ['Dispositioned', when(s.dispositioned_at)],
      ['Closed', when(s.closed_at)],
      ['Timezone', s.opened_timezone],
      ['Device', s.device_id],
      ['App', s.app_version, s.platform],
    ),
  }
}

type Section = (screening: CaseFileScreening) => CaseSection | null
const sectionsOf = (screening: CaseFileScreening, ...sections: Section[]): CaseSection[] =>
  sections.flatMap((section) => section(screening) ?? [])

/** Who travelled, and how. */
export const travellerSections = (screening: CaseFileScreening) =>
  sectionsOf(screening, journey, demographics, identity)
/** What the officer found, and when. */
export const officerSections = (screening: CaseFileScreening) =>
  sectionsOf(screening, assessment, scoring, encounter)

/** A country with how long, or from when to when. */
export function travelText(journey: CaseFileTravel): string {
  const { country_code, travel_role, days_in_country, arrival_date, departure_date } = journey
  const day = (date: string | null | undefined) => (date ? shownDate(date) : '?')
  const stay = days_in_country
    ? `${days_in_country}d`
    : (arrival_date || departure_date) && `${day(arrival_date)} – ${day(departure_date)}`
  return [country_code, travel_role === 'TRANSIT' && 'TRANSIT', stay].filter(Boolean).join(' · ')
}

/** The rows of a case also tell which signs were ruled out. */
export const presentSymptoms = ({ symptoms }: CaseFile) =>
  (symptoms ?? []).filter(({ is_present = true }) => isFlagSet(is_present))

const GLYPHS: readonly [RegExp, string][] = [
  [/FEVER|TEMP/, '🌡'],
  [/COUGH/, '🫁'],
  [/DIARRH/, '💧'],
  [/VOMIT/, '🤢'],
  [/RASH/, '✦'],
  [/BLEED|HEMOR/, '◉'],
  [/HEAD|PAIN/, '◐'],
  [/FATIG|WEAK/, '◔'],
  [/JAUND/, '◑'],
]

export function symptomGlyph({
  symptom_code,
  symptom_name,
}: {
  symptom_code?: string
  symptom_name?: string | null
}) {
  const key = String(symptom_code || symptom_name || '').toUpperCase()
  return GLYPHS.find(([words]) => words.test(key))?.[1] ?? '•'
}

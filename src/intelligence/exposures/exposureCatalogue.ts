/*
 * Holds the exposure questionnaire and translates an officer's stored answers into what the
 * disease engine and the screens need. Each answer goes the same way: its response is checked for
 * a YES, its code is carried over to the current questionnaire if it is a retired one, and the
 * question found supplies engine codes, risk level and flags. Answers that lead to no question
 * drop out quietly. The question list and its index are built once on import and shared by all
 * callers.
 */
import questionRows from './questions.data.json'
import type { ExposureAnswer, ExposureQuestion, ExposureSummary } from './exposureTypes'

/**
 * The cast is a promise to the compiler; nothing checks the rows at run time.
 */
const questions = questionRows as readonly ExposureQuestion[]
/**
 * Codes have to be unique: of two questions with the same code, the index would keep the later
 * one, while getAll and the category groups would still show both.
 */
const questionsByCode = new Map(questions.map((question) => [question.code, question]))

/** Codes of earlier questionnaires, still found in saved answers; null means the question has no successor. */
export const LEGACY_CODE_SHIMS: Readonly<Record<string, string | null>> = {
  TRAVEL_OUTBREAK_AREA: 'GEOGRAPHIC_OUTBREAK_EXPOSURE',
  RESIDENCE_OUTBREAK_AREA: 'GEOGRAPHIC_OUTBREAK_EXPOSURE',
  CONTACT_SICK_PERSON: 'CONTACT_PERSON_INFECTIOUS',
  CONTACT_CONFIRMED_CASE: 'CONTACT_PERSON_INFECTIOUS',
  ANIMAL_EXPOSURE_LIVESTOCK: 'ANIMAL_LIVESTOCK_DOMESTIC',
  POULTRY_BIRD_EXPOSURE: 'ANIMAL_LIVESTOCK_DOMESTIC',
  CAMEL_EXPOSURE: 'ANIMAL_LIVESTOCK_DOMESTIC',
  MASS_GATHERING: 'MASS_GATHERING_PILGRIMAGE',
  HAJJ_UMRAH_PILGRIMAGE: 'MASS_GATHERING_PILGRIMAGE',
  SEXUAL_CONTACT: 'CONTACT_PERSON_INFECTIOUS',
  DATE_PALM_SAP: null,
  FIELD_FLOOD_AGRICULTURE: null,
  SOIL_DUST_AEROSOL: null,
}

export const CATEGORY_LABELS: Readonly<Record<string, string>> = {
  travel_geographic: 'Travel & Geographic Risk',
  person_contact: 'Person-to-Person Contact (Including Body Fluid & Burial)',
  body_fluid_exposure: 'Body Fluid Exposure',
  healthcare: 'Healthcare Setting',
  animal_zoonotic: 'Animal & Wildlife Contact',
  food_water: 'Food & Water',
  vector: 'Vector (Mosquito, Tick, Flea)',
  occupational: 'Occupational Exposure',
  community: 'Mass Gatherings & Community',
  environmental: 'Environmental & Aerosol',
  vaccination_status: 'Vaccination Status',
  neurological: 'Neurological Contact',
}

/**
 * Null and undefined are allowed because a missing record differs from an empty one in the
 * summary's narrative.
 */
type Answers = readonly ExposureAnswer[] | null | undefined

/** Saved rows spell their response in either case; a row without one counts as no answer. */
export function answerIs(answer: ExposureAnswer, response: 'YES' | 'NO' | 'UNKNOWN'): boolean {
  // The whole word must match: "yes" passes, "Y" or "YES " with a trailing space does not. The
  // optional chaining also lets a null row count as no answer.
  return typeof answer?.response === 'string' && answer.response.toUpperCase() === response
}

/**
 * Hands out the shared array itself. It is read-only for the compiler alone, so a caller that
 * wants to sort it must copy it first.
 */
export function getAll(): readonly ExposureQuestion[] {
  return questions
}

export function getByCode(code: string | null | undefined): ExposureQuestion | null {
  if (!code) return null
  // Object.hasOwn keeps inherited names such as "constructor" from being taken for retired codes.
  // Only one step is followed, so a successor must be a current code: CAMEL_EXPOSURE leads
  // straight to ANIMAL_LIVESTOCK_DOMESTIC.
  const current = Object.hasOwn(LEGACY_CODE_SHIMS, code) ? LEGACY_CODE_SHIMS[code] : code
  return (current && questionsByCode.get(current)) || null
}

/** One question for each YES row: a question answered under its old and its new code stands twice. */
function confirmedQuestions(answers: Answers): ExposureQuestion[] {
  // Covers null, undefined and anything else that isn't a list, so the callers below need no check
  // of their own.
  if (!Array.isArray(answers)) return []
  return answers
    .filter((answer) => answerIs(answer, 'YES'))
    .map((answer) => getByCode(answer.exposure_code))
    .filter((question) => question !== null)
}

export function mapToEngineCodes(answers: Answers): string[] {
  // A Set keeps the order of first insertion, so codes shared by several questions stand where the
  // first confirmed one put them.
  return [...new Set(confirmedQuestions(answers).flatMap((question) => question.engine_codes))]
}

/**
 * Two filters in place of a sort: very high risks come first, and within each level the order of
 * the answers stays. Moderate ones match neither filter. A question confirmed twice appears twice.
 */
export function getHighRiskSignals(answers: Answers): ExposureQuestion[] {
  const confirmed = confirmedQuestions(answers)
  return [
    ...confirmed.filter((question) => question.risk_level === 'VERY_HIGH'),
    ...confirmed.filter((question) => question.risk_level === 'HIGH'),
  ]
}

export function buildExposureSummary(answers: Answers): ExposureSummary {
  const rows = Array.isArray(answers) ? answers : []
  // Counts rows, not questions. A YES to DATE_PALM_SAP raises yes_count to 1 although it has no
  // successor and so adds no engine code, risk or flag.
  const count = (response: 'YES' | 'NO' | 'UNKNOWN') =>
    rows.filter((answer) => answerIs(answer, response)).length
  // Labels and flags come from the matched questions, so their number can be lower than yes_count.
  // A flagged question without a message is listed by its code, so that the flag isn't lost.
  const summary = {
    yes_count: count('YES'),
    no_count: count('NO'),
    unknown_count: count('UNKNOWN'),
    high_risk_exposures: getHighRiskSignals(rows).map((question) => question.label),
    engine_codes_activated: mapToEngineCodes(rows),
    critical_flags: confirmedQuestions(rows)
      .filter((question) => question.critical_flag)
      .map((question) => question.critical_message ?? question.code),
  }
  // Tests the original answers, because rows is always an array by now and could no longer tell a
  // missing record from an empty one.
  const narrative = Array.isArray(answers) ? narrate(summary) : 'No exposures recorded.'
  return { ...summary, clinical_narrative: narrative }
}

function narrate(summary: Omit<ExposureSummary, 'clinical_narrative'>): string {
  // A list with only NO, UNKNOWN or unanswered rows ends here too. Past this point at least one
  // row is a YES, but the two optional sentences may still both be missing.
  if (summary.yes_count === 0) return 'No exposures confirmed by officer assessment.'
  const sentences = [`${summary.yes_count} exposure(s) confirmed (YES).`]
  if (summary.high_risk_exposures.length > 0) {
    sentences.push(`HIGH RISK: ${summary.high_risk_exposures.join('; ')}.`)
  }
  if (summary.critical_flags.length > 0) {
    sentences.push(`CRITICAL FLAGS: ${summary.critical_flags.join(' | ')}`)
  }
  return sentences.join(' ')
}

/** The questions by category, in the order of the questionnaire; categories without a question are left out. */
export function getCategoryGroups(): Record<string, ExposureQuestion[]> {
  const groups: Record<string, ExposureQuestion[]> = {}
  // The first question of a category creates its list, so the keys follow the order in which the
  // categories first appear in the data.
  for (const question of questions) (groups[question.category] ??= []).push(question)
  return groups
}

/**
 * Offers the same functions and tables as one object. The freeze is shallow: the properties can't
 * be replaced, but metadata and the tables behind them are not frozen by it.
 */
export const EXPOSURES = Object.freeze({
  metadata: {
    version: '2.1.1',
    schema_version: '2.1.1',
    last_updated: '2026-05-05',
    context: 'WHO IHR 2005 aligned exposure risk factors for POE secondary screening',
    engine_compatibility: 'Diseases v3.0.0+',
    usage: [
      'Call mapToEngineCodes(dbRecords) to translate DB responses to engine codes.',
      'Call getEnhancedScoreResult() in Diseases_intelligence passing engine codes.',
      'All exposure-mapping logic belongs in this catalogue and none in the screens.',
    ],
  },
  LEGACY_CODE_SHIMS,
  exposures: questions,
  getAll,
  getByCode,
  mapToEngineCodes,
  getHighRiskSignals,
  buildExposureSummary,
  getCategoryGroups,
  CATEGORY_LABELS,
})

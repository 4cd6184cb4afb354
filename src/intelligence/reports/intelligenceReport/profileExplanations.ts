/*
 * Turns one disease profile into report lines about its confidence band, incubation window and
 * case definition. The band reading is a single string, while the other two functions return
 * arrays of lines that are empty when the profile lacks the data. Nothing is scored here: the band
 * and the fatality rate arrive as arguments, and visits are only matched against the profile's
 * endemic countries.
 */
import type { VisitedCountry } from '../../engine/engineTypes'
import type { DiseaseProfile } from '../reportInputs'
import { endemicVisits } from './reportText'

/** What the disease's own profile says about the traveller. */

const BAND_READINGS = new Map([
  [
    'very_high',
    'Clinically very likely — mandatory isolation and immediate IHR notification. Treat as confirmed until excluded by laboratory.',
  ],
  [
    'high',
    'Clinically probable — urgent secondary screening escalation required. Begin protective actions now.',
  ],
  [
    'moderate',
    'Plausible differential — secondary screening and clinical investigation warranted. Do not release without assessment.',
  ],
  [
    'low',
    'Possible but unlikely given current data — document and monitor. Laboratory exclusion recommended if clinical concern remains.',
  ],
  [
    'very_low',
    'Unlikely with current symptom profile — consider as a remote differential only. Standard precautions apply.',
  ],
])

/**
 * An unknown or missing band gets the neutral sentence. The fatality note is added from 30
 * upwards, so 30 carries it and 29 does not, and a missing rate counts as 0.
 */
export function describeConfidenceBand(
  band: string | null | undefined,
  fatalityRate: number | null | undefined,
): string {
  const reading = BAND_READINGS.get(band ?? '') ?? 'Score within normal parameters.'
  return (fatalityRate ?? 0) >= 30
    ? `${reading} NOTE: This disease carries a case fatality rate of ${fatalityRate}% without treatment — clinical urgency is proportional to this risk.`
    : reading
}

/** Some texts name their own unit: "4 weeks". */
const typicalDuration = (typical: string): string => (/[a-z]/i.test(typical) ? typical : `${typical} days`)

/**
 * A window without a non-zero minimum yields no lines. The exposure sentence needs at least one
 * endemic visit, because it names those countries.
 */
export function explainIncubation(record: DiseaseProfile, visited: readonly VisitedCountry[]): string[] {
  const { name, incubation_days: window } = record
  if (!window?.min) return []
  const endemic = endemicVisits(record, visited)
  // Also stands in for an empty typical value: 2 and 21 give "2–21", which has no letters, so
  // typicalDuration makes it "2–21 days".
  const range = `${window.min}–${window.max}`
  return [
    'INCUBATION WINDOW COMPATIBILITY:',
    `  ${name} has an incubation period of ${range} days (typical: ${typicalDuration(window.typical || range)}). `,
    ...(endemic.length > 0
      ? [
          `  Visits to endemic countries (${endemic.join(', ')}) should be reviewed against the traveller's departure date. Any exposure within ${window.max} days of symptom onset is clinically significant and satisfies the IHR temporal criterion for this disease.`,
        ]
      : []),
  ]
}

/**
 * Source and suspected lines are printed for every definition, with a default source if none is
 * recorded. The confirmed, category and action lines appear only when their text exists, so no
 * label stands without a value.
 */
export function explainCaseDefinition({ who_case_definition: definition }: DiseaseProfile): string[] {
  if (!definition) return []
  return [
    `WHO CASE DEFINITION ALIGNMENT (Source: ${definition.source || 'WHO AFRO IDSR 2021'}):`,
    `  SUSPECTED CASE: ${definition.suspected}`,
    ...(definition.confirmed ? [`  CONFIRMED CASE: ${definition.confirmed}`] : []),
    ...(definition.ihr_category ? [`  IHR CATEGORY: ${definition.ihr_category}`] : []),
    ...(definition.poe_action ? [`  ⚠ MANDATORY POE ACTION: ${definition.poe_action}`] : []),
  ]
}
